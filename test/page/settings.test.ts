/*
 * Works the settings as a person would, by keys, clicks and typed words, and then looks for the
 * effect where it counts: in the stored preferences, the database, the folders of the mail server
 * or the files on disk. The page is asked what it shows, and the main program what it holds, so a
 * setting that merely looks saved does not pass. Most steps run on while the test goes on, which
 * is why waits stand between an action and its check. Preferences of one mailbox carry its number
 * after a colon, as in signature:1.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

/**
 * Asks the main program and not the page, so the answer is what was stored. Null stands both for a
 * missing mailbox and for a preference that has no value.
 */
const pref = (live: LivePage, name: string): Promise<string | null> =>
  live.program.run(({ frame }, wanted) => frame.mailbox?.pref(wanted as 'rules') ?? null, name);

/** Goes on with Tab until the keyboard is on what the selector names. */
async function tabTo(live: LivePage, selector: string): Promise<void> {
  // The check comes before the press, so nothing is pressed when the keyboard is already there.
  // The limit turns a place that Tab cannot reach into an error that names it, instead of a loop
  // without end.
  for (let presses = 0; presses < 60; presses++) {
    if (await live.run((_page, wanted) => document.activeElement?.matches(wanted), selector)) return;
    await live.press('Tab');
  }
  throw new Error(`Tab never came to ${selector}.`);
}

async function type(live: LivePage, words: string): Promise<void> {
  // Real key presses, one for each character, so a list of choices can be worked this way too. The
  // space has to be pressed by its name.
  for (const letter of words) await live.press(letter === ' ' ? 'Space' : letter);
}

/** Types as a person does who has not left the box. */
const typeInto = (live: LivePage, id: string, words: string): Promise<void> =>
  live.run(
    ({ $ }, field, typed) => {
      const box = $(field) as HTMLInputElement;
      box.focus();
      // With the old words selected, the insertion replaces them. The page hears of input, but the
      // box keeps the keyboard, so no change event has come yet; the tests rely on that to see
      // whether unfinished typing is saved.
      box.select();
      document.execCommand('insertText', false, typed);
    },
    id,
    words,
  );

const message = (from: string, subject: string, to = 'ann.larsen@example.org'): string =>
  `From: ${from}\r\nTo: ${to}\r\nSubject: ${subject}\r\nMessage-ID: <${subject.replace(/\W/g, '')}@x.example>\r\n\r\nHello.\r\n`;

test('with the keyboard alone a name is saved by Escape, and a rule sorts the next message on the server', async () => {
  await using live = await LivePage.withMail();
  // Fetched before there is a rule, so that its staying in INBOX at the end shows that a new rule
  // leaves earlier mail alone.
  live.imap.deliver('INBOX', message('Bills <bills@harbour.example>', 'Old bill'));
  await live.getMail();

  await live.press('Control+,');
  // Tab and the arrow keys count from where the keyboard is, so the first tab must have it before
  // any of them is pressed.
  await live.until(() => document.activeElement?.id === 'tab-identity');
  await tabTo(live, '#from-name');
  await type(live, 'Larsen');
  // The keyboard has not left the name box, so closing the settings has to save what is in it.
  await live.press('Escape');
  await live.until(({ $ }) => $('settings').hidden);
  assert.equal(await pref(live, 'display_name:1'), 'Larsen');

  await live.press('Control+,');
  await live.until(() => document.activeElement?.id === 'tab-identity');
  // Three steps down the row of tabs lead from identity to the rules, and the pane opens without
  // Enter.
  for (let step = 0; step < 3; step++) await live.press('Down');
  assert.equal(await live.run(({ $ }) => $('pane-rules').hidden), false);
  await tabTo(live, '#rule-new');
  await live.press('Enter');
  await live.until(() => document.activeElement?.id === 'rule-name');
  await type(live, 'bills');
  await tabTo(live, '.rule-condition select:nth-of-type(2)');
  // Letters typed on a closed list of choices pick the one that begins with them, here the
  // condition "is at".
  await type(live, 'is at');
  await live.press('Tab');
  await type(live, 'harbour.example');
  for (const action of ['star', 'move']) {
    await tabTo(live, `[data-rule-action="${action}"]`);
    await live.press('Space');
  }
  await tabTo(live, '#rule-folder');
  await type(live, 'Clients');
  await tabTo(live, '#rule-save');
  await live.press('Enter');
  await live.until(({ $ }) => $('rule-editor').hidden);
  // The editor closing does not promise that the list is drawn already, so the sentence is waited
  // for separately.
  await live.until(({ $ }) => $('rule-list').querySelector('.rule-says'));
  const says = await live.run(({ $ }) => $('rule-list').querySelector('.rule-says')?.textContent);
  assert.equal(says, 'When the sender is at “harbour.example”, star it and file it into Clients.');
  await live.press('Escape');
  await live.until(({ $ }) => $('settings').hidden);

  const inFolder = (path: string) =>
    live.imap.folder(path).messages.map(({ raw }) => /Subject: (.*)\r/.exec(`${raw}`)?.[1]);
  // The server refuses one move, so the message can reach Clients only if the program keeps the
  // task and tries again.
  live.imap.when(/^UID MOVE/, { refuse: 'not now' }, 1);
  live.imap.deliver('INBOX', message('Bills <bills@harbour.example>', 'New bill'));
  await live.getMail();
  // Refused once, it is tried again with the next fetch.
  await until(async () => {
    // The fetch belongs inside the wait: without another one there would be no second attempt to
    // wait for.
    await live.getMail();
    return inFolder('Clients').includes('New bill');
  });
  assert.ok(inFolder('INBOX').includes('Old bill'));
  assert.ok(!inFolder('INBOX').includes('New bill'));
});

