/*
 * Damages a running mail program and checks that written words survive or that their loss is
 * announced. One test kills the process that draws the windows, one makes the database refuse
 * writes, and one removes or empties the mail file between two starts. Each makes sure of the
 * state it needs before doing the damage, then looks at the page, the exit code or the files left
 * behind.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, readlinkSync, rmSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

test('when the system ends what draws the windows, they come back with the draft, and once more is said', async () => {
  await using live = await LivePage.withMail();
  // Chromium's lock is a symbolic link whose target ends in the process number: "my-host-4321"
  // gives 4321. The last part is taken because a host name may contain dashes itself. It is read
  // anew on each call, since a restarted engine has another number.
  const killEngine = () => {
    const lock = readlinkSync(join(live.computer.data, 'engine/SingletonLock'));
    process.kill(Number(lock.split('-').at(-1)), 'SIGKILL');
  };
  const before = await live.program.run(({ frame }) => frame.mainWindow?.id);
  await live.run(({ openComposer, $ }) => {
    openComposer({ subject: 'being written' });
    $('c-subject').dispatchEvent(new Event('input', { bubbles: true }));
  });
  // The draft has to be counted as stored before the kill, or there would be nothing to bring
  // back.
  await live.until(async ({ call }) => (await call(vtr.draftCounts(1))).open === 1);
  killEngine();
  await until(() => live.program.run(({ frame }, old) => frame.mainWindow?.id !== old, before));
  await live.program.loaded();
  await live.until(({ items, recovered }) => items.length > 0 && recovered[0]?.subject === 'being written');

  // A second loss is not repaired again: the program says why it closes and exits with 0.
  killEngine();
  assert.equal(await live.program.exited, 0);
  assert.match(live.program.output, /^Mail has to close\nThe system ended Chromium, /m);
});

test('words that cannot be written hold back a quit once for each trouble, wherever they were typed', async () => {
  await using live = await LivePage.withMail();
  // With query_only on, SQLite still reads but refuses every write. The flag is the opposite of
  // the argument, so setWritable(false) turns it on.
  const setWritable = (writable: boolean) =>
    live.program.run(({ frame }, off) => void frame.store?.db.pragma(`query_only = ${off}`), !writable);
  const write = (words: string) =>
    live.run(({ $ }, subject) => {
      $('c-subject', HTMLInputElement).value = subject;
      $('c-subject').dispatchEvent(new Event('input', { bubbles: true }));
    }, words);
  await live.run(({ openComposer }) => openComposer({}));
  await setWritable(false);
  await write('in memory alone');
  await live.until(({ $ }) => $('composer-note').textContent?.startsWith('This message is not being saved.'));
  await write('in memory alone, and more');
  // Whoever closed the window to its icon must see it again, or nobody reads why.
  const quit = () => live.program.run(({ shell }) => void setImmediate(() => shell.app.quit()));
  const isBack = () => live.program.run(({ frame }) => frame.mainWindow?.isVisible());
  await live.run(({ openSettings }) => openSettings());
  await live.program.run(({ frame }) => frame.mainWindow?.hide());
  await quit();
  await until(async () => (await isBack()) === true, 'the window');
  // Asks which element lies uppermost one pixel inside the alert's text. With the settings open,
  // an alert beneath them would be in the page but fail here.
  const isOnTop = () =>
    live.until(({ $ }) => {
      const { x, y } = $('sync-alert-text').getBoundingClientRect();
      return $('sync-alert').contains(document.elementFromPoint(x + 1, y + 1));
    });
  await isOnTop();
  await live.click('#settings-close');

  await setWritable(true);
  // Both notices going away marks the end of the first trouble. The next quit must be held back
  // afresh, although one was held back before.
  await live.until(({ $ }) => $('composer-note').hidden && $('sync-alert').hidden);
  await live.click('#composer-close');
  await setWritable(false);
  // Another window's composer, which is closed already.
  await live.program.run(({ frame }) => {
    const { drafts } = frame;
    // The token from begin has to come along with the save. As writes are refused, the subject
    // "lost" lives in memory alone, and closing this composer leaves the alert to report it.
    const { token } = drafts?.begin({ accountId: 1, page: -1 }) ?? {};
    const { pending } = drafts?.composer ?? {};
    drafts?.save({ accountId: 1, token, snapshot: { ...pending, subject: 'lost', attachmentIds: [] } as never });
    drafts?.closeActive();
  });
  await quit();
  await isOnTop();
  assert.equal(
    await live.run(({ $ }) => $('sync-alert-text').textContent),
    'A message is not in Drafts yet. Quit again to leave without it.',
  );
  await quit();
  assert.equal(await live.program.exited, 0);
  await live.start();
  // The first message was written once saving worked again. The second was given up by quitting
  // twice and must not appear.
  assert.deepEqual(await live.run(async ({ call }) => (await call(vtr.drafts(1))).map(({ subject }) => subject)), [
    'in memory alone, and more',
  ]);
});

test('a mail file that is gone or empty is missed, and its log with the newest draft is kept', async () => {
  await using live = await LivePage.withMail();
  const note = () => live.run(({ $ }) => ($('store-note').hidden ? '' : $('store-note-text').textContent));
  const file = join(live.computer.data, 'mail.db');
  // truncateSync without a length cuts the file to zero bytes, so the second round has a mail file
  // that exists but is empty.
  for (const lose of [rmSync, truncateSync]) {
    await live.program.page(`(async () => {
      const { data } = await vtr.beginDraft(1, {});
      await vtr.saveDraft(1, { bodyText: 'the newest words' }, data.token);
    })()`);
    // Killed instead of quit, because SQLite normally folds its log into the database on a clean
    // close. The newest draft has to be in the log alone.
    await live.kill();
    lose(file);
    await live.start();
    await live.until(({ $ }) => !$('store-note').hidden);
    // The space and digit after "mail" pick out logs that were set aside. The log in use,
    // mail.db-wal, does not match.
    const logs = readdirSync(live.computer.data).filter((name) => /^mail \d.+\.db-wal$/.test(name));
    assert.equal(logs.length, 1);
    const [log = ''] = logs;
    assert.match(await note(), new RegExp(`^Your mail file was gone, so Mail began a new one\\..+“${log}”`));
    assert.ok(readFileSync(join(live.computer.data, log)).includes('the newest words'));
    // Removed so that the next round again finds exactly one. The new mail file also needs a
    // mailbox before a draft can be begun for account 1.
    rmSync(join(live.computer.data, log));
    await live.addMailbox('ann@example.org');
  }
  await live.click('#store-note-read');
  // Once read, the note must stay away after a reload too, so hiding it in the page alone would
  // not be enough.
  await live.reload();
  assert.equal(await note(), '');
});
