import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { Program, until } from '../support/program.ts';

const LETTER =
  'From: Nora Vale <nora@example.net>\r\nTo: ann.larsen@example.org\r\nSubject: Are you coming?\r\n\r\nSay yes.';

test('closed to its icon, the program tells of new mail once, comes back when that is pressed, and quits from there', async () => {
  await using live = await LivePage.withMail();
  const { program } = live;
  const isShown = () => program.run(({ frame }) => frame.mainWindow?.isVisible());
  const told = () =>
    program.run(({ shell }) =>
      (shell.testing?.log ?? []).filter(({ kind }) => kind === 'notification').map(({ title, body }) => [title, body]),
    );
  /** The machine has slept: mail is fetched as it wakes. */
  const wake = () => program.run(({ shell }) => void shell.powerMonitor.emit('resume'));

  await live.click('.rail-item[data-state="theirs"]');
  await live.click('[data-view="calendar"]');
  await program.run(({ frame }) => frame.mainWindow?.close());
  assert.equal(await isShown(), false);
  live.imap.deliver('INBOX', LETTER);
  await wake();
  await until(async () => (await told()).length > 0, 'the notification');
  assert.deepEqual(await told(), [['Nora Vale <nora@example.net>', 'Are you coming?']]);

  await program.run(({ frame }) => frame.notifier?.current?.emit('click'));
  assert.equal(await isShown(), true);
  await live.until(({ $, items }) => $('mail').offsetHeight > 0 && items[0]?.subject === 'Are you coming?');

  await program.run(({ frame }) => void setImmediate(() => frame.tray?.press('Quit')));
  assert.equal(await program.exited, 0);
});

test('an email link that starts the program opens its composer', async () => {
  await using live = await LivePage.withMail();
  await live.program.quit();
  live.program = new Program(live.computer, 'mailto:joe+news@example.net?subject=Hi+there');
  await live.program.loaded();
  await live.until(({ $ }) => !$('composer').hidden);
  const written = await live.run(({ $ }) => [
    $('c-to', HTMLTextAreaElement).value,
    $('c-subject', HTMLInputElement).value,
  ]);
  assert.deepEqual(written, ['joe+news@example.net', 'Hi there']);
});

test('whoever does not want to be asked about email links is not asked again', async () => {
  await using live = await LivePage.withMail();
  const isAsked = () => live.run(({ $ }) => !$('email-app-ask').hidden);
  assert.equal(await isAsked(), false, 'here is nothing to choose');
  // As on Windows, where another program opens them.
  await live.program.run(({ frame, shell }) => {
    const ask = () => frame.mailbox?.pref('email_app_answer') !== 'no';
    shell.ipcMain.removeHandler('vtr:email-app');
    shell.ipcMain.handle('vtr:email-app', () => ({ ok: true, data: { isDefault: false, ask: ask() } }));
  });
  await live.reload();
  await live.until(({ $ }) => !$('email-app-ask').hidden);
  await live.click('#email-app-never');
  assert.equal(await isAsked(), false);
  await until(() => live.program.run(({ frame }) => frame.mailbox?.pref('email_app_answer') === 'no'));
  await live.reload();
  await live.until(({ items }) => items.length > 0);
  assert.equal(await isAsked(), false);
});