test('a new rule begins with a folder that the mailbox has, whatever rule was looked at before', async () => {
  await using live = await LivePage.withMail();
  const folders = () => live.run(({ $ }) => [...$('rule-folder', HTMLSelectElement).options].map(({ text }) => text));
  const rule = {
    id: 'a',
    name: 'A',
    enabled: true,
    stop: false,
    accountId: 1,
    match: 'all' as const,
    when: [{ field: 'from', op: 'contains', value: 'shop' }],
    then: [{ action: 'move', folder: 'Gone' }],
  };
  // Stored directly, because the editor offers the folders that the mailbox has, and this rule
  // must name one that it lacks.
  await live.run(({ call }, one) => call(vtr.setRules([one])), rule);
  await live.run(({ openSettings }) => openSettings('rules'));
  await live.click('[aria-label="Edit A"]');
  await live.until(({ $ }) => $('rule-folder').textContent.includes('Clients'));
  assert.equal((await folders()).at(-1), 'Gone (not on the server)');
  // The missing folder stays chosen. Were it left out of the list, the box would show something
  // else, and saving the rule could send mail there.
  assert.equal(await live.run(({ $ }) => $('rule-folder', HTMLSelectElement).value), 'Gone');
  await live.click('#rule-close');
  await live.click('#rule-new');
  // The list must be filled before it is searched; an empty one would pass without proving
  // anything.
  await live.until(({ $ }) => $('rule-folder').textContent.includes('Clients'));
  // Joined into one text, the names are searched for a part, so "Gone (not on the server)" would
  // be found as well.
  assert.ok(!(await folders()).join().includes('Gone'));
});

test('what sends mail by itself is never half set up, and one sender gets one answer', async () => {
  await using live = await LivePage.withMail();
  await live.run(({ openSettings, showPane }) => openSettings().then(() => showPane('away')));
  // It says so in the same moment.
  const said = await live.run(({ $ }) => {
    // Pressing and reading happen in one call, which leaves no time between them in which a late
    // answer could still arrive.
    $('fwd-on').click();
    return $('away-note').textContent;
  });
  assert.equal(said, 'Not on yet — enter the address to forward to.');
  // The switch looks on, yet nothing is stored while the address is missing, so no half set-up can
  // take effect.
  assert.equal(await pref(live, 'fwd_enabled:1'), null);
  // Whoever leaves it like this is told, and finds it as they left it.
  await typeInto(live, 'ooo-text', 'Gone fishing.');
  await live.press('Escape');
  // With the settings closed their own note is out of sight, so the same words have to appear in
  // the alert on the main page.
  await live.until(
    ({ $ }) =>
      $('settings').hidden && $('sync-alert-why').textContent === 'Not on yet — enter the address to forward to.',
  );
  await live.run(({ openSettings }) => openSettings('away'));
  assert.equal(await live.run(({ $ }) => $('ooo-text', HTMLTextAreaElement).value), 'Gone fishing.');
  // A second press takes the unfinished forwarding back, and the note returns to saying that
  // nothing is sent.
  await live.click('#fwd-on');
  await live.until(({ $ }) => $('away-note').textContent === 'Nothing will be sent automatically.');

  await typeInto(live, 'ooo-text', 'Back on Monday.');
  await live.click('#ooo-on');
  const will = 'Senders who write to ann.larsen@example.org will get one reply each.';
  await live.until(({ $ }, wanted) => $('away-note').textContent === wanted, will);
  await live.click('#settings-close');

  const person = 'Bob <bob@friend.example>';
  live.imap.deliver('INBOX', message(person, 'One'));
  live.imap.deliver('INBOX', message(person, 'Two'));
  // The extra header line goes in front of the finished message. A mailing list and, below, an
  // automatic reply must get no answer, for two programs that answer each other would never stop.
  live.imap.deliver('INBOX', `List-Unsubscribe: <mailto:off@list.example>\r\n${message('news@list.example', 'News')}`);
  live.imap.deliver('INBOX', `Auto-Submitted: auto-replied\r\n${message('robot@far.example', 'Away too')}`);
  await live.getMail();
  // Replies are looked for in the outbox by their "Re: " subject. Pluck gives the bare addresses
  // instead of rows.
  const queued = () =>
    live.program.run(({ frame }) =>
      frame.store?.db.prepare("SELECT to_addrs FROM outbox WHERE subject LIKE 'Re: %'").pluck().all(),
    );
  await until(async () => (await queued())?.length !== 0);
  // One more fetch gives a wrong second reply the chance to appear before the replies are
  // compared.
  await live.getMail();
  assert.deepEqual(await queued(), ['Bob <bob@friend.example>']);
});

