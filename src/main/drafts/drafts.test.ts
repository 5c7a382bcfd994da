import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import { type ComposedMessage, type DraftSnapshot, draftOperations } from '../../bridge/operations/drafts.ts';
import * as attach from '../files/attach.ts';
import type { SendQueued, SendRequest } from '../mailbox/send.ts';
import { sendComposed, takeBack } from './handover.ts';
import { Drafts } from './index.ts';

const accountId = 1;
const MAIN = 11;
const OTHER_WINDOW = 12;

function prepare(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const computer = new TemporaryStore(t);
  const troubles: string[] = [];
  const run = (sessionId: string) =>
    new Drafts({
      store: computer.store,
      attachments: attach,
      sessionId,
      notify: (trouble) => troubles.push(trouble.saving ? 'saved' : trouble.message),
    });
  return { computer, drafts: run('first run'), run, troubles, wait: (ms: number) => t.mock.timers.tick(ms) };
}

const [, shapeOf] = draftOperations.saveDraft;
const typed = (words: Partial<DraftSnapshot>): DraftSnapshot => shapeOf(words);

/** Queues as the mailbox does, once `building` has run. */
const mailbox = (computer: TemporaryStore, building = () => {}) => ({
  async send(account: number, { draft, subject = '' }: SendRequest): Promise<SendQueued> {
    await null;
    building();
    const message = { accountId: account, messageId: '<a@b>', raw: Buffer.from('raw') };
    const queued = computer.store.promoteDraft({ ...message, id: draft?.id ?? 0, expectRev: draft?.rev ?? 0 });
    return { ...queued, messageId: '<a@b>', to: [], subject, scheduled: false };
  },
  cancelSend: (account: number, id: number) => ({
    cancelled: computer.store.cancelSend({ accountId: account, id }),
    reason: null,
  }),
});

const message = (words: Partial<ComposedMessage>): ComposedMessage => {
  const { kind, bodyText: text, bodyHtml: html, ...rest } = typed({});
  return { ...rest, text, html, sendAt: null, ...words };
};

test('typing that a crash cut off is offered at two starts and stays in Drafts', (t) => {
  const { computer, drafts, run, wait } = prepare(t);
  const { token } = drafts.begin({ accountId, page: MAIN, signature: '-- Ann' });
  drafts.save({ accountId, token, snapshot: typed({ bodyText: '-- Ann' }) });
  wait(5000);
  assert.equal(drafts.counts({ accountId }).open, 0, 'a sign-off alone is no message');
  // The first words are on disk with the answer, which names their row.
  const first = drafts.save({ accountId, token, snapshot: typed({ bodyText: 'Dear' }) });
  assert.deepEqual(
    drafts.list({ accountId }).map(({ id, snippet }) => [id, snippet]),
    [[first.id, 'Dear']],
  );
  drafts.save({ accountId, token, snapshot: typed({ bodyText: 'Dear Bob\n-- Ann' }) });
  wait(500);

  computer.reopen();
  const offered = () =>
    run('later')
      .recovered({ accountId })
      .map(({ snippet }) => snippet);
  assert.deepEqual([offered(), offered(), offered()], [['Dear Bob\n-- Ann'], ['Dear Bob\n-- Ann'], []]);
  assert.equal(run('later').list({ accountId }).length, 1);
});

test('a page that dies or loads again is offered what it held, and takes nothing from another window', (t) => {
  const { drafts } = prepare(t);
  const { token } = drafts.begin({ accountId, page: MAIN });
  drafts.save({ accountId, token, snapshot: typed({ subject: 'unsaved' }) });
  drafts.pageGone(MAIN);
  assert.equal(drafts.save({ accountId, token, snapshot: typed({}) }).bound, false);
  const [lost] = drafts.recovered({ accountId });
  assert.equal(lost?.subject, 'unsaved');

  const reopened = drafts.begin({ accountId, page: OTHER_WINDOW, draftId: lost?.id });
  drafts.pageGone(MAIN);
  assert.deepEqual(drafts.recovered({ accountId }), []);
  const snapshot = typed({ subject: 'goes on' });
  assert.equal(drafts.save({ accountId, token: reopened.token, snapshot }).bound, true);
});

test('a composer that another window took over has had its last write and can change nothing', (t) => {
  const { drafts } = prepare(t);
  const first = drafts.begin({ accountId, page: MAIN });
  const { id } = drafts.save({ accountId, token: first.token, snapshot: typed({ subject: 'one' }) });
  const second = drafts.begin({ accountId, page: OTHER_WINDOW });
  drafts.save({ accountId, token: second.token, snapshot: typed({ subject: 'two' }) });

  const refused = { id, rev: 0, bound: false };
  assert.deepEqual(drafts.save({ accountId, token: first.token, snapshot: typed({ subject: 'late' }) }), refused);
  assert.equal(drafts.closeActive({ token: first.token }), null);
  assert.equal(drafts.closeActive({ page: MAIN }), null);
  assert.equal(typeof drafts.closeActive({ token: second.token }), 'number');
  const subjects = drafts.list({ accountId }).map(({ subject }) => subject);
  assert.deepEqual(subjects.sort(), ['one', 'two']);
});

