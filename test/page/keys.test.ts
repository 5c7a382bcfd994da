import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { LivePage } from '../support/page.ts';
import { fill, type, write } from '../support/writing.ts';

const pushed = async (live: LivePage, channel: string, payload: unknown): Promise<void> => {
  await live.program.run(({ frame }, ...message) => frame.mainWindow?.webContents.send(...message), channel, payload);
  // A key travels by another road and could be there first; this comes after the push.
  await live.run(() => true);
};

const subjects = (live: LivePage): Promise<string[]> => live.run(({ items }) => items.map(({ subject }) => subject));

test('the mail is read and tidied by keys alone, and no key reaches it while somebody types', async () => {
  await using live = await LivePage.withMail();
  const all = await subjects(live);
  const [first, second, third] = all;
  const reading = (subject: string | undefined) =>
    live.until((_page, wanted) => document.querySelector('.read-subj')?.textContent === wanted, subject);

  await live.until(({ $ }) => document.activeElement === $('list'));
  for (const [key, place] of [
    ['F6', '#reader'],
    ['F6', '.rail-item.on'],
    ['Down', '[data-state="theirs"]'],
    ['F6', '#list .msg'],
  ] as const) {
    await live.press(key);
    await live.until((_page, wanted) => document.activeElement?.closest(wanted), place);
  }
  await live.press('Down');
  await live.until(() => document.activeElement?.matches('[data-index="1"]'));
  assert.equal(await live.run(({ openIndex }) => openIndex), -1, 'moving opens nothing');
  await live.press('Enter');
  await reading(second);
  await live.press('Control+Down');
  await reading(third);

  await live.press('Control+E');
  await live.until(({ $ }) => document.activeElement === $('q'));
  await live.press('e');
  await live.until(({ items }, before) => items.length > before, all.length);
  // The first empties the box, the second goes back to the rows, which are drawn anew under the keyboard.
  await live.press('Escape');
  await live.press('Escape');
  await live.until(({ items }, before) => items.length === before, all.length);
  await live.until(() => document.activeElement?.matches('#list .msg.open'));

  // A card keeps the keys to itself; a click on the same item of the menu acts.
  await live.press('Control+,');
  await live.until(({ $ }) => !$('settings').hidden);
  await live.press('Control+D');
  await live.press('Control+D');
  // The command has arrived by the time the page answers this.
  await live.run(() => {});
  await live.press('Escape');
  await live.until(({ $ }) => $('settings').hidden);
  assert.deepEqual(await subjects(live), all);

  await live.run(() => document.querySelector<HTMLElement>('#list .msg')?.focus());
  await live.press('e');
  await live.until(({ items }, gone) => items.every(({ subject }) => subject !== gone), first);
});

test('keys for the mail lead to it from another view, and act on nothing that is not on screen', async () => {
  await using live = await LivePage.withMail();
  const open = await live.run(({ openThread, currentSubject }) => openThread(0).then(currentSubject));
  const view = (name: string) => live.until(({ $ }, shown) => !$(shown).hidden, name);
  await live.press('Control+2');
  await view('calendar');
  for (const key of ['Control+R', 'F8']) await live.press(key);
  await live.press('Control+E');
  await view('mail');
  await live.until(({ $ }) => document.activeElement === $('q'));
  const left = await live.run(({ $, currentSubject }) => [
    $('composer').hidden,
    $('reader').offsetHeight > 0,
    currentSubject(),
  ]);
  assert.deepEqual(left, [true, true, open]);
  await live.press('Control+3');
  await view('contacts');
  await live.press('Alt+2');
  await view('mail');
  await live.until(({ $ }) => $('view-title').textContent === 'Waiting on them');
});

