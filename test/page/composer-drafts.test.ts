import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { LivePage } from '../support/page.ts';
import { fill, storedDrafts, type, untilDrafts, write } from '../support/writing.ts';

/** Saves are answered after 200 ms. Answers what each of them brought. */
async function slowSaves(live: LivePage): Promise<() => Promise<string[]>> {
  await live.program.run(({ frame }) => {
    const drafts = frame.drafts as unknown as { save(given: { snapshot: { bodyText: string } }): unknown };
    const save = drafts.save.bind(drafts);
    const saves: string[] = [];
    Object.assign(globalThis, { saves });
    drafts.save = async (given) => {
      saves.push(given.snapshot.bodyText);
      const answer = save(given);
      await new Promise((resolve) => setTimeout(resolve, 200));
      return answer;
    };
  });
  return () => live.program.run(() => (globalThis as unknown as { saves: string[] }).saves);
}

test('twenty letters typed during a slow save go with one more, and the last ones with whatever ends the composer', async () => {
  await using live = await LivePage.withMail();
  const saves = await slowSaves(live);
  await write(live);
  const begun = () => live.until(({ writing }) => writing?.autosave.isBegun);
  await begun();
  await type(live, 't');
  await type(live, 'wenty letters typed');
  await pause(700);
  assert.deepEqual(await saves(), ['t', 'twenty letters typed']);

  const endings: [name: string, end: () => Promise<unknown>][] = [
    ['Escape', () => live.press('Escape')],
    ['Close', () => live.click('#composer-close')],
    ['another message', () => write(live)],
    ['an email link', () => live.program.run(({ frame }) => frame.mainWindow?.webContents.send('vtr:menu-compose'))],
    ['loading the page again', () => begun().then(() => live.reload())],
  ];
  const texts = ['twenty letters typed'];
  for (const [name, end] of endings) {
    await write(live);
    await type(live, `ended by ${name}`);
    await end();
    texts.push(`ended by ${name}`);
    await untilDrafts(live, texts);
  }
  const last = 'then the program was closed';
  await write(live);
  await type(live, last);
  await live.restart();
  await untilDrafts(live, [...texts, last]);
});

const body = (live: LivePage) => live.run(({ $, writtenText }) => writtenText($('c-body')));

test('a message nobody wrote in leaves no draft, and one that is thrown away can be put back whole', async () => {
  await using live = await LivePage.withMail();
  await live.run(({ setSignature }) => setSignature('Ann Larsen\n'));
  await write(live);
  assert.equal(await body(live), '\n\n-- \nAnn Larsen\n');
  await live.run(({ composerEditor }) => composerEditor.run('bold'));
  await live.click('#composer-close');
  await live.run(async ({ call, replyTo }) => {
    const { threads } = await call(vtr.inbox(1, 'yours'));
    const [first] = threads;
    if (first) await replyTo(first, first.threadId);
  });
  assert.match(await body(live), /^\n\nOn .+ wrote:\n> Hi Ann,\n>\n> The surveyor/);
  await live.run(({ $ }) => $('c-to').focus());
  await live.click('#composer-close');
  await pause(100);
  assert.deepEqual(await storedDrafts(live), []);
  await write(live);
  await fill(live, { 'c-subject': 'Hm' });
  await live.until(({ writing }) => writing?.autosave.row);
  await fill(live, { 'c-subject': '' });
  await live.click('#composer-close');
  await untilDrafts(live, []);

  // Thrown away before the page was told its row, and with words that were not saved yet.
  await slowSaves(live);
  await write(live);
  await fill(live, { 'c-subject': 'Party' });
  await type(live, 'the cake');
  await live.click('#composer-discard');
  assert.deepEqual(await live.run(({ $ }) => [$('composer-discard').textContent, $('composer').hidden]), [
    'Throw it away',
    false,
  ]);
  await live.click('#composer-discard');
  await live.until(({ $ }) => !$('draft-note').hidden);
  assert.equal(await live.run(({ $ }) => $('draft-note-text').textContent), 'Thrown away: Party');
  assert.deepEqual(await storedDrafts(live), []);
  await live.click('#draft-undo');
  await untilDrafts(live, ['the cake\n\n-- \nAnn Larsen']);
  await live.until(({ $ }) => $('n-drafts').textContent === '1');
});