test('words typed for one mailbox are saved to it, though another one is taken in hand meanwhile', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('office@larsen.example');
  // The mailbox was added behind the page's back, so the page is loaded again to know of it.
  await live.reload();
  await live.run(({ openSettings }) => openSettings());
  await typeInto(live, 'sig-text', 'Ann, at home');
  await live.click('#tab-away');
  // The sign-off box lost the keyboard when the other tab was clicked, but this one still has it
  // when the mailbox changes. Both ways of saving are tried.
  await typeInto(live, 'ooo-text', 'At the sea.');
  // As a pressed notification does.
  await live.run(({ switchAccount }, id) => switchAccount(id), other);
  await live.until(({ $ }) => $('sig-for').textContent === 'Sign-off for office@larsen.example');
  await live.until(({ $ }) => $('ooo-on-label').textContent.endsWith('office@larsen.example'));
  // Both texts belong to mailbox 1, which was in hand when they were typed, and not to the one
  // that is shown by now.
  assert.equal(await pref(live, 'signature:1'), 'Ann, at home');
  assert.equal(await pref(live, 'ooo_message:1'), 'At the sea.');
  const boxes = await live.run(({ $ }) => ['sig-text', 'ooo-text'].map((id) => ($(id) as HTMLTextAreaElement).value));
  // The boxes show what the second mailbox has: no sign-off, and the words offered when no away
  // message was written.
  assert.deepEqual(boxes, ['', 'I am away and will reply when I am back.']);
  assert.equal(await pref(live, `signature:${other}`), null);

  // What is not whole cannot be saved, and never hides whose pane it is.
  await live.click('#fwd-on');
  await live.run(({ switchAccount }) => switchAccount(1));
  await live.until(({ $ }) => $('ooo-on-label').textContent.endsWith('ann.larsen@example.org'));
  // Forwarding was switched on without an address in the other mailbox. That must neither hold up
  // the change nor show as switched on here.
  assert.equal(await live.run(({ $ }) => $('fwd-on', HTMLInputElement).checked), false);

  // The program is quit while the keyboard is still in the box.
  await live.click('#tab-identity');
  await typeInto(live, 'sig-text', 'Ann, on her way');
  // No change event has come from the box, so the words survive only if quitting collects them
  // first.
  await live.restart();
  assert.equal(await pref(live, 'signature:1'), 'Ann, on her way');
});

