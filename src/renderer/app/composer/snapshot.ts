import type { DraftSnapshot } from '../../../bridge/operations/drafts.ts';
import { $ } from '../../kit/elements.ts';
import { bodyAsSent } from './rich-text.ts';
import { writing } from './state.ts';
import { writtenText } from './written-text.ts';

/** Long lists of people are shown whole, in boxes that grow. */
export const addressBox = (name: 'c-to' | 'c-cc' | 'c-bcc'): HTMLTextAreaElement => $(name, HTMLTextAreaElement);

/** Everything that is on screen in the composer, read afresh each time. */
export function composerSnapshot(): DraftSnapshot {
  const body = bodyAsSent();
  return {
    aliasId: writing?.aliasId ?? null,
    kind: writing?.kind ?? 'new',
    to: addressBox('c-to').value,
    cc: addressBox('c-cc').value,
    bcc: addressBox('c-bcc').value,
    subject: $('c-subject', HTMLInputElement).value,
    bodyText: writtenText(body),
    bodyHtml: body.innerHTML,
    inReplyTo: writing?.inReplyTo ?? null,
    references: writing?.references ?? null,
    threadId: writing?.threadId ?? null,
    attachmentIds: writing?.attached.map(({ id }) => id) ?? [],
  };
}

/** The person changed something in the composer. Only this ever makes a draft. */
export function touchDraft(): void {
  writing?.autosave.touch();
}
