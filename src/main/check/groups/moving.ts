/*
 * Seeds a set of folders by copying one held message into each, then files a message through the
 * picker as a person would. The picker is judged twice: by what it offers, and by which folder
 * name reaches the mailbox when a choice is cancelled or confirmed. Moving is replaced by a
 * recorder, so no mail leaves its folder. The seeded copies are taken out again whatever happens.
 */
import type { MessageRow } from '@veltrane/desktop-core';
import { built } from '../../frame.ts';
import { fill } from '../settings-card.ts';
import { type CheckTools, replaced } from '../tools.ts';

/** More than a list that was cut short would show, two of them with the same last word. */
const FOLDERS = [
  ...['Archive', 'Bills', 'Clients', 'Family', 'Receipts', 'Travel'],
  ...['Work/Clients/Acme', 'Personal/Acme', 'INBOX.Old.Bills'],
];
/**
 * The copies get 900000 to 900008, one for each of the nine folders.
 */
const FIRST_UID = 900_000;

/** A message can be filed into every folder there is, and each folder is told from the others. */
export async function moving(t: CheckTools): Promise<void> {
  const { accountId } = t;
  const { db } = built('store');
  // A folder is offered when mail is held from it.
  const row = db
    .prepare('SELECT * FROM messages WHERE account_id = ? AND body_complete = 1')
    .get(accountId) as MessageRow;
  const columns = Object.keys(row);
  const copy = db.prepare(
    `INSERT OR IGNORE INTO messages (${columns}) VALUES (${columns.map((column) => `@${column}`)})`,
  );
  for (const [index, folder] of FOLDERS.entries()) copy.run({ ...row, folder, uid: FIRST_UID + index });
  try {
    await checkPicker(t);
  } finally {
    // Deletes by folder and not by uid, so everything the account holds in these folders goes. The
    // names above must therefore not be ones that other checks need mail in.
    const remove = db.prepare('DELETE FROM messages WHERE account_id = ? AND folder = ?');
    for (const folder of FOLDERS) remove.run(accountId, folder);
  }
  // Leaves a message open in the reader, drawn after the copies have gone.
  await t.press('#list .msg');
  await t.until(({ $ }) => $('reader').querySelector('.read-msg'));
}

async function checkPicker(t: CheckTools): Promise<void> {
  await t.press('#list .msg');
  await t.until(({ $ }) => $('reader').querySelector('.read-msg'));
  await t.press('#reader [data-action="move"]');
  await t.until(({ $ }) => $('move-picker').offsetHeight > 0);
  const seen = await t.page(({ $ }) => ({
    isOpen: $('move-picker').offsetHeight > 0,
    folders: [...$('move-folder', HTMLSelectElement).options].map(({ label, value }) => ({ label, value })),
    isUndoShown: $('undo').offsetHeight > 0,
  }));
  const labels = seen.folders.map(({ label }) => label);
  t.say(seen.isOpen, 'a message offers somewhere to file it');
  t.say(
    FOLDERS.every((folder) => seen.folders.some(({ value }) => value === folder)),
    '⛔ every folder is offered, however many',
    `${labels.length} offered, ${FOLDERS.length} seeded`,
  );
  // The label shows the path while the value keeps the server's name: Work/Clients/Acme is
  // labelled Work › Clients › Acme. Labels cut to the last word would both read Acme.
  t.say(
    labels.includes('Work › Clients › Acme') && labels.includes('Personal › Acme'),
    'two folders with the same last word are told apart',
    labels.filter((label) => label.includes('Acme')).join(', '),
  );
  t.say(labels.includes('Inbox › Old › Bills'), 'a dot is read as a path too', labels.join(', '));
  t.say(!seen.isUndoShown, 'the undo bar is left alone');

  const asked: string[] = [];
  // Notes the folder and answers that nothing was moved. It is in place for Cancel as well, where
  // the list has to stay empty.
  using _server = replaced(built('mailbox'), {
    async moveThread(_account, _thread, folder) {
      asked.push(folder);
      return { moved: 0 };
    },
  });
  await t.press('#move-cancel');
  const isClosed = await t.until(({ $ }) => $('move-picker').offsetHeight === 0);
  // Whatever was asked before is answered by then.
  await t.page(({ refreshList }) => refreshList());
  t.say(isClosed && asked.length === 0, 'Cancel leaves everything where it was', asked.join(', '));

  await t.press('#reader [data-action="move"]');
  await t.until(({ $ }) => $('move-picker').offsetHeight > 0);
  await fill(t, '#move-folder', 'Work/Clients/Acme');
  await t.press('#move-go');
  await t.soon(() => asked.length > 0);
  t.say(asked.join() === 'Work/Clients/Acme', "the server is given the folder's own name", asked.join(', '));
  // Waits for the page to take in the answer of 0 moved before the method ends and the real
  // moveThread comes back.
  await t.until(({ $ }) => $('sync-line').textContent.includes('Nothing was moved'));
}
