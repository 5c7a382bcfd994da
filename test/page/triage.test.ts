import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

/** The keyboard goes to the row with this subject. */
const focusRow = (live: LivePage, subject: string): Promise<void> =>
  live.run((_page, wanted) => {
    const rows = [...document.querySelectorAll<HTMLElement>('#list .msg')];
    rows.find((row) => row.querySelector('.msg-subj')?.textContent === wanted)?.focus();
  }, subject);

const says = (live: LivePage, words: string): Promise<void> =>
  live.until(({ $ }, wanted) => $('sync-line').textContent === wanted, words);

const onServer = (live: LivePage, folder: string): string[] =>
  (live.imap.folders.find(({ path }) => path === folder)?.messages ?? []).map(
    ({ raw }) => /^Subject: (.*)$/m.exec(raw.toString())?.[1]?.trim() ?? '',
  );

const HARBOUR = 'Harbour site visit on Thursday';
const BROCHURE = 'First sketches for the new brochure';
const QUOTE = 'Re: Quote for the workshop furniture';

test('keys file conversations away one after the other, and the reader and the keyboard go on', async () => {
  await using live = await LivePage.withMail();
  await focusRow(live, HARBOUR);
  await live.press('Enter');
  const place = () =>
    live.run(({ currentSubject }) => [
      currentSubject(),
      document.activeElement?.closest('.msg')?.querySelector('.msg-subj')?.textContent,
    ]);
  await live.until(({ currentSubject }, subject) => currentSubject() === subject, HARBOUR);

  await live.press('e');
  await live.until(({ currentSubject }, subject) => currentSubject() === subject, BROCHURE);
  assert.deepEqual(await place(), [BROCHURE, BROCHURE]);
  assert.equal(await live.run(({ $ }) => $('undo-text').textContent), `Done: ${HARBOUR}`);
  await live.click('#undo-btn');
  await live.until(({ items }, subject) => items[0]?.subject === subject, HARBOUR);
  assert.deepEqual(await place(), [BROCHURE, BROCHURE]);

  await live.press('Delete');
  await says(live, 'Press Delete again to move it to Trash.');
  await live.press('Delete');
  await live.until(({ currentSubject }, subject) => currentSubject() === subject, QUOTE);
  await says(live, 'Moved to Trash.');
  assert.ok(onServer(live, 'Trash').includes(BROCHURE));
  const found = () => live.run(({ call }, subject) => call(vtr.searchMail(1, subject)), BROCHURE);
  await until(
    async () => (await found()).hits.some(({ folder }) => folder === 'Trash'),
    'what was deleted is found again',
  );
});

test('what is read stays the target of keys when the list loses it, and the way goes on from its place', async () => {
  await using live = await LivePage.withMail();
  const reads = (subject: string) => live.until(({ currentSubject }, wanted) => currentSubject() === wanted, subject);
  const lineIsEmpty = () => live.until(({ $ }) => $('sync-line').textContent === '');
  await live.click('.chip[data-filter="unread"]');
  await focusRow(live, BROCHURE);
  await live.press('Enter');
  await live.until(({ items }, gone) => items.every(({ subject }) => subject !== gone), BROCHURE);
  await live.press('Down');
  assert.match(String(await live.run(() => document.activeElement?.ariaLabel)), new RegExp(QUOTE));
  // With the keyboard back in the reader, the keys are for what stands there.
  await live.run(({ $ }) => $('reader').focus());
  await live.press('e');
  await live.until(({ $ }, words) => $('undo-text').textContent === words, `Done: ${BROCHURE}`);
  await reads(QUOTE);

  // The last deed has no undo, and the one before is past.
  await live.run(({ $ }) => $('reader').focus());
  await live.press('Delete');
  await says(live, 'Press Delete again to move it to Trash.');
  assert.equal(await live.run(({ $ }) => $('undo').hidden), false);
  await live.press('Delete');
  await says(live, 'Moved to Trash.');
  assert.equal(await live.run(({ $ }) => $('undo').hidden), true);

  await live.click('.chip[data-filter="unread"]');
  await live.until(({ items }) => items.length > 3);
  await live.run(() => document.querySelector<HTMLElement>('#list .msg')?.focus());
  await live.press('Delete');
  await says(live, 'Press Delete again to move it to Trash.');
  await live.press('Down');
  await lineIsEmpty();
});

