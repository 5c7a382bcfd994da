import type { WaysOut } from '../../../bridge/operations/reading.ts';
import { call } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { said } from '../../kit/notices.ts';
import { displayName, justTheAddress } from '../../kit/words.ts';
import { openComposer } from '../composer/composer.ts';
import { mailboxesOnScreen } from '../list/every-mailbox.ts';
import { refreshList } from '../list/refresh.ts';
import { openRow } from '../open-conversation.ts';
import { afterLeaving, leavingPlan } from '../triage/leaving.ts';
import { offerUndo } from '../undo.ts';
import { openOutside } from './mail-link.ts';
import type { ReadMessage } from './read-message.ts';

interface Leaving {
  /** What will happen, said before it does. */
  how: string;
  button: string;
  /** Answers what there is to say afterwards. */
  go: () => Promise<string | null>;
}

let leaving: (Leaving & { message: ReadMessage }) | null = null;

/** Opens the card that takes the person off a mailing list. */
export function openLeave(message: ReadMessage, ways: WaysOut): void {
  const way = wayOut(message, ways);
  leaving = { ...way, message };
  $('leave-title').textContent = `Unsubscribe from ${displayName(message.from)}?`;
  $('leave-how').textContent = way.how;
  $('leave-go').textContent = way.button;
  $('leave-clear', HTMLInputElement).checked = true;
  $('leave-card').hidden = false;
  $('leave-go').focus();
}

function wayOut(message: ReadMessage, { oneClick, host, mail, https }: WaysOut): Leaving {
  const name = displayName(message.from);
  if (oneClick) {
    return {
      how: `We’ll ask ${host} to stop. Nothing else is sent.`,
      button: 'Unsubscribe',
      async go() {
        const answer = await call(vtr.leaveList(message.accountId, message)).catch(() => null);
        return answer?.ok ? `Unsubscribed from ${name}.` : `${name} didn’t confirm. Try the link in their email.`;
      },
    };
  }
  if (mail) {
    return {
      how: 'This writes the email they asked for. You press Send.',
      button: 'Write it',
      async go() {
        const { to, subject, body } = mail;
        openComposer({ to, subject: subject || 'unsubscribe', text: body, fromAccount: message.accountId });
        return null;
      },
    };
  }
  return {
    how: 'Their page opens in your browser to finish.',
    button: 'Open their page',
    async go() {
      const opened = await openOutside(https ?? '');
      return opened ? 'Their page is open in your browser.' : 'Their page could not be opened.';
    },
  };
}

function closeLeave(): typeof leaving {
  const was = leaving;
  leaving = null;
  $('leave-card').hidden = true;
  return was;
}

/** Marks everything from one sender Done, with one Undo for all of it. */
async function clearOutSender({ accountId, from }: ReadMessage): Promise<void> {
  const address = justTheAddress(from).toLowerCase();
  // Its neighbours are known only as long as it is in the list.
  const open = openRow();
  const plan = open ? leavingPlan(open) : null;
  const { threadIds } = await call(vtr.doneFromSender(accountId, address)).catch(() => ({ threadIds: [] }));
  if (threadIds.length === 0) return;
  if (mailboxesOnScreen().includes(accountId)) {
    offerUndo(`${threadIds.length} from ${address} marked Done`, { kind: 'done', accountId, threads: threadIds });
  }
  await refreshList();
  if (plan) await afterLeaving(plan);
}

$('leave-cancel').addEventListener('click', closeLeave);
onPress($('leave-go'), async () => {
  // Forgotten before the first request, so that a second press sends nothing.
  const chosen = closeLeave();
  if (!chosen) return;
  // By the time this one answers, the card can be open for another sender.
  const clears = $('leave-clear', HTMLInputElement).checked;
  const saying = await chosen.go();
  if (clears) await clearOutSender(chosen.message).catch(() => {});
  if (saying) said(saying);
});
