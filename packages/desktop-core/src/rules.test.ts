/*
 * Runs rule planning and rule suggestion against fixed input. The planning tests share one
 * message, `facts`, and build rules through `rule`, whose defaults each test overrides where it
 * matters. The suggestion test makes up rows of handled mail per sender and compares the reasons
 * given, in order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Rule } from './records.ts';
import { planRules, type RuleFacts, suggestRules } from './rules.ts';

const facts: RuleFacts = {
  from: 'Eva <eva@shop.example>',
  to: 'me@home.example, "Lind, Bo" <bo@work.example>',
  cc: 'list@club.example',
  subject: 'Your Invoice 7',
  preview: 'Thank you',
  listUnsubscribe: true,
};

function rule(fields: Partial<Rule>): Rule {
  const then = [{ action: 'star' }];
  return { id: 'r', name: '', enabled: true, stop: false, accountId: null, match: 'all', when: [], then, ...fields };
}

/**
 * Months count from 0, so this is 31 January at 22:00 local time; the next morning falls in
 * February.
 */
const now = new Date(2024, 0, 31, 22).getTime();

test('a condition matches what it says and nothing that merely resembles it', () => {
  const cases: [field: string, op: string, value: string, matches: boolean][] = [
    ['from', 'domain', 'shop.example', true],
    ['from', 'domain', '@Shop.example', true],
    ['from', 'domain', 'hop.example', false],
    ['from', 'address', 'EVA@shop.example', true],
    ['from', 'address', 'va@shop.example', false],
    ['from', 'is', 'eva@shop.example', true],
    ['from', 'starts', 'eva <', true],
    ['to', 'is', 'lind, bo', true],
    ['to', 'address', 'bo@work.example', true],
    ['to', 'ends', '@club.example', true],
    ['subject', 'contains', 'invoice', true],
    ['subject', 'is', 'invoice', false],
    ['body', 'starts', 'thank', true],
    ['list', 'is', 'yes', true],
    ['subject', 'contains', ' ', false],
    ['subject', 'like', 'invoice', false],
    ['size', 'contains', '7', false],
  ];
  for (const [field, op, value, matches] of cases) {
    // The default `then` holds one star, so a match plans exactly one action and a miss none.
    const { actions } = planRules([rule({ when: [{ field, op, value }] })], facts, { now });
    assert.equal(actions.length === 1, matches, `${field} ${op} ${value}`);
  }
  assert.deepEqual(planRules([rule({}), rule({ match: 'any' })], facts, { now }).actions, []);
});

test('the first rule that asks for an action gives it, and a stopping rule ends the walk', () => {
  const when = [{ field: 'subject', op: 'contains', value: 'invoice' }];
  const rules = [
    rule({ id: 'a', when, then: [{ action: 'move' }, { action: 'snooze' }] }),
    rule({
      id: 'b',
      when,
      then: [
        { action: 'move', folder: 'Bills' },
        { action: 'snooze', hours: 2 },
      ],
      stop: true,
    }),
    rule({ id: 'c', when }),
  ];
  // Rule a's move names no folder and plans nothing, which leaves the move to b. Its snooze comes
  // first, so b's two hours lose. Rule c would add a star, but b stops the walk.
  assert.deepEqual(planRules(rules, facts, { now }).actions, [
    { action: 'snooze', by: 'a', until: new Date(2024, 1, 1, 9).getTime() },
    { action: 'move', by: 'b', folder: 'Bills' },
  ]);
});

test('a rule is proposed for a habit, never for somebody who gets answers', () => {
  const rows = (from: string, done: number, open: number, repliedTo: 0 | 1 = 0) =>
    Array.from({ length: done + open }, (_, index) => ({ from, doneAt: index < done ? 1 : null, repliedTo }));
  // 18 of 20 is exactly the nine tenths needed, while 8 of 9 is about 0.89 and falls short. Four
  // messages are too few, and a reply rules out the friend despite 30 Done.
  const proposals = suggestRules([
    ...rows('five@a.example', 5, 0),
    ...rows('often@a.example', 18, 2),
    ...rows('four@a.example', 4, 0),
    ...rows('unsure@a.example', 8, 1),
    ...rows('friend@a.example', 30, 0, 1),
  ]);
  assert.deepEqual(
    proposals.map((proposal) => proposal.reason),
    [
      'You marked 18 of the last 20 emails from often@a.example Done.',
      'You marked 5 of the last 5 emails from five@a.example Done.',
    ],
  );
  assert.equal(proposals[0]?.enabled, false);
});
