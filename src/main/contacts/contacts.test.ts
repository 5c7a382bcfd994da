import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Store } from '@veltrane/desktop-core';
import { TemporaryStore } from '../../../packages/desktop-core/src/store/temporary-store.ts';
import type { ContactInput } from '../../bridge/operations/address-book.ts';
import { Contacts } from './index.ts';

const ANN = [
  'BEGIN:VCARD',
  'VERSION:3.0',
  'UID:ann',
  'N:van der Berg;Ann;Mary;;',
  'FN:Ann van der Berg',
  'ORG:Acme',
  'NOTE:likes tea',
  'BDAY:1980-02-29',
  'TEL;TYPE=work:020 7946 0958',
  'END:VCARD',
  '',
].join('\r\n');

function receive(store: Store, accountId: number, from: string, to = '', cc = '', folder = 'INBOX'): void {
  const uid = (store.sql('SELECT COUNT(*) FROM messages').pluck().get() as number) + 1;
  const [toList, ccList] = [to, cc].map((list) => (list ? [list] : []));
  store.putMessage({ accountId, folder, uidvalidity: 1, uid, fromAddr: from, to: toList, cc: ccList });
}

test('editing one thing about a person keeps everything else, also what only their card says', async (t) => {
  const { store } = new TemporaryStore(t);
  const contacts = new Contacts({ store });
  await contacts.importText(null, ANN);
  const [ann] = contacts.find('').people;
  assert.ok(ann);
  const edit = (changes: Partial<ContactInput>) => {
    const held = contacts.get(ann.id);
    assert.ok(held);
    contacts.save({ id: ann.id, fullName: held.display_name, fields: held.fields, ...changes });
    const { first_name, last_name, organisation, note } = contacts.get(ann.id) ?? held;
    return [first_name, last_name, organisation, note];
  };
  assert.deepEqual(edit({ title: 'Baker' }), ['Ann', 'van der Berg', 'Acme', 'likes tea']);
  assert.deepEqual(edit({ organisation: '' }), ['Ann', 'van der Berg', null, 'likes tea']);
  // Telephones show these two and not the whole name.
  assert.deepEqual(edit({ fullName: 'Ann van den Berg' }).slice(0, 2), ['Ann', 'van den Berg']);
  assert.deepEqual(edit({ fullName: 'Anna van den Berg' }).slice(0, 2), ['Anna', 'van den Berg']);
  assert.deepEqual(edit({ fullName: 'Joan Bell' }).slice(0, 2), ['Joan', 'Bell']);
  const text = await contacts.exportText();
  for (const line of ['N:Bell;Joan;Mary;;', 'BDAY:1980-02-29', 'TITLE:Baker', 'TEL;TYPE=work:020 7946 0958']) {
    assert.ok(text.includes(`${line}\r\n`), line);
  }
});

test('the people of a mailbox are added once, by name, and never the person or a machine', async (t) => {
  const { store } = new TemporaryStore(t);
  const contacts = new Contacts({ store });
  const [own, other] = [store.addAccount('me@a.test'), store.addAccount('office@a.test')];
  store.addAlias({ accountId: other, address: 'Sales@a.test', name: '' });
  receive(store, own, 'ann@b.test', 'me@a.test, stranger@b.test');
  receive(store, own, 'Ann Bell <Ann@b.test>', 'me@a.test');
  receive(store, own, 'Sales <sales@a.test>', '"Young, Zoe" <zoe@b.test>, ann@b.test', 'Me <me@a.test>, kim@b.test');
  receive(store, own, 'Shop <no-reply@shop.test>');
  receive(store, own, 'Prince <prince@spam.test>', '', '', 'Junk');
  receive(store, other, 'elsewhere@b.test');
  const fill = () => contacts.seedFromMail(own, null, { isSetAside: (folder) => folder === 'Junk' });
  const names = () => contacts.find('').people.map((person) => person.display_name);

  assert.deepEqual(await fill(), { added: 3, considered: 3 });
  assert.deepEqual(names(), ['Ann Bell', 'kim@b.test', 'Young, Zoe']);
  const [zoe] = contacts.find('zoe').people;
  assert.deepEqual([zoe?.first_name, zoe?.last_name], ['Zoe', 'Young']);

  // Her address is another one now, and what was written about her is not lost to the old one.
  const [ann] = contacts.find('ann').people;
  const fields = [{ kind: 'email' as const, label: null, value: 'Ann@new.test' }];
  contacts.save({ id: ann?.id ?? null, fullName: 'Ann Bell', note: 'moved in May', fields });
  contacts.save({ id: null, fullName: 'Lee', fields: [{ kind: 'email', label: null, value: 'LEE@b.test' }] });
  receive(store, own, 'lee@b.test');
  assert.deepEqual(await fill(), { added: 0, considered: 4 });
  assert.deepEqual([contacts.get(ann?.id ?? 0)?.note, names().length], ['moved in May', 4]);
});