test('a mailbox removed while it is fetched leaves nothing of itself in any file', async () => {
  await using live = await LivePage.withMail();
  await live.addMailbox('office@larsen.example');
  await live.reload();
  for (let number = 0; number < 60; number++) {
    live.imap.deliver('INBOX', message('Spy <spy@secret.example>', `Zanzibar ${number}`));
  }
  // Each fetch command is held up for 150 ms, so that the mailbox is still being fetched when it
  // is removed.
  live.imap.when(/^UID FETCH/, { delayMs: 150 });
  await live.run(({ accounts }) => {
    // Not waited for, since the removal has to happen while this is under way.
    void vtr.syncNow(accounts[0]?.id ?? 0);
  });
  // At least one message must be in the database before the removal, or there would be nothing to
  // leave behind.
  await until(() =>
    live.program.run(({ frame }) =>
      Boolean(frame.store?.db.prepare("SELECT 1 FROM messages WHERE subject LIKE 'Zanzibar%'").get()),
    ),
  );
  // Proves that the fetch is still running at this point; otherwise the test would only remove a
  // mailbox at rest.
  assert.equal(await live.program.run(({ frame }) => frame.mailbox?.syncing.size), 1);
  const remove = '#set-mailboxes li:first-child .set-row .btn:last-child';
  const draft = () =>
    live.program.run(({ frame }) => frame.store?.saveDraft({ accountId: 1, subject: 'Zanzibar', sessionId: 'test' }));
  // The first press on the button only asks, and names what would be lost. This waits for exactly
  // that question.
  const asked = (words: string) =>
    live.until(({ $ }, wanted) => $('set-mailboxes').querySelector('.set-words .warn')?.textContent === wanted, words);
  await draft();
  await live.run(({ openSettings }) => openSettings());
  await live.click(remove);
  await asked('1 draft goes with it.');
  // In another window, say. What the question did not name is not removed.
  await draft();
  await live.program.run(async ({ frame }) => {
    // An hour ahead, so the message stays unsent in the outbox and has to be counted.
    await frame.mailbox?.send(1, { to: 'bo@x.org', text: 'Zanzibar', sendAt: Date.now() + 3_600_000 });
  });
  await live.click(remove);
  // The question seen before spoke of one draft. As there is more now, this press asks again
  // instead of removing, and both mailboxes are still there.
  await asked('2 drafts and 1 unsent message go with it.');
  assert.equal(await live.run(({ accounts }) => accounts.length), 2);
  await live.click(remove);
  await live.until(({ accounts }) => accounts.length === 1);
  await live.until(({ $ }) => $('account-line').textContent === 'office@larsen.example');
  live.imap.recover();

  // The last one: what is left is the form for a first mailbox.
  await live.click(remove);
  await live.click(remove);
  await live.until(({ $ }) => !$('setup').hidden && $('settings').hidden);
  // A fetch that outlives its mailbox could still write, so the files are read only after it has
  // ended. A mailbox object that is gone counts as idle.
  await until(() => live.program.run(({ frame }) => (frame.mailbox?.syncing.size ?? 0) === 0));
  // The program is stopped before its files are read, so that nothing changes them during the
  // search.
  await live.program.quit();
  const { data } = live.computer;
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter((each) => each.isFile());
  // Gives the names of the files whose bytes contain the words, so a failure says where something
  // was left.
  const holds = (words: string) =>
    files
      .filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(words))
      .map(({ name }) => name);
  // Without this, a wrong or empty folder would pass as one in which nothing was left.
  assert.ok(files.some(({ name }) => name === 'mail.db'));
  // The words cover the subjects and the draft, the sender, and the address of the second mailbox.
  // The last argument tells which of them was found.
  for (const words of ['Zanzibar', 'secret.example', 'larsen.example']) assert.deepEqual(holds(words), [], words);
});

