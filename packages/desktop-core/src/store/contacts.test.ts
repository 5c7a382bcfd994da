/*
 * Runs the contact book through the store: searching, sorting, saving, merging, grouping, and
 * reading and writing vCards. Each test gets a fresh store from openBook and adds people with its
 * put helper, which fills in the book and an empty field list. The later tests pass text through
 * an import and look at the people that come out. In the second store of the export test, what was
 * written is read back and compared with its source.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ContactField } from '../records.ts';
import type { PutContact } from './contacts.ts';
import type { Store } from './index.ts';
import { TemporaryStore } from './temporary-store.ts';

const email = (value: string): ContactField => ({ kind: 'email', label: null, value });

/**
 * Uses the first book the new store already has. `more` is spread last, so a test can replace the
 * empty field list or give a uid.
 */
function openBook(t: TestContext) {
  const { store } = new TemporaryStore(t);
  const bookId = store.contactBooks()[0]?.id ?? 0;
  const put = (fullName: string, more: Partial<PutContact> = {}) =>
    store.putContact({ bookId, fullName, fields: [], ...more });
  return { store, bookId, put };
}

test('a person is found by name, company or address, whatever the capitals, and by plain text only', (t) => {
  const { store, bookId, put } = openBook(t);
  // The capitals include an umlaut, which folding of ASCII letters alone would miss, and the
  // company holds a percent sign for the search below.
  put('Jörg MÜLLER', { organisation: '100% Wool', fields: [email('jm@example.org')] });
  put('Ann Bell', { fields: [email('Ann@Example.org')] });
  // As a LIKE wildcard, % would find both people and so would _. Taken as plain text, % finds the
  // one company that contains it and _ finds nobody. An empty term finds everyone.
  for (const [term, count] of [
    ['müller', 1],
    ['wool', 1],
    ['ann@e', 1],
    ['example', 2],
    ['%', 1],
    ['_', 0],
    ['', 2],
  ] as const) {
    // With a limit of 1 the list is cut, while total still counts every match.
    const { people, total } = store.findContacts({ term, limit: 1 });
    assert.deepEqual([people.length, total], [Math.min(count, 1), count], term);
  }
  assert.equal(store.findContacts({ term: '', bookId: bookId + 1, limit: 1 }).total, 0);
});

test('each order is the one asked for', (t) => {
  const { store, put } = openBook(t);
  const names = (order: string) =>
    store.findContacts({ term: '', limit: 10, order }).people.map((person) => person.display_name);
  // She has no separate last name, yet the surname order below has to place her.
  const ann = put('Ann Young', { organisation: 'Mill' });
  put('Émile Abel', { firstName: 'Émile', lastName: 'Abel' });
  put('Zoe Carter', { firstName: 'Zoe', lastName: 'Unmarried', organisation: 'Acme' });
  // The same uid makes this a change to Ann and not a second Ann, and it puts her at the top of
  // the "changed" order.
  put('Ann Young', { uid: store.getContact(ann)?.uid, organisation: 'Mill', note: 'changed' });
  // É sorts with E. By plain code point it would come after Z.
  assert.deepEqual(names('name'), ['Ann Young', 'Émile Abel', 'Zoe Carter']);
  assert.deepEqual(names('surname'), ['Émile Abel', 'Zoe Carter', 'Ann Young']);
  // Those with a company come first, by its name; Émile has none and goes last.
  assert.deepEqual(names('company'), ['Zoe Carter', 'Ann Young', 'Émile Abel']);
  assert.deepEqual(names('changed'), ['Ann Young', 'Zoe Carter', 'Émile Abel']);
  // An order that isn't known gives the same list as "name", and the text never reaches the
  // database as a statement.
  assert.deepEqual(names('; DROP TABLE contacts'), names('name'));
});

test('saving by uid replaces the person whole, and a nameless one is called by what is known', (t) => {
  const { store, put } = openBook(t);
  const id = put('Ann', { uid: 'a', note: 'old', fields: [email('one@example.org'), email('two@example.org')] });
  // The same uid gives the same id. Unlike a put of an event, this one keeps nothing that was left
  // unsaid.
  assert.equal(put('', { uid: 'a', fields: [{ kind: 'tel', label: 'Work', value: '123' }] }), id);
  const person = store.getContact(id);
  // With an empty name, the phone number is what remains to call the person by, and the old note
  // is gone.
  assert.deepEqual([person?.display_name, person?.note], ['123', null]);
  assert.deepEqual(person?.fields, [{ kind: 'tel', label: 'Work', value: '123' }]);
});

