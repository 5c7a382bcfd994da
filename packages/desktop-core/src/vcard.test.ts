import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readVcards, writeVcard } from './vcard.ts';
import { vcardText } from './vcard-lines.ts';

const card = (...lines: string[]) => ['BEGIN:VCARD', ...lines, 'END:VCARD', ''].join('\r\n');

/** What a card reads as, without what every card has. */
function read(text: string) {
  const [person] = readVcards(text);
  assert.ok(person);
  return person;
}

/** The card as it leaves again, with lines joined. */
function roundTrip(text: string, changes: Partial<Parameters<typeof writeVcard>[0]> = {}): string {
  const { uid, fullName, firstName, lastName, organisation, title, note, raw, fields } = read(text);
  const row = {
    id: 1,
    book_id: 1,
    uid: uid ?? '',
    display_name: fullName,
    first_name: firstName ?? null,
    last_name: lastName ?? null,
    organisation: organisation ?? null,
    title: title ?? null,
    note: note ?? null,
    raw_vcard: raw ?? null,
    fields,
    ...changes,
  };
  return writeVcard(row).replaceAll('\r\n ', '');
}

const OLD_PHONE = card(
  'VERSION:2.1',
  'N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=4D=C3=BC=6C=6C=65=72;=4A=C3=B6=72=67;;;',
  'FN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:J=C3=B6rg M=C3=BC=',
  'ller',
  'TEL;CELL;PREF:+49 170 1234567',
  'TEL;WORK;FAX:+49 30 1234',
  'EMAIL;INTERNET:joerg@example.org',
  'ORG;ENCODING=QUOTED-PRINTABLE;CHARSET=ISO-8859-1:B=E4cker=3B S=F6hne;Backstube',
  'NOTE;ENCODING=QUOTED-PRINTABLE:erste Zeile=0D=0Azweite=2C Zeile',
  'PHOTO;ENCODING=BASE64;JPEG:/9j/4AAQSkZJRgABAQ',
  'AAAQABAAD/2wBDAAgGBgcGBQ==',
  '',
  'X-CLASS:private',
);

const MODERN_PHONE = card(
  'VERSION:3.0',
  'PRODID:-//Phone//EN',
  'N:Bell;Ann;Mary;Dr.;',
  'FN:Dr. Ann Mary Bell',
  'ORG:Acme\\; Sons;Research;',
  'item1.EMAIL;type=INTERNET;type=pref:ann@example.org',
  'item1.X-ABLabel:School',
  'EMAIL;type=INTERNET;type=HOME:ann@home.example',
  'item2.ADR;type=HOME:;;1 High Street\\nFlat 2;Lon',
  ' don;;SW1 1AA;United Kingdom',
  'item2.X-ABADR:gb',
  'item3.URL:http\\://ann.example',
  'item3.X-ABLabel:_$!<HomePage>!$_',
  'BDAY:1980-02-29',
  'NOTE:one\\, two\\nthree',
  'UID:abc-123',
);

const VERSION_4 = card(
  'VERSION:4.0',
  'FN:Zoë Park',
  'TEL;VALUE=uri;PREF=1;TYPE="voice,home":tel:+1-555-0100',
  'EMAIL;TYPE=work:zoe@example.org',
  'GENDER:F',
);

test('cards of every version read as the person who is on them', () => {
  const old = read(OLD_PHONE);
  assert.deepEqual(
    [old.fullName, old.firstName, old.lastName, old.organisation, old.note],
    ['Jörg Müller', 'Jörg', 'Müller', 'Bäcker; Söhne', 'erste Zeile\nzweite, Zeile'],
  );
  assert.deepEqual(old.fields, [
    { kind: 'tel', value: '+49 170 1234567', label: 'CELL' },
    { kind: 'tel', value: '+49 30 1234', label: 'WORK, FAX' },
    { kind: 'email', value: 'joerg@example.org', label: null },
  ]);

  const modern = read(MODERN_PHONE);
  assert.deepEqual(
    [modern.uid, modern.firstName, modern.lastName, modern.organisation, modern.note],
    ['abc-123', 'Ann', 'Bell', 'Acme; Sons', 'one, two\nthree'],
  );
  assert.deepEqual(modern.fields, [
    { kind: 'email', value: 'ann@example.org', label: 'School' },
    { kind: 'email', value: 'ann@home.example', label: 'HOME' },
    { kind: 'adr', value: '1 High Street, Flat 2, London, SW1 1AA, United Kingdom', label: 'HOME' },
    { kind: 'url', value: 'http://ann.example', label: 'HomePage' },
  ]);

  assert.deepEqual(read(VERSION_4).fields, [
    { kind: 'tel', value: '+1-555-0100', label: 'home' },
    { kind: 'email', value: 'zoe@example.org', label: 'work' },
  ]);
});