const REPLY = {
  aliasId: 7,
  to: 'Bob <bob@example.org>',
  cc: 'c@example.org',
  bcc: 'secret@example.org',
  subject: 'Re: x',
  inReplyTo: '<x@y>',
  references: '<w@y> <x@y>',
  threadId: 'thread',
};

test('a draft opened and closed untouched keeps every field and file', (t) => {
  const { drafts } = prepare(t);
  const file = attach.adoptBytes({ filename: 'a.txt', mime: 'text/plain', bytes: Buffer.from('file') });
  const { token } = drafts.begin({ accountId, page: MAIN });
  drafts.save({ accountId, token, snapshot: typed({ ...REPLY, kind: 'reply', attachmentIds: [file.id] }) });
  const id = drafts.closeActive();
  assert.ok(id);

  const content = () => {
    const row = drafts.store.getDraft({ accountId, id, withAttachmentBytes: true });
    const { rev, updated_at, prev_body_html, session_id, ...rest } = row ?? assert.fail();
    return rest;
  };
  const before = content();
  const { draft, attachments } = drafts.begin({ accountId, page: MAIN, draftId: id });
  assert.deepEqual(draft, {
    ...REPLY,
    bodyText: '',
    bodyHtml: null,
    id,
    rev: draft?.rev,
    forkedFrom: null,
    updatedAt: draft?.updatedAt,
  });
  assert.deepEqual(
    attachments.map(({ name, size }) => [name, size]),
    [['a.txt', 4]],
  );
  drafts.closeActive();
  assert.deepEqual(content(), before);

  // The last file was taken away.
  const again = drafts.begin({ accountId, page: MAIN, draftId: id });
  drafts.save({ accountId, token: again.token, snapshot: typed({ subject: 'x' }) });
  drafts.shutdown();
  assert.deepEqual(content().attachments, []);
  assert.throws(
    () => drafts.begin({ accountId: 2, page: MAIN, draftId: id }),
    /^Error: That draft is no longer there\.$/,
  );
});

test('a draft thrown away can be put back whole for thirty seconds, and is nowhere on disk', (t) => {
  const { computer, drafts, wait } = prepare(t);
  const file = attach.adoptBytes({ filename: 'a.txt', bytes: Buffer.from('content of the file') });
  const { token } = drafts.begin({ accountId, page: MAIN });
  const snapshot = typed({ ...REPLY, bodyText: 'words to be forgotten', attachmentIds: [file.id] });
  drafts.save({ accountId, token, snapshot });
  const id = drafts.closeActive() ?? 0;
  const before = computer.store.getDraft({ accountId, id, withAttachmentBytes: true });
  drafts.begin({ accountId, page: MAIN, draftId: id });

  assert.deepEqual(drafts.discard({ accountId, id }), { discarded: true, subject: 'Re: x', id });
  wait(29_000);
  assert.deepEqual(drafts.list({ accountId }), [], 'the composer writes it no more');
  for (const words of ['words to be forgotten', 'content of the file', 'secret@example.org']) {
    assert.equal(computer.holdsOnDisk(words), false, words);
  }
  assert.deepEqual(drafts.restore({ accountId: 2 }), { restored: false });
  const { restored, id: newId } = drafts.restore({ accountId });
  const after = computer.store.getDraft({ accountId, id: newId ?? 0, withAttachmentBytes: true });
  assert.equal(restored, true);
  assert.deepEqual({ ...after, id, rev: 1, updated_at: 0 }, { ...before, rev: 1, updated_at: 0 });

  drafts.discard({ accountId, id: newId ?? 0 });
  wait(20_000);
  const other = drafts.save({
    accountId,
    token: drafts.begin({ accountId, page: OTHER_WINDOW }).token,
    snapshot: typed({ subject: 'from another window' }),
  });
  drafts.discard({ accountId, id: other.id ?? 0, page: OTHER_WINDOW });
  wait(10_000);
  assert.deepEqual(drafts.restore({ accountId }), { restored: false });
  assert.equal(drafts.restore({ accountId, page: OTHER_WINDOW }).restored, true);
  assert.deepEqual(
    drafts.list({ accountId }).map(({ subject }) => subject),
    ['from another window'],
  );
});

