import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

/** Ann gets one more message, which is then in her list. */
async function arrive(live: LivePage, from: string, subject: string, body: string, headers = ''): Promise<void> {
  const top = `From: ${from}\r\nTo: ann.larsen@example.org\r\nSubject: ${subject}\r\nDate: ${new Date().toUTCString()}`;
  live.imap.deliver(
    'INBOX',
    `${top}\r\nMessage-ID: <${encodeURIComponent(subject)}@x.example>\r\n${headers}\r\n${body}`,
  );
  await live.getMail();
}

const wordsOf = (live: LivePage, selector: string): Promise<string[]> =>
  live.run((_page, wanted) => [...document.querySelectorAll(wanted)].map((each) => each.textContent), selector);

test('a hostile message runs nothing, asks nobody, and says where its links lead', async () => {
  let visits = 0;
  await using trap = createServer().on('connection', () => {
    visits += 1;
  });
  await new Promise<void>((listening) => trap.listen(0, '127.0.0.1', listening));
  const there = `http://127.0.0.1:${(trap.address() as AddressInfo).port}`;
  const steal = 'globalThis.stolen = true';
  await using live = await LivePage.withMail();
  await arrive(
    live,
    'Your bank <alert@bank.example>',
    'Your account is closed',
    `<html><head><meta http-equiv="refresh" content="0;url=${there}"><link rel="stylesheet" href="${there}/a.css">
    <style>.read-head { display: none }</style><base href="${there}"></head><body onload="${steal}">
    <script>${steal}</script><img src="x" onerror="${steal}"><svg onload="${steal}"><use href="${there}#a"/></svg>
    <iframe src="${there}" srcdoc="<script>parent.${steal}</script>"></iframe><object data="${there}"></object>
    <video src="${there}" poster="${there}"></video><a href="javascript:${steal}">Undo this</a>
    <form action="${there}" id="reader"><input name="password"><button formaction="${there}">Sign in</button></form>
    <p class="msg" style="position:fixed;inset:0;background:url(${there})" onclick="${steal}">Dear customer,</p>
    <table background="${there}"><tr><td colspan="2">go to <a href="${there}/login" target="_top">www.bank.example</a></td></tr></table>
    <img src="${there}/pixel.gif?ann" alt="Bank"></body></html>`,
    'Content-Type: text/html\r\n',
  );
  await live.read('Your account is closed');

  const seen = await live.run(() => {
    const inside = [
      ...document.querySelectorAll<HTMLElement>('.read-body > :not(.img-bar), .read-body > :not(.img-bar) *'),
    ];
    const attributes = inside
      .filter((element) => element instanceof HTMLElement && !element.matches('.img-blocked, .img-blocked *'))
      .flatMap((element) => element.getAttributeNames());
    return {
      tags: [...new Set(inside.map(({ localName }) => localName))].sort(),
      attributes: [...new Set(attributes)].sort(),
      heldBack: document.querySelectorAll('.img-blocked').length,
      title: document.querySelector<HTMLElement>('.read-body a[title]')?.title,
    };
  });
  assert.deepEqual(seen, {
    tags: ['a', 'div', 'p', 'path', 'span', 'svg', 'table', 'tbody', 'td', 'tr'],
    attributes: ['colspan', 'data-url', 'dir', 'draggable', 'href', 'title'],
    heldBack: 1,
    title: `${there}/login`,
  });
  assert.ok(
    (await wordsOf(live, '.flagged')).join().includes('The words say bank.example, but this goes to 127.0.0.1.'),
  );

  const address = await live.run(() => location.href);
  await live.run(() => {
    for (const element of document.querySelectorAll<HTMLElement>('.read-body *')) element.click?.();
  });
  await live.until(() => document.querySelector('.img-bar')?.textContent === 'None of the images could be loaded.');
  assert.deepEqual(await live.program.opened(), [`${there}/login`]);
  assert.deepEqual(await live.run(() => [location.href, 'stolen' in globalThis]), [address, false]);
  assert.equal(visits, 0);
});