test('what the book does not model goes out as it came, in the form of version 3.0', () => {
  const old = roundTrip(OLD_PHONE);
  assert.match(old, /^PHOTO;ENCODING=b;TYPE=JPEG:\/9j\/4AAQSkZJRgABAQAAAQABAAD\/2wBDAAgGBgcGBQ==\r$/m);
  assert.match(old, /^ORG:Bäcker\\; Söhne;Backstube\r$/m);
  assert.match(old, /^X-CLASS:private\r$/m);

  const modern = roundTrip(MODERN_PHONE);
  for (const line of MODERN_PHONE.replaceAll('\r\n ', '').split('\r\n')) {
    assert.ok(modern.split('\r\n').includes(line), line);
  }
  assert.match(roundTrip(VERSION_4), /^TEL;PREF=1;TYPE=voice,home:\+1-555-0100\r$/m);
});

test('what was changed here goes out changed, without the remains of what it was', () => {
  const fields = read(MODERN_PHONE).fields.map((field) =>
    field.label === 'School' ? { ...field, label: 'Work, "desk": 2' } : field,
  );
  const changed = roundTrip(MODERN_PHONE, { last_name: 'Carter', organisation: 'Own, Ltd', note: null, fields });
  assert.match(changed, /^N:Carter;Ann;Mary;Dr\.;\r$/m);
  assert.match(changed, /^ORG:Own\\, Ltd\r$/m);
  assert.match(changed, /^EMAIL;TYPE=Work,"'desk': 2":ann@example\.org\r$/m);
  assert.doesNotMatch(changed, /NOTE|School|Acme/);
  assert.equal(read(changed).fields[0]?.label, "Work, 'desk': 2");
});

test('of two jobs, only the one that is shown is changed or cleared', () => {
  const text = card('VERSION:3.0', 'FN:Ann', 'ORG:Acme;Research', 'ORG:Choir', 'TITLE:Baker', 'TITLE:Singer');
  const changed = roundTrip(text, { title: 'Cook', organisation: null });
  assert.match(changed, /\r\nORG:\r\nORG:Choir\r\nTITLE:Cook\r\nTITLE:Singer\r\n/);
  assert.deepEqual([read(changed).organisation, read(changed).title], [null, 'Cook']);
});

test('a card without a uid is known again however its lines are broken', () => {
  const written = card('VERSION:3.0', 'FN:Ann Bell', 'REV:2024-01-01', 'NOTE:a long story');
  const folded = card('VERSION:3.0', 'FN:Ann', '  Bell', 'REV:2025-01-01', 'NOTE:a long', '  story').replaceAll(
    '\r',
    '',
  );
  assert.equal(read(written).uid, read(folded).uid);
  assert.notEqual(read(written).uid, read(written.replace('Ann', 'Anna')).uid);
});

test('damaged and nested cards cost nobody else their place', () => {
  const people = readVcards(
    [
      'rubbish',
      'BEGIN:VCARD',
      'FN:Cut off',
      'BEGIN:VCARD',
      'VERSION:2.1',
      'FN:Has an agent',
      'AGENT:',
      'BEGIN:VCARD',
      'FN:The agent',
      'END:VCARD',
      'TEL:1',
      'END:VCARD',
      'begin:vcard',
      'fn:Last',
    ].join('\n'),
  );
  assert.deepEqual(
    people.map((person) => [person.fullName, person.fields.length]),
    [
      ['Cut off', 0],
      ['Has an agent', 1],
      ['Last', 0],
    ],
  );
});

test('written lines stay within 75 bytes and never break a character', () => {
  const note = 'ü😀'.repeat(60);
  const text = writeVcard({
    id: 1,
    book_id: 1,
    uid: 'u',
    display_name: 'Ann',
    first_name: null,
    last_name: null,
    organisation: null,
    title: null,
    note,
    raw_vcard: null,
    fields: [],
  });
  for (const line of text.split('\r\n')) {
    assert.ok(Buffer.byteLength(line) <= 75);
    assert.ok(line.isWellFormed());
  }
  assert.equal(read(text).note, note);
});

test('a file in the charset of its country is readable', () => {
  const text = 'BEGIN:VCARD\nFN;CHARSET=windows-1251:\xc0\xed\xed\xe0\nEND:VCARD\n';
  assert.equal(read(vcardText(Buffer.from(text, 'latin1'))).fullName, 'Анна');
  assert.equal(read(vcardText(Buffer.from('\ufeffBEGIN:VCARD\nFN:Zoë\n', 'utf16le'))).fullName, 'Zoë');
});

test('a name without end is cut where people look at it, and goes out whole', () => {
  const text = card('VERSION:3.0', `FN:Ann${' and Bob'.repeat(1000)}`, `TITLE:${'x'.repeat(9000)}`);
  assert.deepEqual([read(text).fullName.length, read(text).title?.length], [1000, 1000]);
  assert.match(roundTrip(text), /^FN:Ann(?: and Bob){1000}\r\n(?:.*\r\n)*TITLE:x{9000}\r$/m);
});
