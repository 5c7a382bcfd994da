import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AutoMessage, autoHeaders, shouldAutoReply, shouldForward } from './automatic-mail.ts';

const person: AutoMessage = {
  from: 'Eva <eva@a.example>',
  to: 'Me <ME@home.example>',
  cc: null,
  subject: 'Hi',
  headers: { 'auto-submitted': 'no' },
};
const self = ['me@home.example'];
const now = 10_000;

function replies(message: Partial<AutoMessage>, lastAt: number | null = null, sent = 0): boolean {
  const settings = { enabled: true, message: '', from: '', to: '', perSenderMs: 1000, maxPerHour: 20 };
  const ledger = { lastRepliedTo: () => (lastAt === null ? null : { at: lastAt }), sentInLastHour: () => sent };
  return shouldAutoReply({ message: { ...person, ...message }, self, now, settings, ledger }).send;
}

test('only a person who wrote to this mailbox gets an automatic reply, and not twice', () => {
  assert.equal(replies({}), true);
  assert.equal(replies({ to: 'x@a.example', cc: ['me@home.example'] }), true);
  assert.equal(replies({}, now - 1000), true);

  const refused: Partial<AutoMessage>[] = [
    { headers: { 'Auto-Submitted': 'auto-generated' } },
    { headers: { 'Return-Path': '<>' } },
    { headers: { Precedence: 'list' } },
    { headers: { 'list-id': '<a>' } },
    { headers: autoHeaders('reply') },
    { calendarMethod: 'REPLY' },
    { from: 'me@home.example' },
    { from: null },
    { from: 'MAILER-DAEMON@a.example' },
    { from: 'Shop <orders.no-reply@a.example>' },
    { to: 'everybody@a.example' },
  ];
  for (const message of refused) assert.equal(replies(message), false, JSON.stringify(message));
  assert.equal(replies({}, now - 999), false);
  assert.equal(replies({}, null, 20), false);
});

test('everything but automatic mail is forwarded, never to an address of this program', () => {
  const forwards = (to: string, headers: Record<string, string>, sent = 0) =>
    shouldForward({
      message: { ...person, headers },
      self,
      to,
      now,
      settings: { enabled: true, to, maxPerHour: 60 },
      ledger: { sentInLastHour: () => sent },
      ownAddresses: ['me@home.example', 'other@home.example'],
    }).send;
  assert.equal(forwards('x@a.example', { 'list-unsubscribe': '<https://a.example>' }), true);
  assert.equal(forwards('x@a.example', autoHeaders('forward')), false);
  assert.equal(forwards('x@a.example', { 'return-path': '<eva@a.example>' }), true);
  assert.equal(forwards('x@a.example', { 'return-path': '<>' }), false);
  assert.equal(forwards('x@a.example', { 'return-path': '<MAILER-DAEMON>' }), false);
  assert.equal(forwards('Other@home.example', {}), false);
  assert.equal(forwards(' ', {}), false);
  assert.equal(forwards('x@a.example', {}, 60), false);
});
