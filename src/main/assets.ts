import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** The program's icon files. Any of them may be missing: the program starts all the same. */
export const DIR = join(import.meta.dirname, '../assets');

const present = (name: string): string | undefined => {
  const file = join(DIR, name);
  return existsSync(file) ? file : undefined;
};

/** The notification area draws at 16 pixels, so a small picture is wanted, never a large one scaled down. */
export const trayIcon = (): string | null =>
  present('app-32.png') ?? present('app-16.png') ?? present('app.ico') ?? null;

export const windowIcon = (): string | undefined => present(process.platform === 'win32' ? 'app.ico' : 'app-256.png');

/** Windows puts the program's own beside a notification by itself. */
export const notificationIcon = (): string | undefined =>
  process.platform === 'win32' ? undefined : present('app-64.png');

export const icoPath = (): string => join(DIR, 'app.ico');
