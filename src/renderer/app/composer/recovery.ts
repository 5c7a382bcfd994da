import { call } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { attempt } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { accountId, recovered, setRecovered } from '../state.ts';
import { refreshDraftCount } from './draft-count.ts';
import { openDraft } from './drafts.ts';

/** The mailbox they lie in. In All mailboxes the one in hand changes with every row that is opened. */
let recoveredIn = 0;

/** Offers drafts that a run was still holding when it stopped. */
export async function refreshRecovery(): Promise<void> {
  const mailbox = accountId;
  if (mailbox === null) return;
  const drafts = await call(vtr.recoveredDrafts(mailbox)).catch(() => []);
  if (mailbox !== accountId) return;
  recoveredIn = mailbox;
  setRecovered(drafts);
  paintRecovery();
}

function paintRecovery(): void {
  const [newest] = recovered;
  $('recovery').hidden = !newest;
  if (!newest) return;
  const subject = newest.subject || '(no subject)';
  const text =
    recovered.length === 1
      ? `The app closed unexpectedly and this was still open: “${subject}”. It was saved.`
      : `The app closed unexpectedly and ${recovered.length} messages were still open. They were all saved — the most recent is “${subject}”.`;
  sayShort($('recovery-text'), text);
  $('recovery-open').textContent = recovered.length === 1 ? 'Open it' : 'Open that one';
}

onPress($('recovery-open'), () => {
  const [newest, ...others] = recovered;
  setRecovered(others);
  paintRecovery();
  if (newest) void attempt(() => openDraft(newest.id, recoveredIn));
});

onPress($('recovery-keep'), () => {
  const ids = recovered.map(({ id }) => id);
  setRecovered([]);
  paintRecovery();
  vtr.keepDrafts(recoveredIn, ids).catch(() => {});
  refreshDraftCount().catch(() => {});
});
