import { type RegistryAnswer, reg } from './registry.ts';

// Windows hides every new icon of the notification area behind an arrow, where somebody who has just closed the window
// does not see it. Its record of each icon says whether the person has ever decided about it.

export const KEY = 'HKCU\\Control Panel\\NotifyIconSettings';

export type Promotion =
  | 'not windows'
  | 'no notify-icon settings'
  /** Windows writes the record only once the icon has been drawn: a later start finds it. */
  | 'no entry yet'
  | 'user has decided'
  | 'could not write'
  | 'promoted';

interface Computer {
  platform: string;
  ask: (args: readonly string[]) => Promise<RegistryAnswer>;
}

/** Brings the icon of this program out onto the taskbar, unless the person has put it where they want it. */
export async function promoteOnce(
  execPath: string,
  { platform, ask }: Computer = { platform: process.platform, ask: reg },
): Promise<Promotion> {
  if (platform !== 'win32') return 'not windows';
  const listing = await ask(['query', KEY, '/s', '/v', 'ExecutablePath']);
  if (!listing.ok) return 'no notify-icon settings';
  const entry = findEntry(listing.out, execPath);
  if (!entry) return 'no entry yet';
  if ((await ask(['query', entry, '/v', 'IsPromoted'])).ok) return 'user has decided';
  const written = await ask(['add', entry, '/v', 'IsPromoted', '/t', 'REG_DWORD', '/d', '1', '/f']);
  return written.ok ? 'promoted' : 'could not write';
}

/** The key under which the listing names this program. */
export function findEntry(listing: string, execPath: string): string | null {
  const wanted = execPath.toLowerCase();
  let key: string | null = null;
  for (const line of listing.split(/\r?\n/).map((text) => text.trim())) {
    if (/^HKEY_/i.test(line)) key = line;
    const [, path = ''] = /^ExecutablePath\s+REG_[A-Z_]+\s+(.+)$/i.exec(line) ?? [];
    if (key && path && path.toLowerCase() === wanted) return key;
  }
  return null;
}
