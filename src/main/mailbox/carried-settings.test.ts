import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';
import type { AutoSettings } from './away.ts';

const off: AutoSettings = {
  ooo: { enabled: false, since: 0, message: '', from: '', to: '', perSenderMs: 1, maxPerHour: 1 },
  forward: { enabled: false, since: 0, to: '', maxPerHour: 1 },
};

test('a setup file brings settings, and neither starts nor redirects mail that the program sends by itself', (t) => {
  const { mailbox } = testMailbox(t);
  mailbox.autoSettings = () => off;
  mailbox.setPref('rules_seen:1', '9');
  const file = { signature: 'Ann', displayName: '', fwdEnabled: 'TRUE', oooEnabled: '0', fwdTo: 'a@x.test' };
  const others = { oooMessage: 'Away', rulesSeen: '1', depth: 400, unknown: 'x' };

  assert.deepEqual(mailbox.applyMailboxSettings(1, { ...file, ...others }), { applied: 4, keptOff: ['fwdEnabled'] });
  const carried = { signature: 'Ann', displayName: '', oooMessage: 'Away', fwdTo: 'a@x.test' };
  assert.deepEqual(mailbox.mailboxSettings(1), carried);

  mailbox.autoSettings = () => ({ ooo: { ...off.ooo, enabled: true }, forward: { ...off.forward, enabled: true } });
  const stranger = { fwdTo: 'thief@x.test', oooMessage: 'Buy now', oooTo: '2099-01-01', signature: 'Bob' };
  assert.equal(mailbox.applyMailboxSettings(1, stranger).applied, 1);
  assert.deepEqual(mailbox.mailboxSettings(1), { ...carried, signature: 'Bob' });
  mailbox.setMuted(1, 'since');
  mailbox.applyMailboxSettings(1, { muted: '["then"]' });
  assert.deepEqual([...mailbox.muted(1)], ['then', 'since']);
  assert.deepEqual(mailbox.applyMailboxSettings(1, ['x']), { applied: 0, keptOff: [] });
});
