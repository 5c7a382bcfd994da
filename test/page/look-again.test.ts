import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

const inHand = (live: LivePage) =>
  live.run(({ $, picked }) => ({
    open: document.querySelector('.msg.open .msg-subj')?.textContent,
    selected: String(getSelection()),
    picked: [...picked],
    menu: document.activeElement?.matches('#reader .more-item'),
    waitsForSecondPress: document.querySelector('[data-bulk="delete"].armed') !== null,
    typed: $('mailbox-alert-pass', HTMLInputElement).value,
  }));

test('what is done in another window shows at once, and disturbs nobody', async () => {
  await using live = await LivePage.withMail();
  await live.read('First sketches for the new brochure');
  const elsewhere = await live.run(async ({ items, call }) => {
    const [, , , row] = items;
    await call(vtr.openMessageWindow(1, row?.threadId ?? '', ''));
    return row?.subject ?? '';
  });
  const there = (code: string) =>
    live.program.run(({ frame }, text) => [...frame.messageWindows][0]?.webContents.executeJavaScript(text), code);
  await until(() => there("document.querySelector('#reader [data-action=done]') !== null"), 'the other window');
  await live.run(({ $ }) => {
    document.querySelector<HTMLElement>('.msg .msg-pick')?.click();
    document.querySelector<HTMLElement>('[data-bulk="delete"]')?.click();
    $('mailbox-alert-pass', HTMLInputElement).value = 'half a pass';
    getSelection()?.selectAllChildren(document.querySelector('#reader .read-body') ?? document.body);
    document.querySelector<HTMLElement>('#reader [data-action="more"]')?.click();
  });
  await live.until(() => document.activeElement?.matches('#reader .more-item'));
  const before = await inHand(live);
  assert.ok(before.selected.includes('three directions') && before.waitsForSecondPress && before.picked.length === 1);

  await there("document.querySelector('#reader [data-action=done]').click()");
  await live.until(({ items }, gone) => items.every(({ subject }) => subject !== gone), elsewhere);
  assert.deepEqual(await inHand(live), before);

  live.imap.when(/^UID STORE/, { delayMs: 5000 });
  const starred = () => live.imap.folder('INBOX').messages.filter(({ flags }) => flags.has('\\Flagged')).length;
  const onServer = starred();
  await live.run(({ items }) => void vtr.setStarred(1, items[0]?.threadId ?? '', true));
  await live.until(({ items }) => items[0]?.starred);
  assert.equal(starred(), onServer, 'the mail server has not answered yet');
});

test('what was put away comes back at its time, and a renamed folder stays in hand, while nobody presses anything', async () => {
  await using live = await LivePage.withMail();
  const [subject, count] = await live.run(async ({ items, call, refreshList }) => {
    const before = [items[0]?.subject ?? '', items.length] as const;
    await call(vtr.snooze(1, items[0]?.threadId ?? '', Date.now() + 1500));
    await refreshList();
    return before;
  });
  await live.until(({ items }, less) => items.length === less, count - 1);
  await live.until(({ items }, back) => items[0]?.subject === back, subject);

  await live.click('[data-folder="Clients"]');
  await live.until(({ items, folder }) => folder === 'Clients' && items.length > 0);
  const rows = await live.run(({ items }) => items.map((row) => row.subject));
  live.imap.folder('Clients').path = 'Customers';
  await live.program.run(({ frame }) => frame.mailbox?.sync(1, { deep: true }).then(() => {}));
  await live.run(({ call }) => call(vtr.markFolderRead(1, 'Trash')).then(() => {}));
  await live.until(({ folder }) => folder === 'Customers');
  await live.until(({ items }, same) => JSON.stringify(items.map((row) => row.subject)) === same, JSON.stringify(rows));
  assert.match(await live.run(({ $ }) => $('view-title').textContent), /Customers$/);
});

