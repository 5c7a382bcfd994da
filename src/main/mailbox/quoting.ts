import { sanitiseHtml, toPlainText } from '@veltrane/desktop-core';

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
