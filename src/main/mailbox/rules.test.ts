import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';

const BY_BOB = [{ field: 'from', op: 'address', value: 'bob@example.net' }];
const CONVERSATION = '<root@example.net>';

/** A mailbox that takes messages from bob, each an answer in the one conversation unless said otherwise. */
function setUp(t: TestContext) {
  const opened = testMailbox(t);
  const { mailbox } = opened;
  const { store } = mailbox;
  let uid = 0;
  const arrive = (
    details: Partial<Parameters<typeof store.putMessage>[0]> = {},
    raw = `message ${uid + 1}`,
  ): number => {
    uid += 1;
    const blobHash = store.putBlob(Buffer.from(raw));
    const place = { accountId: 1, folder: 'INBOX', uidvalidity: 1, uid, messageId: `<${uid}@example.net>` };
    const said = { fromAddr: 'bob@example.net', inReplyTo: CONVERSATION, blobHash, bodyComplete: true };
    store.putMessage({ ...place, ...said, ...details });
    return uid;
  };
  const starred = () => store.db.prepare('SELECT uid FROM messages WHERE starred = 1 ORDER BY uid').pluck().all();
  return { ...opened, arrive, starred };
}

test('a rule is rebuilt from whatever a page or a file sends, and never grows wider by it', (t) => {
  const { mailbox, lines } = testMailbox(t);
  const condition = { field: 'subject', op: 'contains', value: 'x'.repeat(250) };
  const plain = {
    id: 'r0',
    name: 'Rule',
    enabled: true,
    stop: false,
    when: [],
    accountId: null,
    match: 'all',
    then: [],
  };
  const cases: [object, object][] = [
    [{}, plain],
    [
      { id: 7, name: 'n'.repeat(130), enabled: false, stop: 1, accountId: '2', match: 'ANY' },
      { ...plain, id: '7', name: 'n'.repeat(120), enabled: false, stop: true, accountId: 2, match: 'any' },
    ],
    [
      { match: 'nay', accountId: 'none', when: Array(11).fill(condition) },
      { ...plain, accountId: 0, when: Array(10).fill({ ...condition, value: 'x'.repeat(200) }) },
    ],
    [
      { then: [{ action: 'move', folder: ' Archive ' }, { action: 'snooze', hours: '3' }, {}], when: [{}] },
      {
        ...plain,
        then: [{ action: 'move', folder: 'Archive' }, { action: 'snooze', hours: 3 }, { action: '' }],
        when: [{ field: '', op: '', value: '' }],
      },
    ],
  ];
  for (const [given, saved] of cases) {
    mailbox.setRules([given]);
    assert.deepEqual(mailbox.rules(), [saved]);
  }

  assert.deepEqual(mailbox.setRules(Array(250).fill({})), { count: 200 });
  assert.throws(() => mailbox.setRules([{}, null]), { code: 'BAD_RULES' });
  assert.equal(mailbox.rules().length, 200);
  mailbox.setRules([{ accountId: 1 }, { accountId: 2 }, {}]);
  assert.deepEqual(
    mailbox.rules(2).map(({ id }) => id),
    ['r1', 'r2'],
  );
  mailbox.setPref('rules', '{broken');
  assert.deepEqual([mailbox.rules(), lines.at(-1)], [[], 'rules config could not be read; treating as empty']);
});

test('a rule acts once on what arrives after it was switched on', (t) => {
  const { mailbox, arrive, starred } = setUp(t);
  const star = { id: 'star', when: BY_BOB, then: [{ action: 'star' }, { action: 'read' }] };
  arrive({ inReplyTo: null });
  mailbox.setRules([{ ...star, enabled: false }]);
  assert.deepEqual(mailbox.applyRules(1), { applied: 0, byRule: {} });

  mailbox.setRules([star]);
  const second = arrive({ inReplyTo: null });
  const trial = { since: Date.now() - 60_000 };
  assert.equal(mailbox.applyRules(2, trial).applied, 0);
  assert.deepEqual(mailbox.applyRules(1), { applied: 1, byRule: { star: 1 } });
  assert.deepEqual([mailbox.applyRules(1).applied, starred()], [0, [second]]);
  assert.equal(mailbox.applyRules(1, trial).applied, 2);
});