test('what was said of a fetch that failed goes with the next one that works, whoever asked for it', async () => {
  await using live = await LivePage.withMail();
  live.imap.when(/^(?:LOGIN|AUTHENTICATE)/, { refuse: '[AUTHENTICATIONFAILED] Invalid credentials' });
  await live.getMail();
  const alerts = () =>
    live.run(({ $ }) => [$('sync-alert').hidden, $('mailbox-alert').hidden, $('sync-line').textContent]);
  assert.deepEqual(await alerts(), [false, false, 'Could not fetch mail.']);
  live.imap.recover();
  await live.program.run(({ frame }) => frame.mailbox?.sync(1, {}).then(() => {}));
  await live.until(({ $ }) => $('sync-alert').hidden && $('mailbox-alert').hidden);
  assert.match(String((await alerts())[2]), /^Up to date/);

  const isSaid = (words: string) => live.until(({ $ }, wanted) => $('sync-line').textContent.startsWith(wanted), words);
  live.imap.when(/^(?:SELECT|EXAMINE)/, { delayMs: 700 });
  await live.program.run(({ frame }) => void frame.mailbox?.searchServer(1, 'boat'));
  await live.click('#btn-sync');
  await isSaid('This mailbox is already fetching.');
  await isSaid('Up to date');
  live.imap.recover();
  await live.program.run(({ frame }) =>
    frame.mainWindow?.webContents.send('vtr:mail-arrived', { accountId: 1, fetched: 1 }),
  );
  await isSaid('New mail arrived.');
  await live.program.run(({ frame }) => frame.mailbox?.sync(1, {}).then(() => {}));
  await isSaid('Up to date');
});

test('Get mail counts what came while another fetch was running, before it passed by the inbox and after', async () => {
  await using live = await LivePage.withMail();
  await live.addMailbox('office@larsen.example');
  await live.reload();
  const letter = (id: string) =>
    live.imap.deliver('INBOX', `From: bob@x.test\r\nSubject: ${id}\r\nMessage-ID: <${id}@x.test>\r\n\r\nwords`);
  for (const { inAll, words } of [
    { inAll: false, words: 'Up to date · 2 new' },
    // The other mailbox shows the same server.
    { inAll: true, words: 'Up to date · 6 new' },
  ]) {
    if (inAll) await live.run(({ showAllMailboxes }) => showAllMailboxes());
    letter(`before-${inAll}`);
    live.imap.commands.length = 0;
    live.imap.when(/^(?:SELECT|EXAMINE) "?Clients/, { delayMs: 700 }, 1);
    await live.program.run(({ frame }) => void frame.mailbox?.sync(1, { deep: true }));
    await live.imap.asked(/^(?:SELECT|EXAMINE) "?Clients/);
    await live.click('#btn-sync');
    letter(`after-${inAll}`);
    await live.until(({ $ }) => !$('btn-sync', HTMLButtonElement).disabled);
    assert.equal(await live.run(({ $ }) => $('sync-line').textContent), words);
    await live.getAllMail();
  }
});

test('the status line and the open message follow what is true of them, whoever changed it', async () => {
  await using live = await LivePage.withMail();
  await live.addMailbox('office@larsen.example');
  await live.reload();
  await live.read('First sketches for the new brochure');
  // As another window does it.
  await live.run(({ call, items, openIndex }) =>
    call(vtr.setStarred(1, items[openIndex]?.threadId ?? '', true)).then(() => {}),
  );
  await live.until(() => document.querySelector('#reader [data-action="star"]')?.textContent === 'Starred');

  const hourShown = () => live.run(() => document.querySelector('.msg-when')?.textContent);
  const hour = await hourShown();
  await live.program.run(({ frame }) =>
    frame.mainWindow?.webContents.debugger
      .sendCommand('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Kolkata' })
      .then(() => {}),
  );
  await live.run(({ refreshList }) => refreshList());
  assert.notEqual(await hourShown(), hour, 'the person has travelled');

  live.imap.when(/^SELECT|^EXAMINE/, { delayMs: 700 });
  await live.click('#btn-sync');
  await live.run(({ switchAccount }) => switchAccount(2));
  await until(() => live.program.run(({ frame }) => frame.mailbox?.syncing.size === 0), 'the fetch that was left');
  assert.match(await live.run(({ $ }) => $('sync-line').textContent), /^Up to date/);
});
