/** What no file system takes, and marks that turn the reading direction, by which "exe.fdp" reads as a PDF. */
const UNSAFE_IN_NAMES = /[\0-\x1f\x7f-\x9f<>:"|?*\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
/** Windows writes to a device instead of a file, whatever the extension. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;
const LONGEST_NAME = 120;
const LONGEST_READ = 500;
/** Linux allows 255, and a second file of the same name gets a number. */
const MOST_NAME_BYTES = 240;

/** By which a computer knows what opens a file that came without a name. */
const ENDINGS: ReadonlyMap<string, string> = new Map([
  ...['pdf', 'zip'].map((kind) => [`application/${kind}`, kind] as const),
  ...['png', 'gif', 'webp', 'bmp', 'heic', 'tiff'].map((kind) => [`image/${kind}`, kind] as const),
  ['image/jpeg', 'jpg'],
  ['message/rfc822', 'eml'],
  ['text/calendar', 'ics'],
  ['text/csv', 'csv'],
  ['text/html', 'html'],
  ['text/plain', 'txt'],
  ['text/vcard', 'vcf'],
  ['text/x-vcard', 'vcf'],
]);

/** An attachment's name made safe for the file system, and honest about what the file is. */
export function safeFilename(name: string | null | undefined, index: number, contentType = ''): string {
  const last = (name ?? '').split(/[/\\]/).at(-1) ?? '';
  // Both ends are kept. A name of 100 KB would take seconds.
  const whole = last.length > 2 * LONGEST_READ ? last.slice(0, LONGEST_READ) + last.slice(-LONGEST_READ) : last;
  const ending = ENDINGS.get(contentType);
  return shortened(withoutTricks(whole)) || `attachment-${index + 1}${ending ? `.${ending}` : ''}`;
}

/** What a name is to every file system and to a reader, without what only deceives them. */
export function withoutTricks(name: string): string {
  return (
    name
      .replace(UNSAFE_IN_NAMES, '')
      .replace(/^\.+/, '')
      .trim()
      // Windows drops these without a word: "letter.exe." would be started.
      .replace(/[. ]+$/, '')
      .replace(DEVICE, '_$&')
  );
}

/** Keeps the extension: without it nothing opens the file. */
function shortened(name: string): string {
  const extension = /[^.]\.[^.\s]{1,15}$/.exec(name)?.[0].slice(1) ?? '';
  let stem = name.slice(0, name.length - extension.length).slice(0, LONGEST_NAME - extension.length);
  while (Buffer.byteLength(stem + extension) > MOST_NAME_BYTES) stem = stem.slice(0, -1);
  // A cut through a surrogate pair leaves half a character.
  return stem.replace(/[\ud800-\udbff]$/, '') + extension;
}

const PICTURE_BEGINNINGS: [begins: RegExp, type: string][] = [
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^\x89PNG/, 'image/png'],
  [/^GIF8/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^BM/, 'image/bmp'],
  [/^.{4}ftypavi[fs]/s, 'image/avif'],
  [/^.{4}ftyp(?:hei[cx]|mif1)/s, 'image/heic'],
];

/** The type of a picture by its first bytes, never by what the sender calls it. SVG is a document and no picture. */
export function imageKind(bytes: Uint8Array | null | undefined): string | null {
  const beginning = Buffer.from(bytes?.subarray(0, 12) ?? []).toString('latin1');
  if (beginning.length < 12) return null;
  return PICTURE_BEGINNINGS.find(([begins]) => begins.test(beginning))?.[1] ?? null;
}
