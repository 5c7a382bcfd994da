import { confirmFor } from '../../kit/ask.ts';
import { call } from '../../kit/call.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { tomorrowMorning } from '../../kit/times.ts';
import { justTheAddress } from '../../kit/words.ts';
import { forwardFrom, replyTo } from '../composer/composer.ts';
import { refreshList } from '../list/refresh.ts';
import { mailboxOnScreen } from '../on-screen.ts';
import { printConversation } from '../printing.ts';
import { refreshFolders } from '../rail/folders.ts';
import { acctOf } from '../row-keys.ts';
import type { Row } from '../state.ts';
import { deleteForGood } from '../triage/deleting.ts';
import { openMove } from '../triage/moving.ts';
import { markThread } from '../triage/reading-marks.ts';
import { markDone, muteConversation } from '../triage/triage.ts';

const redrawList = (): Promise<void> => refreshList().catch(() => {});

/** Does one thing and redraws, whether or not it worked. */
async function change(request: () => Promise<unknown>, failed: string): Promise<void> {
  try {
    await request();
  } catch (failure) {
    wentWrong(failed, failure);
  }
  await redrawList();
}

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

async function moveToTrash(row: Row): Promise<void> {
  try {
    const { moved, trash } = await call(vtr.deleteThread(acctOf(row), row.threadId));
    said(moved > 0 ? `Moved to ${trash}.` : 'Nothing was moved.');
  } catch (failure) {
    wentWrong('Could not move that message.', failure);
  }
  await Promise.all([redrawList(), refreshFolders().catch(() => {})]);
}

async function deleteRow(row: Row, inBin: boolean): Promise<void> {
  if (!inBin) return moveToTrash(row);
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
  star: (row) =>
    change(() => call(vtr.setStarred(acctOf(row), row.threadId, !row.starred)), 'Could not change that star.'),
  snooze: (row) =>
    change(() => call(vtr.snooze(acctOf(row), row.threadId, tomorrowMorning())), 'Could not put that away.'),
  mute: (row) => muteConversation(row, true),
  move: openMove,
  delete: deleteRow,
};
