import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PreviewAnswer } from '../../bridge/operations/files.ts';
import { app, BrowserWindow } from '../../shell/index.ts';
import { messageOf, tagged } from '../log.ts';
import type { AttachmentItem } from '../mailbox/pictures.ts';
import { dataFolder } from '../places.ts';
import { BEHIND } from '../switches.ts';
import { behindTheScreen } from '../windows/behind-the-screen.ts';
import { refusePermissions, SHUT_IN } from '../windows/window.ts';
import { fitted } from '../windows/work-area.ts';
import { remove } from './remove.ts';

/** A larger file is never shown, whatever its kind. */
export const MAX_INLINE_BYTES = 25 * 1024 * 1024;
const MOST_TEXT = 200_000;

export const IMAGE_EXTENSIONS = new Set(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.ico']);
const IMAGE_TYPES = new Set(
  ['png', 'jpeg', 'gif', 'webp', 'bmp', 'x-icon', 'vnd.microsoft.icon'].map((name) => `image/${name}`),
);
export const TEXT_EXTENSIONS = new Set(
  '.txt .log .csv .tsv .md .markdown .json .xml .yml .yaml .ini .cfg .sql .rst'.split(' '),
);
const PDF_TYPES = new Set(['application/pdf', 'application/x-pdf', 'application/octet-stream', '']);

/** Decides by the name and the declared type together: one of them alone is easily made up. */
export function kindOf(filename: string, contentType: string): PreviewAnswer['kind'] {
  const extension = extname(filename).toLowerCase();
  const type = bareType(contentType);
  // An SVG file is a document that can hold scripts.
  if (type === 'image/svg+xml') return 'none';
  if (IMAGE_EXTENSIONS.has(extension) && type.startsWith('image/')) return 'image';
  if (extension === '.pdf' && PDF_TYPES.has(type)) return 'pdf';
  return TEXT_EXTENSIONS.has(extension) ? 'text' : 'none';
}

const bareType = (contentType: string): string => (contentType.split(';')[0] ?? '').trim().toLowerCase();

/** Judged by its beginning: no zero byte, and hardly any that no text holds. */
export function looksLikeText(bytes: Uint8Array): boolean {
  const beginning = bytes.subarray(0, 4096);
  const odd = beginning.filter((byte) => (byte >= 1 && byte <= 8) || (byte >= 14 && byte <= 31));
  return !beginning.includes(0) && odd.length / Math.max(beginning.length, 1) < 0.1;
}

/** What the page shows of an attachment. Pictures and text travel as data: no file is written for them. */
export function inline({ filename, contentType, bytes }: AttachmentItem): PreviewAnswer {
  const size = bytes.length;
  const refuse = (reason: string): PreviewAnswer => ({ kind: 'none', size, reason });
  if (size > MAX_INLINE_BYTES) {
    const megabytes = Math.round(size / 1024 / 1024);
    return refuse(
      `This is ${megabytes} MB, which is too big to show here. Save it and open it with the program it belongs to.`,
    );
  }
  const kind = kindOf(filename, contentType);
  switch (kind) {
    case 'image': {
      const type = bareType(contentType);
      const shownAs = IMAGE_TYPES.has(type) ? type : 'image/png';
      return { kind, size, dataUrl: `data:${shownAs};base64,${Buffer.from(bytes).toString('base64')}` };
    }
    case 'text': {
      if (!looksLikeText(bytes)) return refuse('This does not look like text after all.');
      const text = new TextDecoder().decode(bytes);
      return { kind, size, text: text.slice(0, MOST_TEXT), truncated: text.length > MOST_TEXT };
    }
    case 'pdf':
      return { kind, size };
    case 'none':
      return refuse(
        'This kind of file is not shown here. Save it, and your computer will open it with the right program — and check it on the way.',
      );
  }
}

/**
 * Shows a PDF in a window that has no bridge, goes nowhere and may do nothing. The engine's viewer needs a file: it
 * lies in a folder only this person can read, under a name that the sender did not choose, until the window is gone.
 */
export function openPdf(
  { filename, bytes }: Pick<AttachmentItem, 'filename' | 'bytes'>,
  { parent = null }: { parent?: BrowserWindow | null } = {},
): BrowserWindow {
  const file = join(scratch(), `${randomUUID()}.pdf`);
  writeFileSync(file, bytes);
  const window = new BrowserWindow({
    ...fitted({ width: 900, height: 1000 }),
    title: filename || 'Attachment',
    show: !BEHIND,
    ...(parent ? { parent } : {}),
    webPreferences: { ...SHUT_IN, plugins: true, partition: 'vtr-attachment-view' },
  });
  window.removeMenu();
  // The viewer would put the file's own title there, or its name on disk.
  window.on('page-title-updated', (event) => event.preventDefault());
  window.on('closed', () => remove(file));
  // A look at a file ends like a card of the page, or like any other window.
  window.webContents.on('before-input-event', (_event, { type, key, control }) => {
    if (type === 'keyDown' && (key === 'Escape' || (control && key.toLowerCase() === 'w'))) window.close();
  });
  refusePermissions(window.webContents.session);
  if (BEHIND) behindTheScreen(window);
  window.loadURL(`${pathToFileURL(file).href}#navpanes=0`).catch((failure) => tagged('preview')(messageOf(failure)));
  return window;
}

let used: string | null = null;

const baseDir = (): string => join(dataFolder(), 'attachment-preview');

/** The folder for the files on show, made anew when it is gone. */
export function scratch(): string {
  if (!used) {
    used = baseDir();
    app.once('will-quit', cleanup);
  }
  mkdirSync(used, { recursive: true, mode: 0o700 });
  return used;
}

/** Every window has closed. What cannot be removed now, the next start removes. */
export function cleanup(): void {
  if (used) remove(used);
  used = null;
}

/** An earlier naming of the same folders. */
const LEGACY_DIR = /^vtr-mail-view-[A-Za-z0-9]{6}$/;

/** Removes what a crashed run left. Only for the one copy that holds the lock: another's viewers may be reading. */
export function sweep(temporary = tmpdir()): void {
  if (!app.hasSingleInstanceLock()) return;
  remove(baseDir());
  for (const entry of entriesOf(temporary)) {
    if (entry.isDirectory() && LEGACY_DIR.test(entry.name)) remove(join(temporary, entry.name));
  }
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