test('words that could not be written on closing are told, and kept until they can be', async () => {
  await using live = await LivePage.withMail();
  const fillDisk = (isFull: boolean) =>
    live.program.run(({ frame }, full) => void frame.store?.db.pragma(`query_only = ${full}`), isFull);
  await write(live);
  await type(live, 'Dear');
  await untilDrafts(live, ['Dear']);
  await fillDisk(true);
  await type(live, ' Bo');
  await live.until(({ $ }) => !$('composer-note').hidden);
  assert.match(
    String(await live.run(({ $ }) => $('composer-note').textContent)),
    /not being saved: Mail is not allowed to write there/,
  );
  await live.press('Escape');
  const isTold = () => live.until(({ $ }) => !$('sync-alert').hidden);
  await isTold();
  // Get mail takes every alert away.
  await live.getMail();
  await isTold();
  await write(live);
  await type(live, 'Never written');
  await live.press('Escape');
  await isTold();
  await write(live);
  await type(live, 'Thrown away');
  await live.click('#composer-discard');
  await live.click('#composer-discard');
  await fillDisk(false);
  await write(live);
  await type(live, 'Another');
  await untilDrafts(live, ['Dear Bo', 'Another', 'Never written']);
  assert.ok(await live.program.run(({ frame }) => frame.drafts?.allWritten()), 'they are not written once more');

  // A composer in another window takes over. The one that is written in goes on in its own draft.
  await live.program.run(({ frame }) => void frame.drafts?.begin({ accountId: 1, page: -1 }));
  await type(live, ' one');
  await untilDrafts(live, ['Dear Bo', 'Another one', 'Never written']);
  await live.program.run(({ frame }) => {
    frame.drafts?.begin({ accountId: 1, page: -1 });
    frame.store?.db.exec("DELETE FROM drafts WHERE body_text LIKE 'Another%'");
  });
  await type(live, '!');
  await live.click('#composer-close');
  await untilDrafts(live, ['Dear Bo', 'Never written', 'Another one!']);
});

test('a message whose mailbox is removed in another window goes to the Drafts of one that is left', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('ann@home.example');
  await live.reload();
  await write(live);
  await type(live, 'Dear');
  await untilDrafts(live, ['Dear']);
  await live.run(({ call }) => call(vtr.forgetMailbox(1)).then(() => {}));
  await type(live, ' Bo');
  await untilDrafts(live, ['Dear Bo']);
  assert.equal((await storedDrafts(live))[0]?.mailbox, other);
  await live.run(({ $, writing }, key) => {
    $('c-from', HTMLSelectElement).value = key;
    $('c-from').dispatchEvent(new Event('change'));
    return writing?.underway.then(() => {});
  }, String(other));
  await type(live, '!');
  await live.click('#composer-close');
  await untilDrafts(live, ['Dear Bo!']);
});

test('a draft names the files that are too large to be kept with it, until the person goes without', async () => {
  await using live = await LivePage.withMail();
  const attach = async (sizes: Record<string, number>) => {
    const filePaths = Object.keys(sizes).map((name) => join(live.computer.data, name));
    for (const [index, size] of Object.values(sizes).entries())
      writeFileSync(filePaths[index] ?? '', Buffer.alloc(size));
    await live.program.run(({ shell }, given) => shell.testing?.answerDialog(given), { filePaths });
    await live.click('#c-attach');
    await live.until(
      ({ writing }, name) => writing?.attached.some((file) => file.name === name),
      Object.keys(sizes)[0],
    );
  };
  const note = () => live.run(({ $ }) => $('composer-note').firstChild?.textContent?.trim());
  await write(live);
  await fill(live, { 'c-to': 'bo@x.org', 'c-subject': 'Films' });
  await attach({ 'small.pdf': 20, 'a.mov': 12e6, 'b.mov': 9e6, 'c.mov': 8e6 });
  await live.click('#composer-close');
  await live.until(({ $ }) => $('sync-line').textContent === 'Kept in Drafts without “b.mov”, “c.mov”.');
  // Answers what the status line says at that moment: the next redraw puts how the last fetch went into an empty one.
  const reopen = () =>
    live.run(async ({ $, call, openDraft }) => {
      await openDraft((await call(vtr.drafts(1)))[0]?.id ?? 0, 1);
      return $('sync-line').textContent;
    });
  assert.equal(await reopen(), '');

  await live.restart();
  await reopen();
  assert.equal(await note(), 'Not kept with this draft: “b.mov”, “c.mov”. Please attach again.');
  await attach({ 'b.mov': 5 });
  assert.equal(await note(), 'Not kept with this draft: “c.mov”. Please attach again.');
  await live.click('#c-send');
  assert.equal(await note(), 'Not attached any more: “c.mov”. Press Send again to go without.');
  await live.click('#c-send');
  await live.until(({ $ }) => $('composer').hidden);
  const sent = await live.program.run(({ frame }) =>
    String(frame.store?.sql('SELECT raw FROM outbox').pluck().get()).match(/filename=[\w.]+/g),
  );
  assert.deepEqual(sent, ['filename=small.pdf', 'filename=a.mov', 'filename=b.mov']);

  // Its address was mistyped. Whoever throws the message away may want to mend it.
  await live.program.run(({ frame }) => void frame.store?.db.exec("UPDATE outbox SET state = 'failed'"));
  await live.run(({ VtrMail }) => VtrMail.refreshOutbox());
  await live.click('#outbox-line > button:last-of-type');
  await live.until(({ $ }) => $('sync-line').textContent === 'It will not be sent. It is in Drafts.');
  await live.until(({ $ }) => $('n-drafts').textContent === '1');
});