test('what was sent comes back with "Take it back", a reply as a reply', async (t) => {
  const { computer, drafts } = prepare(t);
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-drafts-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'a.txt');
  writeFileSync(path, 'as the draft was written');
  const attachmentIds = attach.adopt([path]).map(({ id }) => id);
  const { token } = drafts.begin({ accountId, page: MAIN, kind: 'reply' });
  drafts.save({ accountId, token, snapshot: typed({ ...REPLY, kind: 'reply', attachmentIds }) });
  writeFileSync(path, 'as it was sent');
  const sent = message({ ...REPLY, text: 'last words', html: '<b>last words</b>', attachmentIds });
  const { id: outboxId } = await sendComposed(drafts, mailbox(computer), { accountId, page: MAIN, message: sent });
  assert.equal(drafts.counts({ accountId }).open, 0);

  const { cancelled, draftId } = takeBack(drafts, mailbox(computer), { accountId, outboxId });
  assert.equal(cancelled, true);
  const { draft, attachments } = drafts.begin({ accountId, page: MAIN, draftId });
  const { id, rev, updatedAt, forkedFrom, ...words } = draft ?? assert.fail();
  assert.deepEqual(words, { ...REPLY, bodyText: 'last words', bodyHtml: '<b>last words</b>' });
  assert.equal(computer.store.getDraft({ accountId, id })?.kind, 'reply');
  assert.equal(String(attach.resolve(attachments.map((chip) => chip.id))[0]?.content), 'as it was sent');
  assert.equal(takeBack(drafts, mailbox(computer), { accountId, outboxId }).draftId, null);
});

test('a refused send names the draft that holds the words', async (t) => {
  const { computer, drafts } = prepare(t);
  const { token } = drafts.begin({ accountId, page: MAIN });
  const sent = message({ subject: 'to nobody' });
  const failing = { send: () => Promise.reject(new Error('No.')) };
  const refusal = await sendComposed(drafts, failing, { accountId, page: MAIN, message: sent }).catch((error) => error);
  const [draft] = drafts.list({ accountId });
  assert.deepEqual([refusal.message, refusal.detail], ['No.', { draftId: draft?.id, rev: 1 }]);

  // Words typed while the message is being built are in neither message: it is not sent without them.
  const typing = mailbox(computer, () => {
    drafts.save({ accountId, token, snapshot: typed({ subject: 'to nobody', bodyText: 'wait' }) });
  });
  await assert.rejects(sendComposed(drafts, typing, { accountId, page: MAIN, message: sent }), {
    code: 'DRAFT_CHANGED',
  });
  await sendComposed(drafts, mailbox(computer), { accountId, page: MAIN, message: sent });
  assert.equal(drafts.counts({ accountId }).open, 0);
});

test('a send leaves alone what another window is writing', async (t) => {
  const { computer, drafts } = prepare(t);
  const first = drafts.begin({ accountId, page: MAIN, kind: 'forward' });
  drafts.save({ accountId, token: first.token, snapshot: typed({ kind: 'forward', subject: 'one' }) });
  const second = drafts.begin({ accountId, page: OTHER_WINDOW });
  drafts.save({ accountId, token: second.token, snapshot: typed({ subject: 'two' }) });
  drafts.flush();

  const failing = { send: () => Promise.reject(new Error('No.')) };
  const ask = { accountId, page: MAIN, message: message({ subject: 'one, finished' }) };
  await assert.rejects(sendComposed(drafts, failing, ask));
  const { id: outboxId } = await sendComposed(drafts, mailbox(computer), ask);
  assert.deepEqual(
    drafts.list({ accountId }).map(({ subject }) => subject),
    ['two'],
    'no copy of the sent message stays in Drafts',
  );
  assert.equal(drafts.save({ accountId, token: second.token, snapshot: typed({ subject: 'two!' }) }).bound, true);
  const { draftId } = takeBack(drafts, mailbox(computer), { accountId, outboxId });
  const row = computer.store.getDraft({ accountId, id: draftId ?? 0 });
  assert.deepEqual([row?.subject, row?.kind], ['one, finished', 'forward']);

  // The window that took over has opened the very draft that the first one still shows.
  const third = drafts.begin({ accountId, page: MAIN, draftId });
  drafts.begin({ accountId, page: OTHER_WINDOW, draftId: third.id });
  await sendComposed(drafts, mailbox(computer), ask);
  assert.equal(drafts.closeActive(), third.id);
  assert.equal(computer.store.getDraft({ accountId, id: third.id ?? 0 })?.state, 'open');
});