test('the keyboard stays where the person works when what it was on goes away', async () => {
  await using live = await LivePage.withMail();
  const focus = (selector: string) =>
    live.run((_page, wanted) => document.querySelector<HTMLElement>(wanted)?.focus(), selector);
  const lands = (selector: string) => live.until((_page, wanted) => document.activeElement?.matches(wanted), selector);

  // A slow server takes the keyboard from nobody who has gone on.
  live.imap.when(/^UID STORE/, { delayMs: 500 });
  await live.click('#list .msg-pick');
  await focus('[data-bulk="star"]');
  await live.press('Enter');
  await live.until(({ $ }) => document.activeElement?.matches('#list .msg') && !$('bulk').hidden);
  await live.press('Control+E');
  await lands('#q');
  await live.until(({ $ }) => $('bulk').hidden);
  for (let times = 0; times < 2; times += 1) await live.run(({ refreshList }) => refreshList());
  await lands('#q');
  live.imap.recover();
  await live.press('Down');
  await lands('#list .msg[data-index="0"]');
  await live.press('Down');
  const rows = await live.run(({ items }) => items.length);
  await live.press('e');
  await live.until(({ $, items }, before) => !$('undo').hidden && items.length < before, rows);
  // What was sent would come back by F6 and Enter. The bar is reached by Tab, once.
  for (const [key, place] of [
    ['Tab', '#undo-btn'],
    ['Tab', '#list .msg-pick'],
    ['Shift+Tab', '#list .msg'],
    ['F6', '#reader'],
  ] as const) {
    await live.press(key);
    await lands(place);
  }
  await focus('#undo-btn');
  await live.press('Space');
  await live.until(({ $ }) => $('undo').hidden);
  await lands('#list .msg[data-index="2"]');

  await live.press('Enter');
  await live.until(() => document.querySelector('#reader [data-action="more"]'));
  await focus('#reader [data-action="more"]');
  await live.press('Enter');
  await lands('.more-item[data-action="star"]');
  await live.press('Enter');
  await lands('#reader [data-action="more"]');

  await focus('#btn-sync');
  await live.press('Space');
  await live.until(({ $ }) => !$('btn-sync', HTMLButtonElement).disabled);
  await lands('#btn-sync');

  // Locked so briefly that it is free again before anybody looks.
  await live.run(({ $ }) => {
    const button = $('btn-sync', HTMLButtonElement);
    const unlock = () => setTimeout(() => Object.assign(button, { disabled: false }));
    button.addEventListener('focusout', unlock, { once: true });
    button.disabled = true;
  });
  await live.until(({ $ }) => !$('btn-sync', HTMLButtonElement).disabled);
  await lands('#btn-sync');

  await live.run(({ promptFor }) => void promptFor('Name'));
  await live.press('Escape');
  await lands('#btn-sync');

  await focus('[data-local="done"]');
  await live.run(({ call, items }) =>
    Promise.all(items.slice(0, 2).map((row) => call(vtr.setDone(1, row.threadId, true)))),
  );
  await live.press('Enter');
  await live.until(() => document.querySelectorAll('[data-action="undo-done"]').length === 2);
  await focus('[data-action="undo-done"]');
  await live.press('Down');
  await lands('.msg + .msg [data-action="undo-done"]');
  await live.press('Enter');
  await live.until(() => document.querySelectorAll('[data-action="undo-done"]').length === 1);
  await lands('[data-action="undo-done"]');
  await live.press('Enter');
  await lands('#list');
});

test('letters meant for a message that is opening or has just gone reach no conversation', async () => {
  await using live = await LivePage.withMail();
  const all = await subjects(live);
  await live.click('#list .msg .msg-body');
  await write(live);
  await fill(live, { 'c-to': 'jonas@contoso.example', 'c-subject': 'Plan' });
  await type(live, 'See you t');
  await live.press('Control+Enter');
  while (await live.run(({ $ }) => !$('composer').hidden)) await live.press('o');
  for (const key of ['h', 'e', 'Backspace']) await live.press(key);
  await live.run(({ refreshList }) => refreshList());
  assert.deepEqual(await subjects(live), all);
  // An answer that is still being prepared takes the keys as well.
  await pause(1100);
  await live.program.run(({ frame }) => {
    const { mailbox } = frame;
    const prepare = mailbox?.replyDraft.bind(mailbox);
    if (!mailbox || !prepare) throw new Error('There is no mail.');
    mailbox.replyDraft = async (...asked) => {
      await new Promise((resolve) => setTimeout(resolve, 600));
      return prepare(...asked);
    };
  });
  await pushed(live, 'vtr:menu-command', 'key:reply');
  for (const key of ['h', 'e']) await live.press(key);
  await live.until(({ $ }) => !$('composer').hidden);
  await live.press('Escape');
  await live.run(({ refreshList }) => refreshList());
  assert.deepEqual(await subjects(live), all);
  // A pause ends them.
  await pause(1100);
  await live.press('e');
  await live.until(({ items }, count) => items.length === count, all.length - 1);
});

