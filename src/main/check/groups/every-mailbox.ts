/*
 * Switches the list to all mailboxes at once, answers a message from the second one, and returns
 * to the first alone. Each switch is followed by a wait for a message that belongs to the new
 * view, because the list is filled after the press. Ending in the single mailbox leaves the page
 * as other steps would expect it.
 */
import { OTHER_OWN, OWN } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

const ELSEWHERE = 'Only in the other mailbox';

/** Two mailboxes read as one, and each message is still answered from its own. */
export async function everyMailbox(t: CheckTools): Promise<void> {
  await t.press('#all-mailboxes');
  await t.until(({ $ }, subject) => $('list').textContent.includes(subject), ELSEWHERE);
  // Marks are reduced to the different ones and sorted, so the order of the mail does not matter:
  // studio, robin, studio becomes robin, studio.
  const all = await t.page(({ $ }) => ({
    isOn: $('all-mailboxes').classList.contains('on'),
    line: $('account-line').textContent,
    subjects: [...$('list').querySelectorAll('.msg-subj')].map(({ textContent }) => textContent),
    marks: [...new Set([...$('list').querySelectorAll('.msg-box')].map(({ textContent }) => textContent))].sort(),
    isFoldersShown: $('rail-folders').offsetHeight > 0,
  }));
  t.say(all.isOn && all.line === 'All mailboxes', 'all mailboxes can be read at once', all.line);
  t.say(
    all.subjects.includes(ELSEWHERE) && all.marks.join() === 'robin,studio',
    'every row names its mailbox, as shortly as it can',
    all.marks.join(', '),
  );
  t.say(!all.isFoldersShown, 'folders are put away: each belongs to one mailbox');
  await t.photograph('all-mailboxes.png');

  await t.open(ELSEWHERE);
  await t.press('#reader [data-action="reply"]');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  // The label of the chosen sender is read, as that is what the writer sees. With nothing chosen
  // it is blank and the check fails.
  const from = await t.page(({ $ }) => $('c-from', HTMLSelectElement).selectedOptions[0]?.label ?? '');
  t.say(from.includes(OTHER_OWN), '⛔ an answer goes out from the mailbox that the message came to', from);
  await t.press('#composer-close');

  await t.press(`#rail-accounts [data-account="${t.accountId}"]`);
  await t.until(({ $ }) => $('list').textContent.includes('Lunch'));
  // With one mailbox the rows need no mark, so even a single one left over fails.
  const one = await t.page(({ $ }) => ({
    line: $('account-line').textContent,
    isFoldersShown: $('rail-folders').offsetHeight > 0,
    marks: $('list').querySelectorAll('.msg-box').length,
  }));
  t.say(one.line === OWN && one.isFoldersShown && one.marks === 0, 'one mailbox alone looks as before', one.line);
}