test('a draft that stands open in two windows loses the words of neither, and is sent by one press', async (t) => {
  const { computer, drafts } = prepare(t);
  const first = drafts.begin({ accountId, page: MAIN });
  const { id } = drafts.save({ accountId, token: first.token, snapshot: typed({ subject: 'one' }) });
  const second = drafts.begin({ accountId, page: OTHER_WINDOW, draftId: id });
  drafts.save({ accountId, token: second.token, snapshot: typed({ subject: 'one, two' }) });

  // The first window goes on with what it shows.
  const again = drafts.begin({ accountId, page: MAIN, draftId: id, goesOn: true });
  let own = drafts.save({ accountId, token: again.token, snapshot: typed({ subject: 'one, three' }) });
  drafts.flush();
  const subjects = () => drafts.list({ accountId }).map(({ subject }) => subject);
  assert.deepEqual(subjects().sort(), ['one, three', 'one, two']);

  // The other window takes over, and the draft is thrown away there.
  drafts.begin({ accountId, page: OTHER_WINDOW });
  drafts.discard({ accountId, id: own.id ?? 0 });
  const { token } = drafts.begin({ accountId, page: MAIN, draftId: own.id, goesOn: true });
  own = drafts.save({ accountId, token, snapshot: typed({ subject: 'one, three' }) });
  assert.deepEqual(subjects().sort(), ['one, three', 'one, two']);

  drafts.begin({ accountId, page: OTHER_WINDOW, draftId: own.id });
  const thrownAway = drafts.discard({ accountId, id: own.id ?? 0, page: MAIN });
  assert.equal(thrownAway.discarded, false, 'the other window is writing it');
  await sendComposed(drafts, mailbox(computer), { accountId, page: OTHER_WINDOW, message: message({}) });
  computer.store.db.exec("UPDATE outbox SET state = 'sent'");
  drafts.reap();
  const ask = { accountId, page: MAIN, message: message({ subject: 'one, three' }) };
  await assert.rejects(sendComposed(drafts, mailbox(computer), ask), { code: 'SENT_ELSEWHERE' });
  await sendComposed(drafts, mailbox(computer), ask);
});

test('a draft that is becoming a message cannot be opened: what is typed into it would be lost', async (t) => {
  const { computer, drafts } = prepare(t);
  const { token } = drafts.begin({ accountId, page: MAIN });
  const { id } = drafts.save({ accountId, token, snapshot: typed({ subject: 'one' }) });
  const open = () => drafts.begin({ accountId, page: OTHER_WINDOW, draftId: id });
  const ask = { accountId, page: MAIN, message: message({ subject: 'one' }) };
  await sendComposed(
    drafts,
    mailbox(computer, () => assert.throws(open, /being sent/)),
    ask,
  );
  const { draftId } = takeBack(drafts, mailbox(computer), { accountId, outboxId: 1 });
  assert.deepEqual([draftId, open().draft?.subject], [id, 'one']);
});

test('words that could not be written are told, and tried again when nobody holds them any more', (t) => {
  const { computer, drafts, troubles, wait } = prepare(t);
  const subjects = () => drafts.list({ accountId }).map(({ subject }) => subject);
  const type = (page: number, subject: string) => {
    const { token } = drafts.begin({ accountId, page });
    drafts.save({ accountId, token, snapshot: typed({ subject }) });
  };
  computer.store.db.pragma('query_only = ON');
  type(MAIN, 'taken over');
  type(OTHER_WINDOW, 'page died');
  drafts.pageGone(OTHER_WINDOW);
  type(MAIN, 'on screen');
  wait(30_000);
  assert.match(troubles.at(-1) ?? '', /^Mail is not allowed to write there\./);
  assert.deepEqual(subjects(), []);
  computer.store.db.pragma('query_only = OFF');
  wait(10_000);
  assert.deepEqual(subjects().sort(), ['on screen', 'page died', 'taken over']);
  assert.equal(troubles.at(-1), 'saved');
  const told = troubles.length;
  wait(60_000);
  assert.equal(troubles.length, told);
});

test('two windows that write in turn while nothing can be written leave one draft each', (t) => {
  const { computer, drafts, wait } = prepare(t);
  const { id: draftId } = drafts.save({
    accountId,
    token: drafts.begin({ accountId, page: MAIN }).token,
    snapshot: typed({ subject: 'old' }),
  });
  computer.store.db.pragma('query_only = ON');
  for (const [page, subject, draft] of [
    [MAIN, 'old, more', draftId],
    [OTHER_WINDOW, 'new', null],
    [MAIN, 'old, and more', draftId],
    [OTHER_WINDOW, 'new, more', null],
  ] as const) {
    const { token } = drafts.begin({ accountId, page, draftId: draft, goesOn: true });
    drafts.save({ accountId, token, snapshot: typed({ subject }) });
  }
  computer.store.db.pragma('query_only = OFF');
  wait(10_000);
  const subjects = drafts.list({ accountId }).map(({ subject }) => subject);
  assert.deepEqual(subjects.sort(), ['new, more', 'old, and more']);
});