test('merging keeps the chosen name and brings everything else across', (t) => {
  const { store, bookId, put } = openBook(t);
  const kept = put('Annie', { fields: [email('ann@example.org')], note: 'met in May' });
  const other = put('Ann Bell', {
    organisation: 'Acme',
    note: 'likes tea',
    raw: 'BEGIN:VCARD\r\nEND:VCARD\r\n',
    fields: [email('ANN@example.org'), { kind: 'tel', label: null, value: '123' }],
  });
  const third = put('A. Bell', { raw: 'BEGIN:VCARD\r\nX-A:1\r\nEND:VCARD\r\n', fields: [email('ann@example.org')] });
  const friends = store.putContactGroup({ bookId, name: 'Friends', memberIds: [other] });
  // Addresses are compared without regard to capitals and reported in small letters.
  assert.deepEqual(store.duplicateContacts({}), [{ address: 'ann@example.org', ids: [kept, other, third] }]);

  // The kept person is also in the list of those to merge and is passed over, so three ids make
  // two merges. Two of the cards carry raw text and one is counted as lost.
  assert.deepEqual(store.mergeContacts(kept, [other, third, kept]), { merged: 2, added: 2, cardsLost: 1 });
  const person = store.getContact(kept);
  // The name stays, the missing company is filled in, and the notes are joined with a blank line
  // between them. Three spellings of one address end as a single field next to the phone number.
  assert.deepEqual(
    [person?.display_name, person?.organisation, person?.note, person?.fields.length],
    ['Annie', 'Acme', 'met in May\n\nlikes tea', 2],
  );
  assert.deepEqual(store.groupsFor(kept), [{ id: friends, name: 'Friends' }]);
  assert.deepEqual([store.getContact(other), store.duplicateContacts({})], [null, []]);
  // A target that no longer exists is refused, and the person who was to be merged into it must
  // still be there afterwards.
  assert.throws(() => store.mergeContacts(other, [kept]), { code: 'NO_CONTACT' });
  assert.ok(store.getContact(kept));
});

test('a group keeps its members through a rename, and its people outlive it', (t) => {
  const { store, bookId, put } = openBook(t);
  const ann = put('Ann');
  // No contact has the id 999; it is passed over, and the group counts one member below.
  const id = store.putContactGroup({ bookId, name: 'Old', memberIds: [ann, 999] });
  const uid = store.contactGroups(bookId)[0]?.uid;
  // Without memberIds the members stay as they are. The empty list further down is what removes
  // them.
  assert.equal(store.putContactGroup({ bookId, uid, name: 'New' }), id);
  assert.deepEqual(store.contactGroups(bookId), [{ id, uid, name: 'New', members: 1 }]);
  assert.equal(store.addToContactGroup(id, ann), false);
  assert.equal(store.removeFromContactGroup(id, ann), true);
  assert.equal(store.addToContactGroup(id, ann), true);
  store.putContactGroup({ bookId, uid, name: 'New', memberIds: [] });
  assert.deepEqual(store.groupMembers(id), []);
  assert.equal(store.removeContactGroup(id), true);
  assert.ok(store.getContact(ann));
});

test('a file imported again adds nobody, and an export read elsewhere gives the same people', async (t) => {
  const { store, bookId, put } = openBook(t);
  // The second card has neither a UID nor a formatted name, yet importing it again must find the
  // same person.
  const file = [
    'BEGIN:VCARD\nVERSION:3.0\nUID:1\nN:Bell;Ann;;;\nFN:Ann Bell\nORG:Acme;Research\nBDAY:1980-02-29\nEND:VCARD\n',
    'BEGIN:VCARD\nVERSION:2.1\nN:Young\nTEL;CELL:123\nEND:VCARD\n',
  ].join('');
  assert.deepEqual(await store.importVcards(bookId, file), { found: 2, added: 2, updated: 0 });
  assert.deepEqual(await store.importVcards(bookId, file), { found: 2, added: 0, updated: 2 });
  // Semicolons and commas separate values in a vCard, so these have to be escaped on the way out
  // and restored on the way in.
  put('Typed; by hand', { fields: [{ kind: 'adr', label: 'Home', value: '1 High St, London' }] });

  const exported = await store.exportVcards(null);
  const { store: elsewhere, bookId: book } = openBook(t);
  assert.deepEqual(await elsewhere.importVcards(book, exported), { found: 3, added: 3, updated: 0 });
  // The raw card is blanked because a person typed in by hand had none before the export.
  const plain = (from: Store) =>
    from.findContacts({ term: '', limit: 10 }).people.map((p) => ({ ...p, raw_vcard: null }));
  assert.deepEqual(plain(elsewhere), plain(store));
  // Exporting what was imported gives the same text to the letter, so nothing drifts from one
  // round to the next.
  assert.equal(await elsewhere.exportVcards(null), exported);
});

