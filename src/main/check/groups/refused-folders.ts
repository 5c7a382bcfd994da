/*
 * Files one message into each of two extra folders, then works through the rail: what it shows,
 * emptying the bin, marking a folder read, a cancelled rename and a drop. The page is driven
 * through `t`, while what is really kept is read back from the messages table, so words on the
 * screen alone do not pass the refusals. The steps share one page and their order matters: the
 * unread count of Clients is read before the marking step clears it, and the emptying step ends on
 * the list that the drag needs. At the end the rows go and the list is drawn again.
 */
import { built } from '../../frame.ts';
import { send } from '../../windows/push.ts';
import { OWN } from '../seed.ts';
import { putSampleMail } from '../seed-messages.ts';
import type { CheckTools } from '../tools.ts';

/** In folders that the sample mailbox has not got: they come with the mail and go with it. */
const FILED = [
  { folder: 'Trash', subject: 'Old newsletter', from: 'Shop <news@shop.example>' },
  { folder: 'Clients', subject: 'Acme quote', from: 'Acme <sales@acme.example>' },
];
/**
 * Serves two steps: its return to the list shows that the bin has been left, and its row is the
 * one that gets dragged.
 */
const DRAGGED = 'Invoice 8841';

/** What only the mail server can do is refused in words when it cannot be asked, and the mail stays where it is. */
export async function refusedFolders(t: CheckTools): Promise<void> {
  const { accountId } = t;
  const store = built('store');
  // 3,600,000 milliseconds is one hour, so the mail is dated in the past.
  const date = Date.now() - 3_600_000;
  for (const mail of FILED) {
    const rest = { uid: 1, id: `${mail.folder}@example.org`, to: OWN, body: 'Nothing in it.', date };
    putSampleMail(store, accountId, { ...mail, ...rest });
  }
  await t.press('[data-view="mail"]');
  await t.press('[data-state="yours"]');
  // The rows went straight into the store, so the page has to be asked to read them. The Clients
  // entry in the rail is the sign that it has.
  await t.page(({ refreshList }) => refreshList());
  await t.until(({ $ }) => $('rail-folders').querySelector('[data-folder="Clients"]'));
  await checkRail(t);
  await checkEmptying(t);
  await checkMarkingRead(t);
  await checkRenaming(t);
  await checkDropping(t);
  // This clears the whole folder for the account, not just the message put there. It relies on the
  // rename having been cancelled, since it looks for the old name.
  for (const { folder } of FILED) {
    store.sql('DELETE FROM messages WHERE account_id = ? AND folder = ?').run(accountId, folder);
  }
  await t.page(({ refreshList }) => refreshList());
}

/**
 * Asks the table and not the page, so a check can tell what is kept from what is drawn. A folder
 * without mail gives an empty array, which is why readers of the first row use `?.`.
 */
const held = (t: CheckTools, folder: string): { flags: string }[] =>
  built('store').sql('SELECT flags FROM messages WHERE account_id = ? AND folder = ?').all(t.accountId, folder) as {
    flags: string;
  }[];

/** What went wrong, said above the list and then put away. */
async function refusal(t: CheckTools): Promise<string> {
  await t.until(({ $ }) => $('sync-alert').offsetHeight > 0);
  // Reading and putting away happen in one visit to the page. Without `nothingWrong` the alert
  // would still be up, and the wait for the next refusal would end at once on the old words. A
  // hidden alert gives an empty string, which fails the callers' `includes`.
  return t.page(({ $, nothingWrong }) => {
    const words = $('sync-alert').offsetHeight > 0 ? $('sync-alert-text').textContent : '';
    nothingWrong();
    return words;
  });
}

/**
 * Builds one string from the rail, folder by folder, as name, kind and the text of the last child.
 * A folder without a kind leaves a gap: Clients with one unread message reads `Clients::1`, while
 * the bin begins `Trash:trash:`.
 */
async function checkRail(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) =>
    [...$('rail-folders').querySelectorAll<HTMLElement>('[data-folder]')]
      .map(({ dataset, lastChild }) => `${dataset.folder}:${dataset.kind ?? ''}:${lastChild?.textContent}`)
      .join(' '),
  );
  const isKnown = /\bINBOX::/.test(seen) && seen.includes('Trash:trash:') && seen.includes('Clients::1');
  t.say(isKnown, 'the rail knows which folder is the bin, and what is unread in each', seen);
}

/**
 * Presses the button twice and looks at the result of each press, since the first merely turns the
 * button's label into a question.
 */
async function checkEmptying(t: CheckTools): Promise<void> {
  await t.press('[data-folder="Trash"]');
  await t.until(({ $ }) => $('bin-line').offsetHeight > 0 && $('list').textContent.includes('Old newsletter'));
  const seen = await t.page(({ $ }) => ({
    isAmongNotices: $('bin-line').offsetHeight > 0 && $('bin-line').closest('.list-notices') !== null,
    button: $('bin-empty').textContent,
    rows: $('list').querySelectorAll('.msg').length,
  }));
  // One row is expected because one message was filed in Trash; a larger number would mean that
  // the list still shows another folder.
  const isOffered = seen.isAmongNotices && seen.button === 'Empty Trash' && seen.rows === 1;
  t.say(isOffered, 'the bin can be emptied where its mail is listed', `${seen.button}, ${seen.rows} listed`);
  await t.photograph('batch8-empty-trash.png');
  await t.press('#bin-empty');
  const asks = await t.page(({ $ }) => $('bin-empty').textContent);
  t.say(asks === 'Delete everything in Trash for good — press again', '⛔ one press deletes nothing', asks);
  await t.press('#bin-empty');
  const why = await refusal(t);
  // The row is counted after the refusal has been shown, so a deletion made before the server was
  // asked would be noticed here.
  const isKept = held(t, 'Trash').length === 1;
  t.say(why.includes('Could not empty Trash') && isKept, '⛔ nothing is deleted that the server still has', why);
  // Trash is already open, and pressing it again brings back the list with the invoice. The
  // dragging step later looks for its row there.
  await t.press('[data-folder="Trash"]');
  await t.until(({ $ }, subject) => $('list').textContent.includes(subject), DRAGGED);
}

