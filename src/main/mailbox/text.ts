import { sanitiseHtml, toPlainText } from '@veltrane/desktop-core';

export const SEEN = '\\Seen';
/** The star on the server. The local star is a column of its own. */
export const FLAGGED = '\\Flagged';

export function parseFlags(stored: string | string[] | null | undefined): string[] {
  if (Array.isArray(stored)) return stored;
  try {
    const flags: unknown = JSON.parse(stored || '[]');
    return Array.isArray(flags) ? flags.map(String) : [];
  } catch {
    return [];
  }
}

/** Mail stored long ago carries the bare word. */
export const isSeenFlag = (flag: string): boolean => flag === SEEN || flag === 'Seen';

export const isSeen = (flags: string[] | null | undefined): boolean => flags?.some(isSeenFlag) ?? false;

/** Plain text for quoting. Never fails: a body that cannot be parsed must leave its message readable. */
export function textFromHtml(html: string | null | undefined): string {
  if (!html) return '';
  try {
    return toPlainText(sanitiseHtml(html).nodes)
      .replace(/\n{3,}/g, '\n\n')
      .trim();
  } catch {
    return '';
  }
}

/** What a forward says about the files it leaves behind. */
export function droppedAttachmentsNote(attachments: readonly unknown[]): string {
  return attachments.length === 0
    ? ''
    : `\n[${attachments.length} attachment(s) on the original were not forwarded.]\n`;
}