test('a key held down is one press', async () => {
  await using live = await LivePage.withMail();
  const all = await subjects(live);
  await live.run(() => document.querySelector<HTMLElement>('#list .msg')?.focus());
  /** Ctrl+D, which reaches the page by way of the menu. */
  const press = (autoRepeat: boolean) =>
    live.program.run(
      ({ frame }, held) =>
        frame.mainWindow?.webContents.debugger.sendCommand('Input.dispatchKeyEvent', {
          ...{ type: 'rawKeyDown', key: 'd', code: 'KeyD', windowsVirtualKeyCode: 68, modifiers: 2, autoRepeat: held },
        }),
      autoRepeat,
    );
  await press(false);
  await live.until(({ $ }) => $('sync-line').textContent === 'Press Delete again to move it to Trash.');
  for (let times = 0; times < 3; times++) await press(true);
  await pause(300);
  assert.equal(await live.run(() => document.querySelectorAll('.msg.leaving').length), 0);
  assert.deepEqual(await subjects(live), all);
  await press(false);
  await live.until(({ items }, gone) => items.every(({ subject }) => subject !== gone), all[0]);
});

test('the right-click menu acts on the row that was pointed at, wherever it is by then', async () => {
  await using live = await LivePage.withMail();
  const [first, second] = await subjects(live);
  await live.mouse('#list .msg[data-index="1"]', { button: 'right' });
  const date = new Date().toUTCString();
  live.imap.deliver(
    'INBOX',
    `From: new@example.net\r\nSubject: Just in\r\nMessage-ID: <new@x>\r\nDate: ${date}\r\n\r\nHello`,
  );
  await live.getMail();
  await live.until(({ items }) => items[0]?.subject === 'Just in');

  // "Move to Trash" is the last item. Where the menu stands in the page, a mouse that chooses there is heard by it.
  await live.run(() => void document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true })));
  await live.press('End');
  await live.press('Enter');
  await live.until(({ items }, gone) => items.every(({ subject }) => subject !== gone), second);
  assert.deepEqual((await subjects(live)).slice(0, 2), ['Just in', first]);
  assert.equal(await live.run(({ $ }) => $('sync-line').textContent), 'Moved to Trash.');

  // Without a press the place counts, as it does for whoever sends actions directly.
  await live.run(({ markDone, items, openThread }) => items[0] && Promise.all([markDone(items[0]), openThread(1)]));
  await live.until(({ $ }, words) => $('undo-text').textContent === words, 'Done: Just in');
  const [, third] = await subjects(live);
  await pushed(live, 'vtr:context-action', { action: 'msg:delete', hint: { kind: 'message', index: 0, inBin: false } });
  await live.until(({ currentSubject }, next) => currentSubject() === next, third);
  assert.ok(!(await subjects(live)).includes(first ?? ''));
  assert.equal(await live.run(({ $ }) => $('undo').hidden), true, 'the deed before is past');
});

test('a folder gets the name that was typed, and no place inside another by it', async () => {
  await using live = await LivePage.withMail();
  const rename = async (name: string) => {
    await pushed(live, 'vtr:context-action', { action: 'folder:rename', hint: { folder: 'Clients' } });
    await live.until(() => document.activeElement?.matches('#ask-bar input'));
    await live.run((_page, typed) => {
      document.execCommand('selectAll');
      document.execCommand('insertText', false, typed);
    }, name);
    await live.press('Enter');
  };
  await rename('Old/Clients');
  await live.until(({ $ }) => $('sync-alert-why').textContent?.includes('cannot hold “/”'));
  await rename('Customers');
  await live.until(() => document.querySelector('[data-folder="Customers"]'));
  assert.ok(live.imap.folder('Customers'));

  // The menu can still be open for what was renamed meanwhile.
  await pushed(live, 'vtr:context-action', { action: 'folder:open', hint: { folder: 'Clients' } });
  await live.until(({ $ }) => $('sync-line').textContent === 'That folder is no longer there.');
  assert.equal(await live.run(({ folder }) => folder), null);
});
