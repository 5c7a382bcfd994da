/*
 * Shows how much room mail takes on this computer and lets the user choose how often new mail is
 * looked for. refreshComputerPane asks for both at once; the space report is turned into one row
 * for each mailbox and one for each of the biggest emails. The choice of pace is saved by its own
 * change listener.
 */
import type { SpaceReport } from '../../bridge/operations/reading.ts';
import { call, messageOf } from '../kit/call.ts';
import { $, make, textButton } from '../kit/elements.ts';
import { folderLabel } from '../kit/folder-names.ts';
import { counted, fmtDate, niceSize } from '../kit/words.ts';

const MOST_FOLDERS = 6;

const pace = $('check-minutes', HTMLSelectElement);

export async function refreshComputerPane(): Promise<void> {
  // Each question deals with its own failure, so one that fails neither rejects the whole nor
  // holds back the other's answer.
  await Promise.all([
    call(vtr.space()).then(paintSpace, (failure) => {
      $('space-total').textContent = messageOf(failure);
    }),
    call(vtr.checkMinutes()).then(
      ({ minutes }) => {
        // Setting the value from code fires no change event, so filling the pane does not save
        // anything.
        pace.value = String(minutes);
      },
      () => {},
    ),
  ]);
}

function paintSpace({ bytes, emails, mailboxes, biggest }: SpaceReport): void {
  $('space-total').textContent =
    emails > 0
      ? `Mail is using ${niceSize(bytes)} on this computer, for ${counted(emails, 'email')}.`
      : 'No mail is kept on this computer yet.';
  $('space-mailboxes').replaceChildren(...mailboxes.map(mailboxSpace));
  $('space-biggest').replaceChildren(
    ...(biggest.length > 0 ? biggest.map(bigEmail) : [make('li', 'fine', 'None yet.')]),
  );
}

function mailboxSpace({ email, bytes, folders }: SpaceReport['mailboxes'][number]): HTMLElement {
  // The first six are taken in the order the report gives; nothing is sorted here. With 9 folders,
  // six are named and the line ends by counting the other 3.
  const largest = folders.slice(0, MOST_FOLDERS).map((each) => `${folderLabel(each.folder)} ${niceSize(each.bytes)}`);
  const others = folders.length - largest.length;
  if (others > 0) largest.push(`and ${counted(others, 'more folder')}`);
  return make(
    'li',
    '',
    make('p', '', `${email} — ${niceSize(bytes)}`),
    make('p', 'fine', largest.join(' · ') || 'Nothing kept yet.'),
  );
}

function bigEmail(email: SpaceReport['biggest'][number]): HTMLElement {
  const { accountId, threadId, subject, bytes, fromAddr, folder, date } = email;
  // Empty parts are dropped, so a missing sender leaves no separator dangling.
  const where = [fromAddr, folderLabel(folder), fmtDate(date)].filter(Boolean).join(' · ');
  const words = make('div', 'set-words', make('p', '', `${subject || '(no subject)'} — ${niceSize(bytes)}`));
  words.append(make('p', 'fine', where));
  const open = textButton('Open');
  // Every one of these buttons reads the same, so the subject tells them apart for a screen
  // reader.
  open.ariaDescription = subject;
  open.addEventListener('click', () => void vtr.openMessageWindow(accountId, threadId, subject).catch(() => {}));
  return make('li', 'set-row', words, open);
}

pace.addEventListener('change', async () => {
  const note = $('check-note');
  try {
    const { minutes } = await call(vtr.setCheckMinutes(Number(pace.value)));
    // The words go by the minutes that came back, not by what was picked; 0 means no checking by
    // itself.
    note.textContent =
      minutes === 0
        ? 'Mail looks for new mail only when you press Get mail.'
        : `Mail looks for new mail every ${counted(minutes, 'minute')}.`;
  } catch (failure) {
    note.textContent = messageOf(failure);
  }
});
