/*
 * Presses Send in a running mail program and checks what follows: hints that ask for a second
 * press, refusals, the bar that takes a message back, and what reaches the SMTP server. The tests
 * write through shared helpers, act inside the page with live.run and on the program behind it
 * with live.program.run, then wait for a visible sign before they compare. Queued mail leaves when
 * sendDue flushes the outbox with a later time, so no test sits out the undo window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { fill, storedDrafts, type, untilDrafts, write } from '../support/writing.ts';

/**
 * In this snapshot null means hidden and an empty string means shown without words. Only an
 * element's first child is read, so a button after the words stays out of the comparison.
 */
const look = (live: LivePage) =>
  live.run(({ $ }) => {
    const shown = (id: string) => ($(id).hidden ? null : ($(id).firstChild?.textContent ?? '').trim());
    return {
      open: !$('composer').hidden,
      note: shown('composer-note'),
      error: shown('composer-error'),
      bar: $('undo').hidden ? null : `${$('undo-text').textContent} [${$('undo-btn').textContent}]`,
      outbox: shown('outbox-line'),
    };
  });

const closed = (live: LivePage) => live.until(({ $ }) => $('composer').hidden);
const sendDue = (live: LivePage) =>
  live.program.run(async ({ frame }) => {
    // Later than any undo window.
    await frame.mailbox?.flushOutbox(1, { now: Date.now() + 20_000 });
    // Runs after the flush, since the draft of a message is expected to be gone only once that
    // message has left.
    frame.drafts?.reap();
  });

test('a message is queued once, taken back whole, and sent as it was written', async () => {
  await using live = await LivePage.withMail();
  const send = () => live.click('#c-send');
  await write(live);
  await fill(live, { 'c-to': '"Weber, Jonas" <jonas@contoso.example>', 'c-subject': '' });
  await live.click('#c-bcc-ask');
  await fill(live, { 'c-bcc': 'secret@example.org' });
  await type(live, 'See the attached plan.');
  await live.run(() => void document.execCommand('selectAll'));
  await live.run(({ composerEditor }) => composerEditor.run('bold'));

  await send();
  assert.equal((await look(live)).note, 'No subject. Press Send again to send without one.');
  await fill(live, { 'c-subject': 'Plan' });
  // After this the next press counts as a first one again. It stops at the attachment hint,
  // because the body says "attached" and no file is there.
  await live.run(({ disarmSend }) => disarmSend());
  await send();
  assert.equal((await look(live)).note, 'It mentions an attachment but has none. Send again to send.');
  // Twice in one breath, as a key that bounces does.
  await live.run(({ $ }) => {
    // Both events go out in one synchronous loop, so the second arrives before any awaited work of
    // the first can finish. The first also confirms the attachment hint, and the outbox must still
    // count 1.
    for (const _ of [1, 2])
      $('c-subject').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, bubbles: true }));
  });
  await closed(live);
  assert.deepEqual(await look(live), {
    open: false,
    note: null,
    error: null,
    bar: 'Sending: Plan [Take it back]',
    outbox: '1 waiting to send.',
  });

  await live.click('#undo-btn');
  await live.until(({ $ }) => !$('composer').hidden);
  // The booleans are hidden flags: false means the Bcc row is open again with its address, and the
  // two trues mean that the bar and the outbox line are gone.
  assert.deepEqual(
    await live.run(({ $ }) => [
      ...['c-to', 'c-bcc'].map((id) => $(id, HTMLTextAreaElement).value),
      $('c-subject', HTMLInputElement).value,
      $('c-bcc-row').hidden,
      $('c-body').innerHTML,
      $('undo').hidden,
      $('outbox-line').hidden,
    ]),
    [
      '"Weber, Jonas" <jonas@contoso.example>',
      'secret@example.org',
      'Plan',
      false,
      '<div><b>See the attached plan.</b></div>',
      true,
      true,
    ],
  );
  // The reopened message still mentions an attachment it lacks, so one press brings the hint and
  // the next one sends.
  await send();
  await send();
  await closed(live);
  await sendDue(live);
  const [message, ...others] = live.smtp.messages;
  // An empty rest proves that the copy taken back did not go out as well. The Bcc address belongs
  // among the recipients but, as checked below, not in the message text.
  assert.deepEqual([message?.to, others], [['jonas@contoso.example', 'secret@example.org'], []]);
  assert.match(String(message?.raw), /<b>See the attached plan\.<\/b>/);
  assert.doesNotMatch(String(message?.raw), /secret@/);
  await untilDrafts(live, []);

  // The bar goes while its press is on the way.
  await live.run(async ({ closeUndo, undoable, undoSend }) => {
    // The take-back starts before the bar closes and is awaited afterwards, so its answer finds no
    // bar. The message has already left through sendDue, and that failure must still reach the
    // alert.
    const pressed = undoable?.kind === 'send' && undoSend(undoable);
    closeUndo();
    await pressed;
  });
  assert.match(
    await live.run(({ $ }) => $('sync-alert').textContent),
    /Could not take that message back\..+already gone/s,
  );

  // At 17 the evening slot is still ahead and the bar names no day. At 18 it has come, so the
  // message moves to 6pm tomorrow.
  for (const [hour, bar] of [
    [17, 'Scheduled: Plan [Take it back]'],
    [18, 'Scheduled for tomorrow, 6pm: Plan [Take it back]'],
  ] as const) {
    await write(live);
    await fill(live, { 'c-to': 'bo@x.org', 'c-subject': 'Plan' });
    await live.run(({ $ }, given) => {
      // Replaces the hour for the whole page and is not put back. The second round overwrites it,
      // and nothing after the loop reads the clock.
      Date.prototype.getHours = () => given;
      $('c-when', HTMLSelectElement).value = 'tonight';
      $('c-send').click();
    }, hour);
    await closed(live);
    assert.equal((await look(live)).bar, bar);
  }
});