test('a double click on a row that leaves the list opens that conversation in a window, and no other', async () => {
  await using live = await LivePage.withMail();
  await live.click('.chip[data-filter="unread"]');
  await live.until(({ items }) => items.length === 3);
  await live.mouse('#list .msg-subj');
  // What is read is no longer unread.
  await live.until(({ items }) => items.length === 2);
  await live.mouse('#list .msg-subj', { clickCount: 2 });
  const titles = () =>
    live.program.run(({ frame, shell }) =>
      shell.BrowserWindow.getAllWindows()
        .filter((each) => each !== frame.mainWindow)
        .map((each) => each.getTitle()),
    );
  await until(async () => (await titles()).length > 0, 'the window');
  assert.deepEqual(await titles(), [HARBOUR]);
  assert.equal(await live.run(({ items }) => items.length), 2);

  for (const clickCount of [1, 2]) await live.mouse('[data-folder="Clients"]', { clickCount });
  await live.until(({ folder }) => folder === 'Clients');
});

test('with the reading pane put away, a press on a row marks nothing read', async () => {
  await using live = await LivePage.withMail();
  const isUnread = () => live.run(({ items }) => items[0]?.unread);
  await live.click('#reader-toggle');
  await live.run(({ openThread }) => openThread(0));
  await live.run(({ refreshList }) => refreshList());
  assert.equal(await isUnread(), true);
  await live.click('#reader-toggle');
  await live.until(({ items }) => items[0]?.unread === false);
});

test('what waits for a second press is done to that very thing or not at all', async () => {
  await using live = await LivePage.withMail();
  live.imap.deliver('Junk', 'From: a@b.example\r\nSubject: Win\r\nList-Unsubscribe: <https://b.example>\r\n\r\nWin.');
  await live.getAllMail();
  await live.run(({ refreshFolders }) => refreshFolders());
  const words = (id: string) => live.run(({ $ }, button) => $(button).textContent, id);

  await live.click('[data-folder="Trash"]');
  await live.click('#bin-empty');
  assert.equal(await words('bin-empty'), 'Delete everything in Trash for good — press again');
  await live.click('[data-folder="Junk"]');
  assert.equal(await words('bin-empty'), 'Empty Junk');
  await live.click('#bin-empty');
  assert.deepEqual([onServer(live, 'Trash'), onServer(live, 'Junk')], [['Last chance: lamps'], ['Win']]);
  await live.click('#bin-empty');
  await says(live, 'Junk emptied — 1 deleted for good.');
  assert.deepEqual([onServer(live, 'Trash'), onServer(live, 'Junk')], [['Last chance: lamps'], []]);

  await live.click('[data-folder="Junk"]');
  await live.until(({ items }) => items.length > 3 && document.querySelector('.msg:nth-of-type(2) .msg-pick'));
  const bulkDelete = () => live.run(() => document.querySelector('[data-bulk="delete"]')?.textContent);
  await live.click('.msg .msg-pick');
  await live.click('[data-bulk="delete"]');
  assert.equal(await bulkDelete(), 'Delete 1 — press again');
  await live.click('.msg + .msg .msg-pick');
  assert.equal(await bulkDelete(), 'Delete');
  await live.click('[data-bulk="delete"]');
  assert.equal(await bulkDelete(), 'Delete 2 — press again');
  assert.deepEqual(onServer(live, 'Trash'), ['Last chance: lamps']);
});

test('in All mailboxes every row acts in its own mailbox', async () => {
  await using live = await LivePage.withMail();
  const second = await live.addMailbox('ann@second.example');
  await live.reload();
  await live.click('#all-mailboxes');
  await live.until(({ items }) => items.some((row) => row.accountId === 2));
  const doneIn = () =>
    live.program.run(({ frame }) =>
      frame.store?.sql('SELECT DISTINCT account_id AS mailbox, subject FROM messages WHERE done_at IS NOT NULL').all(),
    );
  await live.run(({ items }, mailbox) => {
    const index = items.findIndex((row) => row.accountId === mailbox && row.subject.startsWith('Harbour'));
    document
      .querySelectorAll<HTMLElement>('#list .msg')
      [index]?.querySelector<HTMLElement>('[data-act="done"]')
      ?.click();
  }, second);
  await live.until(({ $ }) => !$('undo').hidden);
  assert.deepEqual(await doneIn(), [{ mailbox: second, subject: HARBOUR }]);
});