test('rules pass over old mail, bins, unfinished mail, and mail that another program filed elsewhere', (t) => {
  const { mailbox, arrive, starred } = setUp(t);
  mailbox.setRules([{ when: BY_BOB, then: [{ action: 'star' }] }]);
  const alone = { inReplyTo: null };
  const first = arrive(alone, 'the same bytes');
  mailbox.applyRules(1);
  mailbox.store.db.exec('UPDATE messages SET starred = 0');
  arrive({ ...alone, folder: 'Archive', messageId: '<elsewhere@example.net>' }, 'the same bytes');
  arrive({ ...alone, folder: 'INBOX.Trash' });
  arrive({ ...alone, folder: 'Junk E-mail' }, 'rescued');
  arrive({ ...alone, bodyComplete: false });
  arrive(alone);
  mailbox.store.db.exec('UPDATE messages SET fetched_at = 0 WHERE uid = (SELECT MAX(uid) FROM messages)');
  mailbox.applyRules(1);
  assert.deepEqual([first, starred()], [1, []]);

  const rescued = arrive(alone, 'rescued');
  mailbox.applyRules(1);
  assert.deepEqual(starred(), [rescued]);
});

test('a conversation owes a move once, until it is made or given up, and never holds up the others', async (t) => {
  const { mailbox, arrive, lines } = setUp(t);
  const filing = (folder: string, value: string) => ({
    id: folder,
    when: [{ field: 'subject', op: 'is', value }],
    then: [{ action: 'move', folder }],
  });
  mailbox.setRules([filing('Gone', 'a'), filing('Bob', 'b')]);
  for (const subject of ['a', 'a']) arrive({ subject });
  arrive({ subject: 'b', inReplyTo: null });
  assert.deepEqual(mailbox.applyRules(1), { applied: 2, byRule: { Gone: 1, Bob: 1 } });

  const asked: string[] = [];
  mailbox.moveThread = async (_account, _thread, folder) => {
    asked.push(folder);
    if (folder === 'Gone') throw new Error('There is no such folder.');
    return { moved: 1 };
  };
  // Two at once are one: the same move is never tried twice side by side.
  const drains = await Promise.all([mailbox.drainRuleActions(1), mailbox.drainRuleActions(1)]);
  assert.deepEqual(drains, Array(2).fill({ filed: 1, owed: 1, givenUp: 0 }));
  assert.deepEqual(asked, ['Gone', 'Bob']);
  for (let again = 2; again < 5; again += 1) await mailbox.drainRuleActions(1);
  assert.deepEqual(await mailbox.drainRuleActions(1), { filed: 0, owed: 0, givenUp: 1 });
  assert.equal(lines.at(-1), 'gave up filing a conversation into Gone: There is no such folder.');
  assert.deepEqual(await mailbox.drainRuleActions(1), { filed: 0, owed: 0, givenUp: 0 });
});

test('a rule is proposed for a sender whose mail is always Done, and for nobody who was ever answered', (t) => {
  const { mailbox, arrive } = setUp(t);
  for (let each = 0; each < 6; each += 1) {
    arrive({ fromAddr: 'news@example.net' });
    arrive({ fromAddr: 'bob@example.net' });
  }
  arrive({ fromAddr: 'ann@example.org', to: 'Bob <BOB@example.net>, cat@example.net' });
  mailbox.store.setDone({ accountId: 1, threadId: CONVERSATION, done: true });
  const proposals = mailbox.suggestions(1).map(({ when, enabled }) => [when[0]?.value, enabled]);
  assert.deepEqual(proposals, [['news@example.net', false]]);
  assert.deepEqual(mailbox.rules(), []);
});