async function checkMarkingRead(t: CheckTools): Promise<void> {
  // Sends what choosing from the folder's context menu sends, so no native menu has to be opened.
  send('vtr:context-action', { action: 'folder:mark-read', hint: { kind: 'folder', folder: 'Clients' } });
  await t.until(({ $ }) => /all read/i.test($('sync-line').textContent));
  await t.until(({ $ }) => $('rail-folders').querySelector('[data-folder="Clients"] .count')?.textContent === '');
  const seen = await t.page(({ $ }) => ({
    unread: $('rail-folders').querySelector('[data-folder="Clients"] .count')?.textContent,
    said: $('sync-line').textContent,
  }));
  // Both sides must agree: the rail's count is empty and the stored flags hold Seen. A missing
  // rail entry or row gives `undefined`, which fails the strict comparisons.
  const isRead = seen.unread === '' && held(t, 'Clients')[0]?.flags.includes('Seen') === true;
  t.say(isRead, 'a folder is marked read here at once', `"${seen.unread}" unread`);
  // Unlike emptying and moving, this change stays in place here although the server did not take
  // it, so the words must say so.
  t.say(seen.said.includes('your mail server did not take it'), 'and it says that the server was not', seen.said);
}

/**
 * Opens the rename question, reads all its parts in one go and leaves by Cancel. Nothing is
 * renamed, which the final cleaning up depends on.
 */
async function checkRenaming(t: CheckTools): Promise<void> {
  send('vtr:context-action', { action: 'folder:rename', hint: { kind: 'folder', folder: 'Clients' } });
  await t.until(({ $ }) => $('ask-bar').offsetHeight > 0);
  // The question counts as whole if its text is at most one pixel wider than the room it has: 201
  // in 200 passes, 202 does not. With no span at all it counts as cut off.
  const seen = await t.page(({ $ }) => {
    const bar = $('ask-bar');
    const question = bar.querySelector('span');
    return {
      isAsked: bar.offsetHeight > 0 && $('composer').offsetHeight === 0,
      question: question?.textContent,
      isWhole: question ? question.scrollWidth <= question.clientWidth + 1 : false,
      name: bar.querySelector('input')?.value,
      buttons: [...bar.querySelectorAll('button')].map(({ textContent }) => textContent).join(', '),
    };
  });
  const canAnswer = seen.isAsked && seen.name === 'Clients' && seen.buttons === 'Rename, Cancel';
  t.say(canAnswer, 'a new name is asked for where it can be seen', `${seen.name}: ${seen.buttons}`);
  t.say(seen.isWhole && seen.question === 'Rename “Clients” to: ', 'the question is shown whole', seen.question);
  await t.photograph('batch8-rename-asked.png');
  // Cancel is found by its place as the last button, which agrees with the order `Rename, Cancel`
  // checked above.
  await t.press('#ask-bar button:last-child');
  t.say(await t.until(({ $ }) => $('ask-bar').offsetHeight === 0), 'Cancel leaves the name');
}

/**
 * Plays a drag with made-up events and compares the inbox count before and after, so the check
 * does not depend on how much mail the sample has.
 */
async function checkDropping(t: CheckTools): Promise<void> {
  const before = held(t, 'INBOX').length;
  const seen = await t.page(({ $ }, subject) => {
    const row = [...$('list').querySelectorAll<HTMLElement>('.msg')].find((each) => each.textContent.includes(subject));
    const entry = $('rail-folders').querySelector<HTMLElement>('[data-folder="Clients"]');
    // Without the row or the folder there is nothing to drag. The `null` then fails the check
    // below instead of throwing inside the page.
    if (!row || !entry) return null;
    // One DataTransfer goes through all four events, so that what is written at `dragstart` can be
    // read at `drop`.
    const dataTransfer = new DataTransfer();
    // The events bubble, so a listener on a parent element hears them too. `dispatchEvent` runs
    // the listeners before it returns, which is why the class can be read right after `dragover`.
    const drag = (type: string, at: HTMLElement) =>
      at.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
    drag('dragstart', row);
    drag('dragover', entry);
    const isLit = entry.classList.contains('drop-on');
    drag('drop', entry);
    drag('dragend', row);
    return { canDrag: row.draggable, isLit, isStillLit: entry.classList.contains('drop-on') };
  }, DRAGGED);
  const isShown = seen?.canDrag === true && seen.isLit && !seen.isStillLit;
  t.say(isShown, 'a message can be dragged, and the folder under it lights up', JSON.stringify(seen));
  const why = await refusal(t);
  const stays = held(t, 'INBOX').length === before;
  t.say(why.includes('Could not move that to Clients') && stays, '⛔ without the server it stays in its folder', why);
}
