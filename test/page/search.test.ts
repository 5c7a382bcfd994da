import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';

const letter = (id: string, subject: string): string =>
  `From: Tom Okafor <tom@okafor.example>\r\nTo: ann.larsen@example.org\r\nSubject: ${subject}\r\nMessage-ID: <${id}@okafor.example>\r\nDate: ${new Date().toUTCString()}\r\n\r\nBoat.`;

test('the search buttons write what a person could type', async () => {
  await using live = await LivePage.withMail();
  // The second case shows that a quoted value goes as a whole, that FROM counts as from, and that
  // the double space closes up. In the third an empty token only removes. In the last, thisfrom:
  // is a different word and stays, while the bare from: goes.
  const cases: [query: string, keys: string[], token: string, written: string][] = [
    ['invoice from:ann', ['from'], 'from:', 'invoice from:'],
    ['from:"Ann Larsen"  boat FROM:x', ['from'], 'from:tom', 'boat from:tom'],
    ['has:attachment after:7d', ['after', 'since'], '', 'has:attachment'],
    ['thisfrom:ann from:', ['from'], '', 'thisfrom:ann'],
  ];
  for (const [query, keys, token, written] of cases) {
    assert.equal(await live.run(({ withOperator }, ...given) => withOperator(...given), query, keys, token), written);
  }

  const state = () =>
    live.run(({ $ }) => [
      ($('q') as HTMLInputElement).value,
      document.querySelector('[data-action="q-attach"]')?.ariaPressed,
      document.querySelectorAll('#list .msg').length,
    ]);
  await live.run(({ $ }) => $('q').focus());
  await live.click('[data-action="q-attach"]');
  await live.until(({ $ }) => $('list').querySelector('.server-search'));
  assert.deepEqual(await state(), ['has:attachment', 'true', 1]);
  await live.run(({ $ }) => {
    $('q').focus();
    document.execCommand('insertText', false, ' to');
  });
  // Choosing a state starts afresh: the search, the half-typed word after it and the pressed
  // button must go together.
  await live.click('[data-state="starred"]');
  await live.until(({ $ }) => $('view-title').textContent === 'Starred');
  assert.deepEqual(await state(), ['', 'false', 1]);
});

test('people are found by the beginning of their name, from wherever the search began', async () => {
  await using live = await LivePage.withMail();
  await live.click('[data-local="drafts"]');
  await live.until(({ $ }) => $('view-title').textContent === 'Drafts');
  await live.run(({ $ }) => {
    $('q').focus();
    document.execCommand('insertText', false, 'site from:em');
  });
  await live.until(() => document.querySelector('.search .ac-item')?.textContent?.startsWith('From Emma'));
  await live.press('Down');
  await live.press('Enter');
  // Only the unfinished from:em is replaced by the chosen address; the word before it stays.
  await live.until(({ items }) => items.length === 1);
  const [query, title] = await live.run(({ $ }) => [$('q', HTMLInputElement).value, $('view-title').textContent]);
  assert.deepEqual([query, title], ['site from:emma.torres@northwind.example', 'Needs your reply']);
});

test('a search finds on the server what this computer lacks, and says what came of it', async () => {
  await using live = await LivePage.withMail();
  live.imap.deliver('INBOX', letter('b1', 'Old boat'));
  const line = () =>
    live.run(() => {
      const [words, button] = document.querySelector('.server-search')?.children ?? [];
      return [words?.textContent, button instanceof HTMLButtonElement && !button.hidden && !button.disabled];
    });
  const searchServer = async () => {
    await live.click('.server-search .btn');
    // A line that has vanished ends the wait as well, since undefined does not start with
    // anything.
    await live.until(() => !document.querySelector('.server-search')?.textContent?.startsWith('Searching'));
  };
  await live.run(async ({ $, refreshList }) => {
    ($('q') as HTMLInputElement).value = 'subject:"old boat"';
    await refreshList();
  });
  assert.deepEqual(await line(), ['Older mail stays on your server.', true]);

  const heldFolders = 4;
  // Four SEARCH commands are refused. The first press is expected to use them up, so that the
  // second gets a real answer.
  live.imap.when(/SEARCH/, { refuse: 'Not now' }, heldFolders);
  await searchServer();
  assert.deepEqual(await line(), ['Your mail server would not search just now.', true]);
  await searchServer();
  assert.deepEqual(await line(), ['Brought 1 older email here from your server.', false]);
  await live.until(({ items }) => items[0]?.subject === 'Old boat');
});
