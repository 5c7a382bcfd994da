import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { LivePage } from '../support/page.ts';

const letters = async (live: LivePage, word: string) => {
  for (const letter of word) await live.press(letter);
};

const subjects = (live: LivePage) => live.run(({ items }) => items.map(({ subject }) => subject));

test('the second click of a double click never meets the next row or line', async () => {
  await using live = await LivePage.withMail();
  await live.run(({ call, items }) =>
    Promise.all(items.slice(0, 4).map(({ threadId }) => call(vtr.setDone(1, threadId, true)))).then(() => {}),
  );
  await live.click('[data-local="done"]');
  const left = (count: number) =>
    live.until((_page, wanted) => document.querySelectorAll('[data-action="undo-done"]').length === wanted, count);
  await left(4);
  await live.mouse('[data-action="undo-done"]');
  await left(3);
  await live.mouse('[data-action="undo-done"]', { clickCount: 2 });
  await pause(300);
  await left(3);
  // Two people's worth of work in a moment, each press on a row of its own.
  await live.mouse('.msg:nth-last-child(1) [data-action="undo-done"]');
  await live.mouse('[data-action="undo-done"]');
  await left(1);

  await live.program.run(async ({ frame }) => {
    for (const subject of ['Plan', 'Budget']) {
      await frame.mailbox?.send(1, { to: 'bob@b.example', subject, text: 'x', undoMs: 60_000 });
    }
    frame.store?.sql("UPDATE outbox SET state = 'failed', last_error = 'No such user.'").run();
  });
  await live.click('[data-state="yours"]');
  await live.run(({ refreshOutbox }) => refreshOutbox());
  for (const clickCount of [1, 2]) {
    await live.mouse('#outbox-line button:last-of-type', { clickCount });
    await live.until(({ $ }) => $('outbox-line').textContent?.startsWith('1 could'));
    await pause(200);
  }
  assert.equal(await live.run(({ $ }) => $('outbox-line').textContent?.slice(0, 7)), '1 could');
});

test('letters meant as words file no mail away, and the same keys by themselves act at once', async () => {
  await using live = await LivePage.withMail();
  const all = await subjects(live);
  await live.run(({ $ }) => $('q').focus());
  await letters(live, 'b');
  await live.press('Enter');
  await live.until(() => !document.activeElement?.matches('#q'));
  await letters(live, 'eh');
  await live.run(({ $ }) => {
    $('q', HTMLInputElement).value = '';
    $('list').focus();
  });
  await live.run(({ refreshList }) => refreshList());
  await pause(1100);
  await live.program.run(({ frame }) => frame.mainWindow?.webContents.send('vtr:menu-command', 'key:reply'));
  await live.until(({ $ }) => $('sync-line').textContent === 'Open a conversation first.');
  await letters(live, 'he');
  await pause(1100);
  await live.press('Down');
  await letters(live, 'the');
  await live.run(({ refreshList }) => refreshList());
  assert.deepEqual(await subjects(live), all);

  await pause(1100);
  for (let left = all.length - 1; left > all.length - 4; left -= 1) {
    await live.press('e');
    await live.until(({ items }, wanted) => items.length === wanted, left);
  }
});
