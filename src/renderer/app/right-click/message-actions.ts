import { confirmFor } from '../../kit/ask.ts';
import { call } from '../../kit/call.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { tomorrowMorning } from '../../kit/times.ts';
import { justTheAddress, shortTime } from '../../kit/words.ts';
import { forwardFrom, replyTo } from '../composer/composer.ts';
import { deletesForGood, mailboxOnScreen } from '../on-screen.ts';
import { printConversation } from '../printing.ts';
import { acctOf } from '../row-keys.ts';
import type { Row } from '../state.ts';
import { deleteConversation, deleteForGood } from '../triage/deleting.ts';
import { openMove } from '../triage/moving.ts';
import { markThread } from '../triage/reading-marks.ts';
import { toggleStar } from '../triage/stars.ts';
import { fileAway, markDone, muteConversation } from '../triage/triage.ts';

async function copyMessage(row: Row): Promise<void> {
  const message = await call(vtr.openMessage(acctOf(row), row)).catch(() => null);
  if (!message) return said('That message could not be read.');
  const { from, subject, date, text } = message;
  const lines = [`From: ${from}`, `Subject: ${subject}`, `Date: ${new Date(date ?? Date.now())}`, '', text];
  await vtr.copyText(lines.join('\n'));
  said('Copied the message.');
}

async function saveMessage(row: Row): Promise<void> {
  try {
    const answer = await call(vtr.exportMessage(acctOf(row), { ...row, subject: row.subject || 'message' }));
    if (answer.saved) said('Saved, exactly as it arrived.');
  } catch (failure) {
    wentWrong('Could not save that message to a file.', failure);
  }
}

/** `inBin` is what the menu said. By now the mail server may have lost the conversation, and Delete would be final. */
async function deleteRow(row: Row, inBin: boolean): Promise<void> {
  if (!inBin && !deletesForGood(row)) return deleteConversation(row);
  const here = mailboxOnScreen();
  const sure = await confirmFor('Delete this conversation for good?', 'Delete');
  if (sure && mailboxOnScreen() === here) await deleteForGood(row);
}

/** Everything the right-click menu of a row offers, by name. */
export const MESSAGE_ACTIONS: Record<string, (row: Row, inBin: boolean) => unknown> = {
  open: (row) => vtr.openMessageWindow(acctOf(row), row.threadId, row.subject),
  'copy-address': async ({ from }) => {
    const address = justTheAddress(from);
    await vtr.copyText(address);
    said(`Copied ${address}`);
  },
  'copy-subject': async ({ subject }) => {
    await vtr.copyText(subject);
    said('Copied the subject.');
  },
  'copy-message': copyMessage,
  print: (row) => printConversation(acctOf(row), row.threadId, row.subject),
  save: saveMessage,
  reply: (row) => replyTo(row, row.threadId),
  replyAll: (row) => replyTo(row, row.threadId, true),
  forward: forwardFrom,
  done: markDone,
  unread: (row) => markThread(row, false),
  star: toggleStar,
  snooze: (row) => {
    const until = tomorrowMorning();
    return fileAway(row, {
      ask: (account, threadId) => vtr.snooze(account, threadId, until),
      failed: 'Could not put that away.',
      tell: () => said(`Put away until ${shortTime(until)}.`),
    });
  },
  mute: (row) => muteConversation(row, true),
  move: openMove,
  delete: deleteRow,
};
