import type { DraftSnapshot } from '../../../main/ipc/operations/drafts.ts';
import { $ } from '../elements.ts';
import { writing } from './state.ts';
import { writtenText } from './written-text.ts';

const typed = (id: string): string => $(id, HTMLInputElement).value;

/** Everything that is on screen in the composer, read afresh each time. */
export function composerSnapshot(): DraftSnapshot {
  const body = $('c-body');
  return {
    aliasId: writing?.aliasId ?? null,
    kind: writing?.kind ?? 'new',
    to: typed('c-to'),
    cc: typed('c-cc'),
    bcc: typed('c-bcc'),
    subject: typed('c-subject'),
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