test('a newer card brings what changed there, and undoes nothing that was changed here', async (t) => {
  const { store, bookId, put } = openBook(t);
  const card = (...lines: string[]) => `BEGIN:VCARD\nVERSION:3.0\nUID:ann\n${lines.join('\n')}\nEND:VCARD\n`;
  const first = card('FN:Ann Bell', 'N:Bell;Ann', 'ORG:Acme', 'TITLE:Baker', 'TEL:1', 'TEL:2', 'EMAIL:ann@example.org');
  await store.importVcards(bookId, first);
  const [ann] = store.findContacts({ term: '', limit: 1 }).people;
  // The fields come in the order of the card: 1, 2, then the address. The gap passes over number
  // 2, which is the one deleted here.
  const [one, , address] = ann?.fields ?? [];
  assert.ok(ann && one && address);
  // The raw card is handed back with the save, so what was last imported stays known. The title
  // differs from that card and the company doesn't.
  const here = { uid: 'ann', raw: store.getContact(ann.id)?.raw_vcard, organisation: 'Acme', title: 'Chief baker' };
  const work: ContactField = { ...address, label: 'Work' };
  put('Ann Bell', { ...here, note: 'likes tea', fields: [one, work, { kind: 'tel', label: null, value: '3' }] });

  // The first card again brings no news. The second changes the name and company, drops number 1
  // and adds number 4, while title, number 2 and address stand as they did.
  for (const file of [
    first,
    card('FN:Ann Carter', 'ORG:Mill', 'TITLE:Baker', 'TEL:2', 'TEL:4', 'EMAIL:ann@example.org'),
  ]) {
    await store.importVcards(bookId, file);
    const now = store.getContact(ann.id);
    const numbers = now?.fields.map(({ label, value }) => label ?? value);
    const isFirst = file === first;
    // After the second card, 1 is gone because it went there, and 2 stays away because it was
    // deleted here, although the card still lists it. The typed 3 stays and 4 arrives. "Work"
    // stands for the address, whose label was set here.
    assert.deepEqual(
      [now?.display_name, now?.organisation, now?.title, now?.note, numbers],
      [
        ...(isFirst ? ['Ann Bell', 'Acme'] : ['Ann Carter', 'Mill']),
        ...['Chief baker', 'likes tea', isFirst ? ['1', 'Work', '3'] : ['Work', '3', '4']],
      ],
    );
  }
});

test('of a large file with photographs, every card is read whole', async (t) => {
  const { store, bookId } = openBook(t);
  // A folded line starts with a space that belongs to the fold and not to the data. Each is 75
  // characters long with its line end, so a photograph takes 75,000.
  const photo = ` ${'QUJD'.repeat(18)}\r\n`.repeat(1000);
  // Cards 0, 9, 18, 27 and 36 carry the photograph. The phone number comes after it, so it is lost
  // if the long value isn't read to its proper end.
  const cards = Array.from(
    { length: 40 },
    (_, index) =>
      `BEGIN:VCARD\r\nFN:Zoë ${index}\r\nPHOTO;ENCODING=b:\r\n${index % 9 ? '' : photo}TEL:1\r\nEND:VCARD\r\n\r\n`,
  );
  const text = `\ufeff${cards.join('')}`;
  // The same text in two encodings, told apart by the byte order mark at its start.
  for (const file of [Buffer.from(text), Buffer.from(text, 'utf16le')]) {
    const shares: number[] = [];
    const { found } = await store.importVcards(bookId, file, (share) => shares.push(share));
    // Progress is reported several times along the way and ends at exactly 1.
    assert.deepEqual([found, shares.at(-1), shares.length > 3], [40, 1, true]);
  }
  const { people } = store.findContacts({ term: 'Zoë', limit: 99 });
  // Forty and not eighty: the second file found the people of the first. Each has the phone number
  // as the single field.
  assert.deepEqual([people.length, people.every(({ fields }) => fields.length === 1)], [40, true]);
});
