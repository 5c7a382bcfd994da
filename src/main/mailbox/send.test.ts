/*
 * Follows messages from the queue to the mail server and the copy in Sent, against test SMTP and
 * IMAP servers. Sending puts a row in the outbox with the time it falls due, and a flush hands
 * over what is due. With undoMs at 0 a message is due at once, so a test can flush straight away.
 * A test sets smtp.react to answer a step with an error line, or with undefined to let it pass,
 * and then reads the outbox states and the messages that arrived.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { OutboxInvite } from '@veltrane/desktop-core';
import { sendingMailbox } from '../../../test/support/mailbox.ts';
import { composedMessage } from '../../bridge/operations/drafts.ts';
import { sendComposed, takeBack } from '../drafts/handover.ts';
import { Drafts } from '../drafts/index.ts';
import * as attach from '../files/attach.ts';
import { type PlainConfig, saveConfig } from './config.ts';

const OWN = 'ann@example.org';
const HOUR_MS = 3_600_000;

async function setUp(t: TestContext, config: PlainConfig = {}) {
  const opened = await sendingMailbox(t, config);
  // Reads the outbox afresh on each call, so an assertion sees what the latest flush left behind.
  const states = () => opened.mailbox.outbox(1).map(({ state }) => state);
  return { ...opened, states };
}

test('everybody gets the message, and nobody learns who was blind-copied', async (t) => {
  const { mailbox, smtp, imap } = await setUp(t);
  mailbox.setDisplayName(1, 'Doe, Ann');
  const to = ['"Roe, Bob" <BOB@x.test>', 'c@x.test'];
  // The empty pieces around the commas in bcc must be dropped, or the whole send would be refused
  // for a bad address. The comma inside the quoted name must not split that recipient in two.
  const request = { to: to.join(', '), bcc: ' ,d@x.test,', subject: 'Hi', text: 'words', html: '<div>words</div>' };
  const queued = await mailbox.send(1, { ...request, undoMs: 0 });
  assert.partialDeepStrictEqual(queued, { to, subject: 'Hi', scheduled: false });

  assert.partialDeepStrictEqual(await mailbox.flushOutbox(1), { sent: 1, failed: 0, remaining: 0 });
  const [message, ...others] = smtp.messages;
  // The envelope holds bare, lower-case addresses and includes the blind copy, while the To header
  // below keeps the names and the spelling as typed.
  assert.deepEqual([message?.from, message?.to, others], [OWN, ['bob@x.test', 'c@x.test', 'd@x.test'], []]);
  const raw = message?.raw.toString() ?? '';
  assert.match(raw, /^From: "Doe, Ann" <ann@example\.org>\r$/m);
  assert.match(raw, /^To: "Roe, Bob" <BOB@x\.test>, c@x\.test\r$/m);
  // The html says no more than the plain text does, so no HTML part is expected either.
  assert.doesNotMatch(raw, /^bcc|d@x\.test|text\/html/im);
  // The filed copy must be the very bytes that were sent, not a second build of the message.
  assert.deepEqual(imap.folder('Sent').messages[0]?.raw, message?.raw);
});

test('a message waits for its time, and one whose time has passed for nothing', async (t) => {
  const { mailbox } = await setUp(t);
  const now = Date.now();
  // Each row holds the options, whether the message counts as scheduled, and the wait in
  // milliseconds. Without options the undo window of 12 seconds applies; a sendAt overrides
  // undoMs; a sendAt in the past still counts as scheduled but is due at once.
  const waits: [object, boolean, number][] = [
    [{}, false, 12_000],
    [{ sendAt: now + HOUR_MS, undoMs: 5 }, true, HOUR_MS],
    [{ sendAt: now - HOUR_MS }, true, 0],
  ];
  for (const [when, scheduled, wait] of waits) {
    const queued = await mailbox.send(1, { to: 'b@x.test', text: '', ...when });
    assert.equal(queued.scheduled, scheduled);
    // Each send reads the clock later than now was taken, hence the tolerance of two seconds.
    assert.ok(Math.abs(queued.sendAfter - now - wait) < 2000, `${queued.sendAfter - now}`);
    // Filed under the time at which it leaves, in everybody's list.
    const written = /^Date: (.*)\r$/m.exec(String(mailbox.store.rawOf(queued.id)))?.[1] ?? '';
    // The undo window does not move the Date header: an unscheduled message leaves after 12
    // seconds but is dated 0 seconds from now. One scheduled an hour ahead is dated an hour ahead.
    assert.ok(Math.abs(Date.parse(written) - now - (scheduled ? wait : 0)) < 2000, written);
  }
});

test('a refused message says why and is not queued', async (t) => {
  const { mailbox } = await setUp(t);
  const request = { to: 'b@x.test', text: 'words' };
  // Each entry spoils one part of a valid request. A cc alone does not make up for an empty to,
  // and bad addresses from to and bcc are named in one message. The 21 unknown ids are refused for
  // their number, so the count is checked before the files are looked up.
  const refusals: [object, string][] = [
    [{ to: ' , ', cc: 'c@x.test' }, 'Please say who this is going to.'],
    [{ to: 'Bob' }, '"Bob" is not an email address. Check it before sending.'],
    [{ to: 'Bob bob@x.test' }, '"Bob bob@x.test" is not an email address. Check it before sending.'],
    [{ to: 'a, b@x.test', bcc: 'b@c@d.test' }, 'These are not email addresses: "a", "b@c@d.test".'],
    [{ aliasId: 7 }, 'The address this was going to be sent from is no longer set up on this mailbox.'],
    [{ attachmentIds: Array(21).fill('x') }, 'You can attach up to 20 files at a time.'],
    [{ attachmentIds: ['x'] }, 'One of the attachments is no longer available. Please add it again.'],
  ];
  for (const [wrong, message] of refusals) await assert.rejects(mailbox.send(1, { ...request, ...wrong }), { message });
  await assert.rejects(mailbox.send(9, request), { code: 'NO_ACCOUNT' });
  // Read after all the refusals, so a row left behind by any one of them for this account would
  // show here.
  assert.deepEqual(mailbox.outbox(1), []);
});

test('a reply taken back gives every word and file back, and can be until it has gone', async (t) => {
  const { mailbox, smtp } = await setUp(t);
  const { store } = mailbox;
  const drafts = new Drafts({ store, attachments: attach, sessionId: 'this run' });
  const alias = mailbox.addAlias(1, 'sales@example.org', 'Sales');
  const file = attach.adoptBytes({ filename: 'plan.txt', bytes: Buffer.from('the plan') });
  const onScreen = {
    aliasId: alias.ok ? alias.id : null,
    to: 'b@x.test',
    bcc: 'd@x.test',
    subject: 'Re: Plan',
    text: 'bold',
    html: '<b>bold</b>',
    inReplyTo: '<1@x>',
    references: '<0@x> <1@x>',
    threadId: '<0@x>',
    attachmentIds: [file.id],
  };
  drafts.begin({ accountId: 1, page: 1, kind: 'reply' });
  const send = (changes: object = {}) =>
    sendComposed(drafts, mailbox, { accountId: 1, page: 1, message: composedMessage({ ...onScreen, ...changes }) });
  // The file's bytes are asked for as well, because the test compares them with the original once
  // the message is taken back.
  const heldDraft = (id: number | null) => store.getDraft({ accountId: 1, id: id ?? 0, withAttachmentBytes: true });

  // Turning the rejection into a value gives access to its detail. The draft id in it shows that
  // the text was saved as typed, though its addresses cannot be used.
  const refusal = await send({ to: 'a, b@c@d.test' }).catch((failure) => failure);
  assert.equal(refusal.code, 'BAD_RECIPIENT');
  assert.partialDeepStrictEqual(heldDraft(refusal.detail.draftId), { state: 'open', to_addrs: 'a, b@c@d.test' });
  const tooMany = { attachmentIds: Array(25).fill(file.id) };
  await assert.rejects(send(tooMany), { message: 'You can attach up to 20 files at a time.' });
  assert.deepEqual(mailbox.outbox(1), []);

  const first = await send();
  // No flush has run since the send, so the message can still be withdrawn. It returns to the same
  // draft that the refused attempt saved, not to a new one.
  const back = takeBack(drafts, mailbox, { accountId: 1, outboxId: first.id });
  assert.deepEqual(back, { cancelled: true, reason: null, draftId: refusal.detail.draftId });
  const draft = heldDraft(back.draftId);
  assert.partialDeepStrictEqual(draft, {
    state: 'open',
    kind: 'reply',
    alias_id: onScreen.aliasId,
    to_addrs: 'b@x.test',
    bcc_addrs: 'd@x.test',
    subject: 'Re: Plan',
    body_text: 'bold',
    body_html: '<b>bold</b>',
    in_reply_to: '<1@x>',
    refs: '<0@x> <1@x>',
    thread_id: '<0@x>',
  });
  assert.deepEqual(draft?.attachments[0]?.bytes, Buffer.from('the plan'));

  // The second send names its files by the ids that come with the reopened draft, as the composer
  // would after loading it.
  const { attachments } = drafts.begin({ accountId: 1, page: 1, draftId: back.draftId });
  const second = await send({ attachmentIds: attachments.map(({ id }) => id) });
  // Passing the message's own due time as now makes it due without waiting out the undo window.
  assert.partialDeepStrictEqual(await mailbox.flushOutbox(1, { now: second.sendAfter }), { sent: 1 });
  assert.deepEqual(takeBack(drafts, mailbox, { accountId: 1, outboxId: second.id }), {
    cancelled: false,
    reason: 'That message has already gone to your mail server.',
    draftId: null,
  });
  const [message] = smtp.messages;
  // The alias shows in the From header only; the envelope sender remains the mailbox's own
  // address.
  assert.deepEqual([message?.from, message?.to], [OWN, ['b@x.test', 'd@x.test']]);
  assert.match(message?.raw.toString() ?? '', /^From: Sales <sales@example\.org>\r$/m);
});

test('two flushes at once are one, so that a message in flight is not sent again', async (t) => {
  const { mailbox, smtp, states } = await setUp(t);
  await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
  const joined: Promise<unknown>[] = [];
  // Starts a second flush from inside the first, while the server is about to answer for the
  // message. That is the moment at which a separate flush could send it twice.
  smtp.react = ({ at }) => {
    if (at === 'answer') joined.push(mailbox.flushOutbox(1));
    return undefined;
  };
  const summary = await mailbox.flushOutbox(1);
  // The second call must get the first one's summary. A single entry in joined also shows that the
  // server reached its answer once.
  assert.deepEqual(await Promise.all(joined), [summary]);
  assert.deepEqual([smtp.messages.length, states()], [1, ['sent']]);
});

test('what was sent is held in one place, also where Sent is new or not among the chosen folders', async (t) => {
  const { mailbox, imap, smtp } = await setUp(t);
  // Leaves the first folder alone on the server, so Sent does not exist there when the first
  // message goes.
  imap.folders.splice(1);
  mailbox.setSyncedFolders(1, ['INBOX']);
  // Once a message is sent, its outbox row must have given up its bytes and its recipients, blind
  // copies included. Otherwise the mail would be held twice.
  const kept = () =>
    mailbox.store.sql('SELECT length(raw) > 0 AS raw, envelope FROM outbox WHERE state = ?').all('sent') as object[];
  const held = (subject: string) => mailbox.store.search({ accountId: 1, query: subject, limit: 9 }).length;
  const arrives = async (subject: string) => {
    // The handler is in place before the message is queued, so its call cannot be missed. Waiting
    // for it along with the sync and the flush keeps the count from being taken too early.
    const { promise, resolve } = Promise.withResolvers<number>();
    mailbox.onSent = resolve;
    await mailbox.send(1, { to: 'b@x.test', bcc: 'd@x.test', text: '', subject, undoMs: 0 });
    // A fetch is under way, and the connection is its own.
    imap.when(/^EXAMINE/, { delayMs: 300 }, 1);
    await Promise.all([mailbox.sync(1), mailbox.flushOutbox(1), promise]);
    return held(subject);
  };
  // Exactly 1: the copy filed by sending and the one a sync may fetch must not both turn up in a
  // search.
  assert.equal(await arrives('first'), 1);
  assert.deepEqual(mailbox.syncedFolders(1), ['INBOX', 'Sent']);
  // With Sent no longer chosen, the message delivered there by other means must stay unfetched,
  // while the one sent from here is still found once.
  mailbox.setSyncedFolders(1, ['INBOX']);
  imap.deliver('Sent', 'Subject: elsewhere\r\n\r\n');
  assert.equal(await arrives('second'), 1);
  assert.equal(held('elsewhere'), 0);
  assert.deepEqual(kept(), Array(2).fill({ raw: 0, envelope: '[]' }));
  assert.equal(smtp.messages.length, 2);
});

test('the calendar hears of an invitation that never leaves, and of one that is tried again', async (t) => {
  const { mailbox, smtp, states, lines } = await setUp(t);
  const heard: string[] = [];
  mailbox.onAbandoned = ({ eventId }) => heard.push(`${eventId} never left`);
  mailbox.onResent = ({ eventId }) => heard.push(`${eventId} leaves again`);
  const invite = (eventId: number): OutboxInvite => ({
    eventId,
    sequence: 1,
    when: null,
    rescheduled: false,
    undo: { sequence: null, when: null, answers: [] },
  });
  const queue = async (eventId: number) =>
    (await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0, invite: invite(eventId) })).id;

  const first = await queue(1);
  // A message still waiting cannot be retried, and account 2 cannot cancel what belongs to account
  // 1. Neither attempt may reach the calendar.
  assert.equal((await mailbox.retrySend(1, first)).queued, false);
  assert.equal(mailbox.cancelSend(2, first).cancelled, false);
  assert.deepEqual(heard, []);
  assert.equal(mailbox.cancelSend(1, first).cancelled, true);

  const second = await queue(2);
  // A 550 is final, so the flush fails the message and the calendar hears that it never left. The
  // first retry announces it again and meets the same refusal; the second announces it and
  // succeeds. That gives the pair in again twice over.
  smtp.react = ({ at }) => (at === 'recipient' ? '550 5.1.1 No such user' : undefined);
  await mailbox.flushOutbox(1);
  assert.deepEqual(await mailbox.retrySend(1, second), { queued: true, sent: 0 });
  smtp.react = () => undefined;
  assert.deepEqual(await mailbox.retrySend(1, second), { queued: true, sent: 1 });
  const again = ['2 never left', '2 leaves again'];
  // Taking the entries out with splice empties the list, so the check after the loop sees only
  // what event 3 caused.
  assert.deepEqual(heard.splice(0), ['1 never left', ...again, ...again]);

  for (const outcome of ['discard', 'resend'] as const) {
    const id = await queue(3);
    // Claiming the message and marking it unknown leaves it as if the connection broke before the
    // server's answer was known. No other message is waiting, so the claim takes the one just
    // queued.
    mailbox.store.claimNextSend({ accountId: 1 });
    mailbox.store.markSendUnknown({ id });
    assert.deepEqual(await mailbox.resolveUnknown(1, id, outcome), { settled: true });
  }
  // Between them the two outcomes report event 3 as abandoned once and leave one more sent message
  // beside that of event 2.
  assert.deepEqual([heard, states()], [['3 never left'], ['sent', 'sent']]);

  // A listener that throws must not undo the cancelling: the caller still gets its result, and the
  // failure ends up in the log.
  mailbox.onAbandoned = () => {
    throw new Error('The calendar is closed.');
  };
  assert.equal(mailbox.cancelSend(1, await queue(4)).cancelled, true);
  assert.equal(lines.at(-1), 'could not put back what an invitation had claimed: The calendar is closed.');
});

test('a key that ended early costs nothing, an ended sign-in gives the message up, a missing password lets it wait', async (t) => {
  const { mailbox, keyring, smtp, states } = await setUp(t, { auth: 'microsoft' });
  // Renewing hands these out in order, and the server turns away any key that starts with "ended".
  // The first is refused, the second works, and the message goes within one flush without counting
  // as failed.
  const keys = ['ended early', 'fresh'];
  let key = '';
  const renew = async () => {
    key = keys.shift() ?? '';
    return { accessToken: key, refreshToken: '', expiresAt: Date.now() + HOUR_MS };
  };
  mailbox.microsoft = { renew, signIn: () => Promise.reject(new Error('Nobody asked.')) };
  smtp.react = ({ at }) =>
    at === 'sign-in' && key.startsWith('ended') ? '535 5.7.3 Authentication unsuccessful' : undefined;
  await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
  assert.partialDeepStrictEqual(await mailbox.flushOutbox(1), { sent: 1, failed: 0 });

  // Forgets the key that still works, so that the next flush has to renew and meets the ended
  // ones.
  mailbox.microsoftKeys.drop(1);
  keys.push('ended', 'ended as well', 'fresh');
  const { id } = await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
  await mailbox.flushOutbox(1);
  // After two refused keys the message is given up, not tried with a third: "fresh" is still in
  // the list, and the retry below uses it.
  assert.deepEqual([states(), keys], [['sent', 'failed'], ['fresh']]);
  assert.deepEqual(await mailbox.retrySend(1, id), { queued: true, sent: 1 });
  assert.equal(smtp.messages.length, 2);

  // A sign-in that has ended does not come back by itself.
  mailbox.microsoftKeys.drop(1);
  mailbox.microsoft.renew = () => Promise.reject(Object.assign(new Error('Sign in.'), { code: 'MS_SIGN_IN_AGAIN' }));
  await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
  await mailbox.flushOutbox(1);
  assert.partialDeepStrictEqual(mailbox.outbox(1)[2], { state: 'failed', last_error: 'Sign in.' });

  saveConfig(mailbox, 1, { host: 'imap.example.org' });
  // Without a readable password the message stays queued with the reason noted, whereas the ended
  // sign-in above made it fail.
  keyring.works = false;
  await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
  await mailbox.flushOutbox(1);
  assert.partialDeepStrictEqual(mailbox.outbox(1)[3], {
    state: 'queued',
    last_error: 'We do not have a saved password for this mailbox. Please add it again.',
  });
});

test('what waits goes once its cause is mended, but for what the server itself put off', async (t) => {
  const { mailbox, smtp, states } = await setUp(t, { host: 'imap.example.org' });
  const queue = (subject: string) => mailbox.send(1, { to: 'b@x.test', text: '', subject, undoMs: 0 });
  // Tells for each message whether it is due by now; a failed attempt that may be repeated moves
  // the time further ahead.
  const isSoon = () => mailbox.outbox(1).map(({ send_after }) => send_after <= Date.now());
  const works = mailbox.connectSmtp;
  const offline = Object.assign(new Error('No network.'), { code: 'ENETUNREACH' });
  await queue('without a network');
  mailbox.connectSmtp = () => Promise.reject(offline);
  await mailbox.flushOutbox(1);
  mailbox.connectSmtp = works;
  // A 451 is a temporary refusal, so this message stays queued like the one that found no network,
  // but for a reason that lies with the server.
  smtp.react = ({ at }) => (at === 'recipient' ? '451 4.7.1 Greylisted' : undefined);
  await queue('put off');
  await mailbox.flushOutbox(1);
  await mailbox.send(1, { to: 'b@x.test', text: '', sendAt: Date.now() + HOUR_MS });
  smtp.react = () => undefined;
  assert.deepEqual(isSoon(), [false, false, false]);

  // The message is expected to leave without a flush from the test, hence the polling. The flush
  // afterwards joins one still under way, so the states are settled when they are read.
  const gone = async (count: number) => {
    while (smtp.messages.length < count) await pause(10);
    await mailbox.flushOutbox(1);
  };
  // A sync that works shows that the network is back, which brings forward the first message but
  // not the one the server put off.
  await mailbox.sync(1);
  await gone(1);
  assert.deepEqual(states(), ['sent', 'queued', 'queued']);
  // A new password releases the put-off message too. The one scheduled for an hour ahead keeps its
  // time in both cases.
  await mailbox.changePassword(1, 'new');
  await gone(2);
  assert.deepEqual(states(), ['sent', 'sent', 'queued']);
});

test('a message goes while the copy of the one before waits for a server that hangs', async (t) => {
  const { mailbox, smtp, imap } = await setUp(t);
  // Holds up the IMAP sign-in for a minute, so that filing the first copy in Sent is still pending
  // when the second message is due.
  imap.when(/^(LOGIN|AUTHENTICATE)/, { delayMs: 60_000 });
  for (const count of [1, 2]) {
    await mailbox.send(1, { to: 'b@x.test', text: '', undoMs: 0 });
    // Not awaited, since the flush may hang on that copy; the empty catch keeps a late failure
    // from surfacing as an unhandled rejection.
    mailbox.flushOutbox(1).catch(() => {});
    while (smtp.messages.length < count) await pause(10);
  }
  // The second copy must not open a sign-in of its own while the first is still waiting for an
  // answer.
  assert.equal(imap.commands.filter((command) => /^(LOGIN|AUTHENTICATE)/.test(command)).length, 1);
});
