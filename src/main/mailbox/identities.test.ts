import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { identityFor } from './identities.ts';

test('an address signs off like its mailbox until it has words of its own, which may be none', (t) => {
  const { mailbox } = testMailbox(t);
  const added = mailbox.addAlias(1, 'sales@example.org', 'Sales');
  assert.ok(added.ok);
  const alias = () => {
    const { signature, ownSignature } = mailbox.identities(1)[1] ?? {};
    return [signature, ownSignature];
  };
  assert.deepEqual(mailbox.setSignature(1, `${'n'.repeat(1995)}${' '.repeat(15)}`), { length: 1995 });
  mailbox.setSignature(1, 'Ann\n\n');
  assert.deepEqual(alias(), ['Ann', false]);
  mailbox.setSignature(1, '', added.id);
  assert.deepEqual(alias(), ['', true]);
  mailbox.clearSignature(1, added.id);
  assert.deepEqual(alias(), ['Ann', false]);
});

test('a message is from the address that was shown, or from none', (t) => {
  const { mailbox } = testMailbox(t);
  const added = mailbox.addAlias(1, 'sales@example.org', 'Sales');
  assert.ok(added.ok);
  assert.equal(mailbox.identities(1)[0]?.name, null);
  assert.deepEqual(mailbox.setDisplayName(1, ' Ann\r\nLee '), { name: 'Ann Lee' });
  assert.deepEqual(identityFor(mailbox, 1, null), { address: 'ann@example.org', name: 'Ann Lee' });
  assert.deepEqual(identityFor(mailbox, 1, added.id), { address: 'sales@example.org', name: 'Sales' });

  mailbox.setSignature(1, 'Sales', added.id);
  assert.deepEqual(mailbox.removeAlias(1, added.id), { ok: true });
  assert.equal(mailbox.hasOwnSignature(1, added.id), false);
  assert.throws(() => identityFor(mailbox, 1, added.id), { code: 'NO_ALIAS' });
});