test('the conversation opened last is drawn alone, its middle folded, and is read afterwards', async () => {
  await using live = await LivePage.withMail();
  await live.resize(1000, 520);
  const [first, last] = ['Harbour site visit on Thursday', 'Re: Quote for the workshop furniture'];
  await Promise.all([live.read(first), live.read(last)]);
  assert.deepEqual(await wordsOf(live, '.read-subj'), [last]);
  assert.deepEqual(await wordsOf(live, '.read-msg .read-name'), ['Weber, Jonas', 'You', 'Weber, Jonas']);
  const unread = await live.run(({ items }) => items.filter((row) => row.unread).map((row) => row.subject));
  assert.deepEqual([unread.includes(first), unread.includes(last)], [true, false]);

  assert.deepEqual(await wordsOf(live, '.thread-fold'), ['4 earlier messages — Ann Larsen, Weber, Jonas']);
  await live.click('#reader [data-action="expand-thread"]');
  await live.until(() => document.querySelectorAll('.read-msg').length === 7);
  const times = await live.run(() =>
    [...document.querySelectorAll('.read-time')].map((time) => Date.parse(time.textContent)),
  );
  assert.deepEqual(
    times,
    times.toSorted((one, other) => one - other),
  );

  // Where nothing is unread, the newest message is what the person comes for.
  await live.read(last);
  const isSeen = await live.run(() => {
    const newest = [...document.querySelectorAll('.read-name')].at(-1);
    const { x, y } = newest?.getBoundingClientRect() ?? { x: 0, y: 0 };
    return newest?.contains(document.elementFromPoint(x + 4, y + 4));
  });
  assert.ok(isSeen);
});

test('an answer goes to the message that is read, also when the next one has just arrived', async () => {
  await using live = await LivePage.withMail();
  await arrive(live, 'Bob <bob@x.example>', 'plan', 'words');
  await live.read('plan');
  await arrive(live, 'Eve <eve@x.example>', 'Re: plan', 'words', 'In-Reply-To: <plan@x.example>\r\n');
  await live.until(({ items }) => items.some(({ subject }) => subject === 'Re: plan'));
  await live.press('Control+R');
  await live.until(({ $ }) => !$('composer').hidden);
  assert.match(await live.run(({ $ }) => $('c-to', HTMLTextAreaElement).value), /bob@/);
});

test('a message that cannot be read takes nothing with it, and leaves the conversation unread', async () => {
  await using live = await LivePage.withMail();
  await live.program.run(({ frame: { mailbox } }) => {
    const read = mailbox?.open.bind(mailbox);
    if (!mailbox || !read) return;
    let asked = 0;
    mailbox.open = (...given) => (++asked === 1 ? Promise.reject(new Error('The disk said no.')) : read(...given));
  });
  await live.read('Re: Quote for the workshop furniture');
  assert.deepEqual(await wordsOf(live, '.read-msg > .fine'), ['That message could not be read.']);
  assert.equal((await wordsOf(live, '.read-body')).length, 2);
  assert.equal(await live.run(({ items, openIndex }) => items[openIndex]?.unread), true);
});

test('what is pressed in an open conversation happens in its own mailbox, whichever is in hand', async () => {
  await using live = await LivePage.withMail();
  const other = await live.addMailbox('office@example.org');
  await live.run(({ call }) => call(vtr.setPref('all_mailboxes', '1')));
  await live.reload();
  await live.until(({ items }, id) => items.some((row) => row.accountId === id), other);
  await live.run(async (page, id) => {
    const { items, openThread } = page;
    await openThread(items.findIndex((row) => row.accountId === id && row.subject.startsWith('Harbour')));
    page.accountId = 1;
  }, other);
  await live.click('#reader [data-action="star"]');
  const starred = (id: number) =>
    live.run(async ({ call }, box) => (await call(vtr.inbox(box, 'starred'))).threads.length, id);
  const [before, others] = [await starred(1), () => starred(other)];
  await until(async () => (await others()) === before + 1);
  await live.run(() => document.querySelectorAll<HTMLElement>('.attach-row button')[2]?.click());
  await live.until(() => document.querySelector('.attach-view')?.textContent.includes('3. Access road'));
});

test('the menu is worked by keys alone, and closes before anything behind it', async () => {
  await using live = await LivePage.withMail();
  await live.read('Harbour site visit on Thursday');
  await live.run(() => document.querySelector<HTMLElement>('#reader [data-action="more"]')?.focus());
  // A key is handed over, not waited for, and the menu first asks whether the conversation is muted.
  const leadsTo = async (key: string, word: string) => {
    await live.press(key);
    await live.until((_, wanted) => document.activeElement?.textContent === wanted, word);
  };
  await leadsTo('Down', 'Star');
  await leadsTo('Up', 'Make this a meeting');
  await leadsTo('Down', 'Star');
  await live.run(({ $ }) => {
    $('settings').hidden = false;
  });
  await leadsTo('Escape', 'More');
  assert.deepEqual(
    await live.run(({ $ }) => [$('settings').hidden, document.querySelector('#reader .more-menu:not([hidden])')]),
    [false, null],
  );
});

