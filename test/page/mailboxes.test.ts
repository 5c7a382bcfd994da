import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { ANN, deliverSamples } from '../support/sample-mail.ts';

/** The guess for an address comes after as many milliseconds as its name says: "slow300@old.example". */
const ownGuesses = (live: LivePage): Promise<void> =>
  live.program.run(({ shell }, { host, port }) => {
    shell.ipcMain.removeHandler('vtr:guess-settings');
    shell.ipcMain.handle('vtr:guess-settings', async (_event, email) => {
      const address = String(email);
      await new Promise((resolve) => setTimeout(resolve, Number(/\d+/.exec(address)?.[0] ?? 0)));
      const old = address.endsWith('old.example');
      const guess = { host: old ? 'imap.old.example' : host, port: old ? 993 : port, label: '', note: '' };
      return { ok: true, data: { ...guess, blocked: false, guessed: true } };
    });
  }, live.imap.address);

const typeAddress = (live: LivePage, address: string): Promise<void> =>
  live.run(({ $ }, typed) => {
    const box = $('in-email') as HTMLInputElement;
    box.value = typed;
    box.dispatchEvent(new Event('change'));
  }, address);

test('a password goes to the server of the address on screen, however late that is known', async () => {
  await using live = await LivePage.open();
  deliverSamples(live.imap);
  await ownGuesses(live);
  await live.run(({ $ }) => $('hello-go').click());
  await typeAddress(live, 'slow400@old.example');
  await typeAddress(live, 'ann@new.example');
  await live.until(({ $ }, host) => ($('in-host') as HTMLInputElement).value === host, live.imap.address.host);

  // Typed by hand, it outlives another guess for the same address, and a late one for an earlier address.
  await live.run(({ $ }) => {
    ($('in-host') as HTMLInputElement).value = 'mail.new.example';
    $('in-email').dispatchEvent(new Event('blur'));
  });
  await new Promise((resolve) => setTimeout(resolve, 500));
  assert.equal(await live.run(({ $ }) => ($('in-host') as HTMLInputElement).value), 'mail.new.example');

  // Enter comes before the guess for the new address.
  await typeAddress(live, 'slow200@fast.example');
  await live.run(({ $ }) => {
    ($('in-pass') as HTMLInputElement).value = 'secret';
    $('in-pass').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  });
  await live.until(({ $, items }) => !$('mail').hidden && items.length > 0);
  assert.equal(await live.run(({ $ }) => $('account-line').textContent), 'slow200@fast.example');
});

test('an answer for one new mailbox leaves the form alone that is being filled for the next', async () => {
  await using live = await LivePage.open();
  deliverSamples(live.imap);
  await ownGuesses(live);
  await live.program.run(({ frame }) => {
    const { mailbox } = frame;
    const add = mailbox?.add.bind(mailbox);
    if (!mailbox || !add) throw new Error('There is no mail.');
    const answered = new Promise((resolve) => Object.assign(globalThis, { letIn: resolve }));
    mailbox.add = (details) => answered.then(() => add(details));
  });
  await live.click('#hello-go');
  await typeAddress(live, 'ann@new.example');
  await live.run(({ $ }) => {
    ($('in-pass') as HTMLInputElement).value = 'secret';
    $('btn-connect').click();
  });
  await live.until(({ $ }) => $('btn-connect', HTMLButtonElement).disabled);
  await live.run(({ openSettings, $ }) => {
    openSettings();
    $('set-add').click();
    ($('in-email') as HTMLInputElement).value = 'ann@home.example';
    ($('in-pass') as HTMLInputElement).value = 'other';
  });
  await live.program.run(() => (globalThis as unknown as { letIn(): void }).letIn());
  await live.until(({ accounts }) => accounts.length === 1);
  const form = () =>
    live.run(({ $ }) => [
      $('setup').hidden,
      $('in-email', HTMLInputElement).value,
      $('in-pass', HTMLInputElement).value,
    ]);
  await live.until(({ $ }) => /was added/.test($('sync-line').textContent));
  assert.deepEqual(await form(), [false, 'ann@home.example', 'other']);
  await live.click('#setup-back');
  await live.until(({ items }) => items.length > 0);
});

test('a question asked in one mailbox is not answered in the next, nor for another conversation', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('ann@second.example');
  await live.reload();
  const inTrash = () => live.imap.folders.find(({ path }) => path === 'Trash')?.messages.length;
  const held = inTrash();
  const ask = async () => {
    await live.run(() => document.querySelector<HTMLElement>('.rail-item[data-kind="trash"]:not(.on)')?.click());
    await live.click('[data-state="none"]');
    await live.until(({ items }) => items.some(({ subject }) => subject === 'Last chance: lamps'));
    await live.program.run(({ frame }) =>
      frame.mainWindow?.webContents.send('vtr:context-action', {
        action: 'msg:delete',
        hint: { kind: 'message', index: 0, inBin: true },
      }),
    );
    await live.until(({ $ }) => !$('ask-bar').hidden);
  };
  for (const goOn of [
    () => live.run(({ openThread }) => openThread(0)),
    () => live.run(({ switchAccount }, id) => switchAccount(id), other),
  ]) {
    await ask();
    const yes = await live.run(({ $ }) => {
      const button = $('ask-bar').querySelector<HTMLElement>('.btn-danger');
      Object.assign(globalThis, { yes: button });
      return button?.textContent;
    });
    assert.equal(yes, 'Delete');
    await goOn();
    await live.run(() => (globalThis as unknown as { yes: HTMLElement }).yes.click());
    assert.equal(await live.run(({ $ }) => $('ask-bar').hidden), true);
  }
  await live.getMail();
  assert.equal(inTrash(), held);
});

test('a new password goes to the mailbox it was typed for, though another one is refused meanwhile', async () => {
  await using live = await LivePage.withMail();
  const second = 'ann@second.example';
  await live.addMailbox(second);
  await live.reload();
  const given: string[] = [];
  const refused = new Set([second]);
  live.imap.accept = ({ user, secret }) => {
    if (secret === 'new') given.push(user);
    return refused.has(user) && secret !== 'new' ? 'Invalid credentials' : true;
  };
  const alert = () => live.run(({ $ }) => ($('mailbox-alert').hidden ? null : $('mailbox-alert-text').textContent));

  await live.run(({ switchAccount }) => switchAccount(2));
  await live.getMail();
  assert.equal(await alert(), `${second} is not fetching mail`);
  await live.run(({ $ }) => $('mailbox-alert-fix').click());
  refused.add(ANN);
  await live.run(({ switchAccount }) => switchAccount(1));
  await live.getMail();
  assert.equal(await alert(), '2 mailboxes are not fetching mail');
  await live.run(({ $ }) => $('mailbox-alert-pass').focus());
  // The second takes the place of the first, which is refused.
  for (const password of ['misspelt', 'new']) {
    await live.until(({ $ }) => !$('mailbox-alert-save', HTMLButtonElement).disabled);
    await live.run(({ $ }, typed) => {
      document.execCommand('insertText', false, typed);
      $('mailbox-alert-save').click();
    }, password);
  }
  await live.until(({ $ }, left) => $('mailbox-alert-text').textContent === left, `${ANN} is not fetching mail`);
  assert.deepEqual([...new Set(given)], [second]);
});
