import { call } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { accountId } from '../state.ts';
import { discardArmed } from './asked.ts';
import { hideComposer } from './card.ts';
import { afterDraftChange } from './draft-count.ts';
import { writing } from './state.ts';

/** Shorter than the main process holds the draft, so that the button never outlives it. */
const OFFERED_FOR_MS = 20_000;

/** The mailbox of what was thrown away last. */
let discardedFrom: number | null = null;
let offerEnds: ReturnType<typeof setTimeout> | undefined;

/** One press of Discard: the second throws the message away. Nothing else ever deletes a draft. */
async function discardDraft(): Promise<void> {
  if (!writing || writing.sending || !discardArmed.press('this message')) return;
  const { autosave } = writing;
  // It goes to Drafts with its last words first, so that it comes back whole.
  const closed = autosave.closeForgetting();
  hideComposer();
  try {
    await closed;
    const { row } = autosave;
    if (row !== null) {
      const { discarded, subject = '' } = await call(vtr.discardDraft(autosave.account, row));
      if (discarded) offerDraftBack(subject, autosave.account);
    }
  } catch (failure) {
    wentWrong('Could not throw that message away. What was last saved of it is in Drafts.', failure);
  }
  await afterDraftChange();
}

function offerDraftBack(subject: string, from: number): void {
  discardedFrom = from;
  showDraftNote(subject ? `Thrown away: ${subject}` : 'That message was thrown away.', true);
}

function showDraftNote(text: string, canUndo: boolean): void {
  if (canUndo) $('draft-note-text').textContent = text;
  else sayShort($('draft-note-text'), text);
  $('draft-undo').hidden = !canUndo;
  $('draft-note').hidden = false;
  clearTimeout(offerEnds);
  offerEnds = setTimeout(() => {
    $('draft-note').hidden = true;
  }, OFFERED_FOR_MS);
}

async function putDraftBack(): Promise<void> {
  $('draft-note').hidden = true;
  const from = discardedFrom ?? accountId;
  const answer = from === null ? null : await call(vtr.restoreDraft(from)).catch(() => null);
  if (!answer?.restored) showDraftNote('That one has been let go — it is not there to put back.', false);
  await afterDraftChange();
}

onPress($('composer-discard'), discardDraft);
onPress($('draft-undo'), putDraftBack);