test('leaving a mailing list says first what will happen, and one Undo brings its mail back', async () => {
  await using live = await LivePage.withMail();
  const leave = 'List-Unsubscribe: <https://lists.example/leave?ann>\r\n';
  for (const subject of ['Lamps', 'More lamps'])
    await arrive(live, 'Lamps <lamps@shop.example>', subject, 'Buy.', leave);
  await live.run(({ switchView }) => switchView('none'));
  await live.read('Lamps');
  await live.click('#reader [data-action="unsubscribe"]');
  assert.deepEqual(await wordsOf(live, '#leave-title, #leave-how, #leave-go'), [
    'Unsubscribe from Lamps?',
    'Their page opens in your browser to finish.',
    'Open their page',
  ]);
  assert.deepEqual(await live.program.opened(), []);
  await live.run(({ $ }) => $('leave-go').click());
  await live.until(({ $ }) => $('undo-text').textContent === '2 from lamps@shop.example marked Done');
  assert.deepEqual(await live.program.opened(), ['https://lists.example/leave?ann']);
  const listed = () => live.run(({ items }) => items.filter((row) => row.subject.endsWith('amps')).length);
  await until(async () => (await listed()) === 0);
  await live.run(({ $ }) => $('undo-btn').click());
  await until(async () => (await listed()) === 2);
});

test('an invitation is answered from its card, and a window of its own finds what no list shows', async () => {
  await using live = await LivePage.withMail();
  // The calendar's own part is small here: it takes the answer.
  await live.program.run(({ frame: { calendar } }) => {
    if (calendar) calendar.applyAnswer = () => ({ stored: true });
  });
  await live.run(({ neighbours }) => {
    neighbours.calendar = {} as never;
  });
  await live.read('Invitation: Spring planning');
  await live.until(() => document.querySelector('.invite'));
  const [card] = await wordsOf(live, '.invite');
  assert.equal(card, 'Spring planningMonday 15 March 2027, 13:00 to 14:00Room 41 invitedAcceptMaybeDecline');
  await live.run(() => document.querySelectorAll<HTMLElement>('.invite .button-row button')[1]?.click());
  await live.until(() =>
    document.querySelector('.invite')?.textContent.endsWith('Maybe — the reply is in your outbox.'),
  );
  assert.deepEqual(await live.run(async ({ call }) => (await call(vtr.outbox(1))).map(({ subject }) => subject)), [
    'Tentative: Spring planning',
  ]);

  await live.run(async ({ call, items, openIndex }) => {
    const threadId = items[openIndex]?.threadId ?? '';
    await call(vtr.setDone(1, threadId));
    await call(vtr.openMessageWindow(1, threadId, 'Wait'));
  });
  await until(() =>
    live.program.run(({ shell }) =>
      shell.BrowserWindow.getAllWindows().some((window) => window.getTitle() === 'Invitation: Spring planning'),
    ),
  );
  const there = (code: string) =>
    live.program.run(({ frame }, text) => [...frame.messageWindows][0]?.webContents.executeJavaScript(text), code);
  await until(() => there("document.querySelector('#reader [data-action=reply]') !== null"), 'the message');
  for (const [key, card] of [
    ['/', 'keys-card'],
    ['r', 'composer'],
  ]) {
    await there(
      `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', ctrlKey: true, bubbles: true }))`,
    );
    await until(() => there(`!document.getElementById('${card}').hidden`), `Ctrl+${key}, which no menu carries`);
    await there('closeTopCard()');
  }
});

test('a letter of one endless line in two directions opens at once, and is copied as it was written', async () => {
  await using live = await LivePage.withMail();
  const mixed = 'aא'.repeat(160_000);
  await arrive(live, 'bob@b.example', 'Endless', `<p>${mixed}`, 'Content-Type: text/html; charset=utf-8\r\n');
  await live.read('Endless');
  await live.until(
    (_page, length) => document.querySelector('.read-body')?.textContent.length === length,
    mixed.length,
  );

  const lines = `First\n\n> quoted\n>\n\n${'Some words. '.repeat(300)}\nLast`;
  await arrive(live, 'bob@b.example', 'Lines', lines.replaceAll('\n', '\r\n'));
  await live.read('Lines');
  const copied = await live.run(() => {
    getSelection()?.selectAllChildren(document.querySelector('.read-body') ?? document.body);
    return String(getSelection());
  });
  assert.equal(copied, lines);
});