test('servers that do not answer change nothing, and folders are changed where they are', async () => {
  await using live = await LivePage.withMail();
  await live.run(({ openSettings }) => openSettings());
  await live.click('#set-mailboxes .btn');
  const testServer = async (port: number, says: RegExp) => {
    await live.run((_page, wanted) => {
      const [box] = document.querySelectorAll<HTMLInputElement>('.server-panel input[type="number"]');
      if (box) box.value = String(wanted);
      document.querySelector<HTMLElement>('.server-panel > .btn')?.click();
    }, port);
    const answer = () => live.run(() => document.querySelector('.server-panel > [role="status"]')?.textContent ?? '');
    // An empty line or one that begins with "Checking" is no answer yet.
    await until(async () => !/^(?:Checking|$)/.test(await answer()));
    assert.match(await answer(), says);
  };
  const { port } = live.imap.address;
  // The failed check must leave the stored port as it was; the same form with the right port is
  // then saved.
  await testServer(1, /Nothing was changed\.$/);
  const savedPort = () => live.program.run(({ frame }) => frame.mailbox?.list()[0]?.port);
  assert.equal(await savedPort(), port);
  await testServer(port, /^Saved\./);

  // The folder is open while it is renamed, so that the page has to follow it to the new name.
  await live.click('[data-folder="Clients"]');
  await live.until(({ folder }) => folder === 'Clients');
  await live.click('#tab-folders');
  const row = '#folder-manage-list li:last-child';
  await live.until((_page, last) => document.querySelector(last), row);
  await live.click(`${row} .btn:first-child`);
  await live.run(({ $ }) => {
    const name = $('ask-bar').querySelector('input');
    if (name) name.value = 'Customers';
    $('ask-bar').querySelector('button')?.click();
  });
  // The pattern travels to the page as its source text and is built again there.
  const line = (words: RegExp) =>
    live.until(({ $ }, wanted) => new RegExp(wanted).test($('folder-msg').textContent), words.source);
  await line(/^Renamed. 1 message moved with it/);
  assert.ok(live.imap.folder('Customers').messages.length === 1);
  assert.equal(await live.run(({ folder }) => folder), 'Customers');
  // The first press asks and the second confirms. Even so, a folder that holds a message is not
  // deleted.
  await live.click(`${row} .btn:last-child`);
  await live.click(`${row} .btn:last-child`);
  await line(/Customers still holds 1 message/);
  // Takes the tick from Customers, which leaves INBOX, Sent, Trash and Junk: the four in the
  // message and in the preference.
  await live.click(`${row} input`);
  await line(/^Fetching 4 folders from now on/);
  assert.equal(await pref(live, 'synced_folders:1'), '["INBOX","Sent","Trash","Junk"]');
});

test('a crash of an earlier run is told of, until its report is deleted', async () => {
  await using live = await LivePage.open();
  const file = join(live.computer.data, 'crash-reports.jsonl');
  // One line is one report. It is written while the program runs, so a restart is needed to make
  // it the report of an earlier run.
  writeFileSync(file, '{"id":"1","at":1,"where":"main","fatal":true,"message":"broke"}\n');
  await live.restart();
  await live.run(({ openSettings }) => openSettings('about'));
  const said = () => live.run(({ $ }) => $('set-reports').textContent);
  assert.equal(await said(), '1 crash report saved on this computer. They are never sent anywhere.');
  await live.click('#set-discard');
  await live.until(({ $ }) => $('set-reports').textContent.startsWith('No crash reports'));
  assert.equal(existsSync(file), false);
});

test('the set-up goes into the file that was named, and comes back from it', async () => {
  await using live = await LivePage.withMail();
  const file = join(live.computer.data, 'setup.json');
  await live.program.run(({ shell }, path) => {
    // Nobody can press a system dialog from the page, so both are replaced in the main program and
    // answer at once with the same path.
    shell.dialog.showSaveDialog = async () => ({ canceled: false, filePath: path });
    shell.dialog.showOpenDialog = async () => ({ canceled: false, filePaths: [path] });
  }, file);
  const line = (words: string) => live.until(({ $ }, wanted) => $('setup-note').textContent.startsWith(wanted), words);
  await live.run(({ openSettings }) => openSettings('computer'));
  await live.run(({ call }) => call(vtr.setPref('remind_minutes', '25')));
  await live.click('#setup-save');
  await line('Saved. Bring it back');
  // Another value is set between saving and bringing back, so the 25 seen afterwards can only come
  // from the file.
  await live.run(({ call }) => call(vtr.setPref('remind_minutes', '5')));
  await live.click('#setup-bring');
  await line('Brought back settings for 1 mailbox.');
  assert.equal(await live.run(({ $ }) => $('remind-minutes', HTMLInputElement).value), '25');
  // What to do next is to be read without opening anything.
  const setup = JSON.parse(readFileSync(file, 'utf8'));
  // Two mailboxes that this computer does not have, so there is nothing to apply their settings to
  // and the note must name them both.
  const others = ['office', 'harbour'].map((name) => ({ email: `${name}@larsen.example` }));
  writeFileSync(file, JSON.stringify({ ...setup, savedAt: 1, mailboxes: others }));
  await live.click('#setup-bring');
  await live.until(
    ({ $ }) =>
      $('setup-note').lastElementChild?.textContent ===
      'Add office@larsen.example, harbour@larsen.example, then bring it back again for their settings.',
  );
  // Readable JSON that is no set-up gets a different message from a file that is gone, which
  // follows.
  writeFileSync(file, '{}');
  await live.click('#setup-bring');
  await line('That file is not a Mail setup.');
  rmSync(file);
  await live.click('#setup-bring');
  await line('That file could not be read.');
});