test('mail dragged to a folder goes there on the server and is still here', async () => {
  await using live = await LivePage.withMail();
  const drag = () =>
    live.run((_page, subject) => {
      const dataTransfer = new DataTransfer();
      const drag = (target: Element | null | undefined, type: string) =>
        target?.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
      const rows = [...document.querySelectorAll('#list .msg')];
      const row = rows.find(({ textContent }) => textContent.includes(subject));
      const folder = document.querySelector('[data-folder="Clients"]');
      drag(row, 'dragstart');
      drag(folder, 'dragover');
      drag(folder, 'drop');
      drag(row, 'dragend');
    }, HARBOUR);
  await drag();
  await says(live, '1 moved to Clients.');
  assert.ok(onServer(live, 'Clients').includes(HARBOUR));
  await live.until(({ items }, subject) => items.some((row) => row.subject === subject), HARBOUR);
  await drag();
  await says(live, 'Nothing was moved.');
});

test('mail that was deleted on the phone leaves the list, is found as gone, and only goes from here for good', async () => {
  await using live = await LivePage.withMail();
  const { messages } = live.imap.folder('INBOX');
  messages.splice(
    messages.findIndex(({ raw }) => raw.includes(HARBOUR)),
    1,
  );
  await live.getAllMail();
  await live.run(({ refreshList }) => refreshList());
  assert.ok(await live.run(({ items }, gone) => items.every(({ subject }) => subject !== gone), HARBOUR));

  await live.run(({ $, refreshList }) => {
    $('q', HTMLInputElement).value = 'is:gone';
    return refreshList();
  });
  assert.deepEqual(await live.run(({ items }) => items.map(({ subject }) => subject)), [HARBOUR]);
  await focusRow(live, HARBOUR);
  await live.press('Enter');
  await live.until(() => document.querySelector('.read-msg .gone-note'));
  await live.click('#reader [data-action="more"]');
  await live.click('#reader [data-action="junk"]');
  await live.until(({ $ }) => /only on this computer/.test($('sync-alert').textContent ?? ''));
  await live.click('#sync-alert-hide');
  await focusRow(live, HARBOUR);
  await live.press('Delete');
  await says(live, 'Press Delete again to delete it for good.');
  await live.press('Delete');
  await says(live, 'Deleted for good.');
  await live.until(({ items }) => items.length === 0);
});

test('what is done to many counts down, leaves other lists alone, and ends where the person stops it', async () => {
  await using live = await LivePage.withMail();
  const bar = () => live.run(({ $ }) => [$('bulk').hidden, $('bulk-n').textContent]);
  const says = (words: string) => live.until(({ $ }, wanted) => $('bulk-n').textContent === wanted, words);
  const starred = () => live.imap.folder('INBOX').messages.filter(({ flags }) => flags.has('\\Flagged')).length;
  const before = starred();
  live.imap.when(/^UID STORE/, { delayMs: 1500 });
  await live.click('.msg .msg-pick');
  await live.click('[data-bulk="all"]');
  const count = await live.run(({ items }) => items.length);
  await live.click('[data-bulk="star"]');
  await says(`${count - 1} conversations left`);

  await live.click('[data-state="none"]');
  await live.until(({ items }) => items.length > 0 && document.querySelector('.msg .msg-pick'));
  await live.click('.msg .msg-pick');
  assert.match(String((await bar())[1]), /^1 conversation · \d others still to come$/);
  await live.click('[data-bulk="done"]');
  await live.until(({ $ }) => $('sync-line').textContent === '1 conversation updated.');
  await live.click('[data-bulk="clear"]');
  assert.equal((await bar())[0], true);
  await live.until(({ $ }) => /^\d conversations updated\.$/.test($('sync-line').textContent ?? ''));
  assert.ok(starred() - before < count, `${starred() - before} of ${count}`);
});
