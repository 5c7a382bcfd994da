import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { unsaid } from '../../kit/notices.ts';
import { missingFiles, notKept } from './attachments.ts';
import { Autosave } from './autosave.ts';
import { closeComposer, showComposer } from './card.ts';
import { composerKind } from './composer.ts';
import { keptWithout } from './keeping.ts';
import { noteComposer } from './notes.ts';
import { VtrEditor } from './rich-text.ts';
import { signOffFor } from './sign-off.ts';
import { beginOpening } from './state.ts';

/** Opens a draft again, in the mailbox that holds it. */
export async function openDraft(id: number, account: number): Promise<void> {
  const isLatest = beginOpening();
  closeComposer();
  const autosave = new Autosave(account, { signOff: '', kind: 'new', isNew: false }, id);
  const { draft, attachments } = await autosave.begin();
  if (!draft) return;
  const { aliasId, bodyText, bodyHtml, inReplyTo, references, threadId, forkedFrom } = draft;
  const [signOff, clean] = await Promise.all([
    signOffFor(account, aliasId),
    bodyHtml ? call(vtr.sanitiseHtml(bodyHtml)).catch(() => null) : null,
  ]);
  if (!isLatest()) return autosave.forget();
  const body = document.createDocumentFragment();
  const formatted = VtrEditor.buildNodes(clean?.nodes ?? []);
  if (formatted.length > 0) body.append(...formatted);
  else body.append(VtrEditor.fromPrefill(bodyText));
  showComposer(
    {
      account,
      aliasId,
      kind: composerKind(draft),
      signOff,
      text: bodyText,
      inReplyTo,
      references,
      threadId,
      // Written anew from plain text, it would lose its formatting.
      bodyTyped: formatted.length > 0,
      attached: attachments,
      answers: null,
      autosave,
      underway: Promise.resolve(),
      sending: false,
    },
    { to: draft.to, cc: draft.cc, bcc: draft.bcc, subject: draft.subject },
    body,
  );
  unsaid(keptWithout(missingFiles(attachments)));
  const missing = notKept(attachments);
  if (missing) noteComposer(missing);
  else if (forkedFrom !== null) noteComposer('This is a second copy — it was open in two places, so both were kept.');
  $('c-body').focus();
}