test('on leaving a mailbox it is said what became of the message there', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('ann@home.example');
  await live.reload();
  const leave = async () => {
    await live.run(({ switchAccount }, id) => switchAccount(id), other);
    const said = await live.run(({ $ }) => $('sync-line').firstChild?.textContent?.trim());
    await live.run(({ switchAccount }) => switchAccount(1));
    return said;
  };
  const kept = 'Your unfinished message was kept in ann.larsen@example.org’s Drafts.';
  await write(live);
  assert.equal(await leave(), 'The composer was closed — it belonged to the other mailbox.');
  await write(live);
  await type(live, 'Dear');
  assert.equal(await leave(), kept);
  await write(live);
  await type(live, 'Hello');
  await untilDrafts(live, ['Dear', 'Hello']);
  await live.program.run(({ frame }) => {
    if (frame.store) {
      frame.store.saveDraftDurable = () => {
        throw new Error('disk full');
      };
    }
  });
  await type(live, ' Bo');
  await live.until(({ writing }) => writing?.autosave.isStuck);
  assert.equal(await leave(), 'Kept in ann.larsen@example.org’s Drafts, without your latest changes.');
});

test('From decides the mailbox, the draft and an untouched sign-off', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('ann@home.example');
  await live.run(async ({ call }, home) => {
    const alias = await call(vtr.addAlias(1, 'team@example.org', 'The Team'));
    if (alias.ok) await call(vtr.setAliasSignature(1, alias.id, 'The Team'));
    await call(vtr.setSignature(1, 'Ann Larsen'));
    await call(vtr.setSignature(home, 'Ann at home'));
  }, other);
  await live.reload();
  const choose = (address: string) =>
    live.run(async ({ $, writing }, wanted) => {
      const picker = $('c-from', HTMLSelectElement);
      picker.value = [...picker.options].find(({ text }) => text.includes(wanted))?.value ?? '';
      picker.dispatchEvent(new Event('change'));
      await writing?.underway;
      return [picker.selectedOptions[0]?.text, $('composer-note').firstChild?.textContent?.trim()];
    }, address);
  const found = async () => (await storedDrafts(live)).map(({ mailbox, text }) => [mailbox, text.trim()]);

  // Pressed at once, Write signs off as the mailbox that was just taken in hand.
  await live.run(({ $, switchAccount }, home) => {
    void switchAccount(home);
    $('btn-write').click();
  }, other);
  assert.equal(await body(live), '\n\n-- \nAnn at home\n');
  await live.run(({ switchAccount }) => switchAccount(1));

  // Emptied again, it holds nothing but the sign-off of its new address.
  await write(live);
  await choose('team');
  await fill(live, { 'c-subject': 'Hm' });
  await live.until(({ writing }) => writing?.autosave.row);
  await fill(live, { 'c-subject': '' });
  await live.click('#composer-close');
  await untilDrafts(live, []);

  await write(live);
  await choose('team');
  assert.equal(await body(live), '\n\n-- \nThe Team\n');
  await choose('home');
  assert.equal(await body(live), '\n\n-- \nAnn at home\n');
  assert.deepEqual(await storedDrafts(live), []);
  await type(live, 'Hi');
  assert.deepEqual(await choose('team'), [
    'The Team <team@example.org>',
    'Sent from team@example.org. The sign-off was left as it is.',
  ]);
  await untilDrafts(live, ['Hi\n\n-- \nAnn at home']);
  assert.deepEqual(await found(), [[1, 'Hi\n\n-- \nAnn at home']]);

  // The other mailbox takes nothing: the message stays where it was, and goes on being saved there.
  await live.program.run(({ frame }, home) => {
    const drafts = frame.drafts as unknown as { begin(given: { accountId: number }): unknown };
    const begin = drafts.begin.bind(drafts);
    drafts.begin = (given) => {
      if (given.accountId === home) throw new Error('No.');
      return begin(given);
    };
  }, other);
  assert.deepEqual(await choose('home'), [
    'The Team <team@example.org>',
    'Couldn’t move it to the other mailbox, so From is unchanged.',
  ]);
  await type(live, ' there');
  await untilDrafts(live, ['Hi there\n\n-- \nAnn at home']);
});