/** Attaches made-up files, as a paste does. */
const paste = (live: LivePage, count: number) =>
  live.run(async ({ attachPastedFiles }, many) => {
    await attachPastedFiles(Array.from({ length: many }, (_, index) => new File(['x'], `plan ${index}.txt`)));
  }, count);

test('what cannot be sent stays open with its reason, and nothing is queued', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await fill(live, { 'c-subject': 'Plans' });
  await paste(live, 21);
  assert.equal((await look(live)).error, 'Only the first 20 files were attached.');
  // The number is how many files are pasted before Send. 20 of the 21 pasted above were kept, so
  // the last case makes 20 + 1 = 21, and with a valid address the file limit is the reason left to
  // give.
  const cases: [to: string, files: number, refusal: string][] = [
    ['', 0, 'Please say who this is going to.'],
    ['nobody', 0, '"nobody" is not an email address. Check it before sending.'],
    ['bo@x.org', 1, 'You can attach up to 20 files at a time.'],
  ];
  for (const [to, files, refusal] of cases) {
    if (files > 0) await paste(live, files);
    await fill(live, { 'c-to': to });
    await live.click('#c-send');
    // A refused message leaves the composer open, so closed() would wait in vain. The end of
    // sending is the sign that the answer is in.
    await live.until(({ writing }) => !writing?.sending);
    assert.partialDeepStrictEqual(await look(live), { open: true, error: refusal, outbox: null });
  }
  // Somebody who is not to be seen on the screen gets nothing.
  await live.run(({ $ }) => {
    // Set from script, which fires no input event, so Send itself has to notice the address and
    // open the row.
    $('c-cc', HTMLTextAreaElement).value = 'carl@x.org';
    $('c-send').click();
  });
  assert.partialDeepStrictEqual(await look(live), { note: 'Check Cc and Bcc, then press Send again.', outbox: null });
  assert.deepEqual(await live.run(({ $ }) => $('c-cc-row').hidden), false);
  await live.click('#composer-discard');
  await live.click('#composer-discard');
  await untilDrafts(live, []);
});

test('what is still being pasted when Send is pressed goes with the message', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await fill(live, { 'c-to': 'bo@x.org', 'c-subject': 'Plan' });
  await live.run(({ $ }) => {
    $('c-body').focus();
    const [words, files] = [new DataTransfer(), new DataTransfer()];
    words.setData('text/html', '<b>pasted words</b>');
    files.items.add(new File(['x'], 'plan.txt'));
    for (const clipboardData of [words, files])
      $('c-body').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    // Clicked in the same run as both pastes with no await between them, so work they left for
    // later is still pending when Send begins.
    $('c-send').click();
  });
  await closed(live);
  await sendDue(live);
  assert.match(String(live.smtp.messages[0]?.raw), /<b>pasted words<\/b>.+plan\.txt/s);
});

test('a send touches only the composer it came from', async () => {
  await using live = await LivePage.withMail();
  await live.program.run(({ frame }) => {
    const mailbox = frame.mailbox as unknown as { send(...given: unknown[]): Promise<unknown> };
    // Bound before the replacement below, so the held call can still reach the real send.
    const send = mailbox.send.bind(mailbox);
    const waiting: (() => void)[] = [];
    // Kept on the program's global object because a later run has to find it. splice(0) empties
    // the list, so a call releases just the sends waiting at that moment.
    Object.assign(globalThis, { letGo: () => waiting.splice(0).map((go) => go()) });
    mailbox.send = async (...given) => {
      await new Promise<void>((go) => waiting.push(go));
      return send(...given);
    };
  });
  const letGo = () => live.program.run(() => (globalThis as unknown as { letGo(): void }).letGo());
  // The first send is held while a second message is opened and filled, and is let go last. Its
  // outcome therefore arrives while another message is on screen.
  const sendAndGoOn = async (to: string) => {
    await write(live);
    await fill(live, { 'c-to': to, 'c-subject': 'First' });
    await type(live, 'first words');
    await live.click('#c-send');
    await write(live);
    await fill(live, { 'c-subject': 'Second' });
    await type(live, 'second words');
    await letGo();
  };
  await sendAndGoOn('bo@x.org');
  await live.until(({ $ }) => !$('undo').hidden);
  assert.deepEqual(
    await live.run(({ $ }) => [$('composer').hidden, $('c-subject', HTMLInputElement).value, $('c-body').textContent]),
    [false, 'Second', 'second words'],
  );
  await live.run(({ closeComposer }) => closeComposer());
  const kept = async () => (await storedDrafts(live)).map(({ state, text }) => [state, text]);
  // Waits for the texts first, then compares states. The queued message keeps its draft as
  // handed-off because the outbox is not flushed in this test.
  await untilDrafts(live, ['first words', 'second words']);
  assert.deepEqual(await kept(), [
    ['handed-off', 'first words'],
    ['open', 'second words'],
  ]);

  // Not an address, so this send fails after its composer has given way to the next. The reason
  // belongs in the alert, and the second composer must show no error.
  await sendAndGoOn('nobody');
  await live.until(({ $ }) => !$('sync-alert').hidden);
  assert.equal(
    await live.run(({ $ }) => $('sync-alert-text').textContent),
    'Your message was not sent. It is in Drafts.',
  );
  assert.equal((await look(live)).error, null);
  // The refused message is kept beside its successor, and the two drafts of the first round are
  // still there.
  await untilDrafts(live, ['first words', 'second words', 'first words', 'second words']);
});
