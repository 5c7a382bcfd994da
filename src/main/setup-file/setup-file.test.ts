/*
 * Checks the whole way of a set-up: one made-up computer is filled, buildSetup turns it into text,
 * and applySetup brings that text into a second one. The tests then compare what stands there,
 * mostly through names and addresses, because ids belong to one computer. Several bring the same
 * text back more than once, with changes in between, since the outcome depends on what was brought
 * before and which mailboxes have been added. The last two look at the limits of reading and
 * writing: version, kind and size.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { parseInvite } from '@veltrane/desktop-core';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { Calendar } from '../calendar/index.ts';
import { Contacts } from '../contacts/index.ts';
import { keepCredential } from '../mailbox/keys.ts';
import { Subscriptions } from '../subscriptions/index.ts';
import { applySetup } from './apply.ts';
import { buildSetup, writeSetup } from './build.ts';
import { readSetup, type SetupParts } from './format.ts';
import { saidAfter } from './said-after.ts';

/** A computer with the mailboxes of these addresses. */
function computerWith(t: TestContext, ...addresses: string[]): SetupParts {
  const { mailbox } = testMailbox(t);
  const { store } = mailbox;
  // Whatever accounts the support code made would show up in the expected lists, so only the given
  // addresses remain. Without addresses the computer has no mailbox.
  store.db.prepare('DELETE FROM accounts').run();
  for (const address of addresses) store.addAccount(address);
  return {
    mailbox,
    contacts: new Contacts({ store }),
    calendar: new Calendar({ store }),
    subscriptions: new Subscriptions({ store }),
  };
}

/**
 * Compares letter for letter, so an address has to be spelled as it was added here. An unknown one
 * gives 0.
 */
const idOf = ({ mailbox }: SetupParts, address: string): number =>
  mailbox.list().find(({ email }) => email === address)?.id ?? 0;

const reply = (id: string) => ({ id, name: id, text: `The words of ${id}` });
const rule = (id: string, accountId: number | null) => ({
  id,
  name: id,
  accountId,
  when: [{ field: 'from', op: 'domain', value: 'a.example' }],
  then: [{ action: 'star' }],
});

// Of the old computer's three mailboxes one is forgotten before saving, one exists on the next
// computer in other letter case, and one is missing there. Each rule below belongs to one of these
// cases, or to every mailbox.
test('a set-up moves to a computer with one of its two mailboxes, and a second time undoes nothing', async (t) => {
  const old = computerWith(t, 'gone@x.example', 'ann@x.example', 'work@x.example');
  const [gone, ann, work] = ['gone@x.example', 'ann@x.example', 'work@x.example'].map((each) => idOf(old, each));
  // Stored only so that the text can be searched for it further down.
  keepCredential(old.mailbox, ann ?? 0, 'password', 'hunter2');
  old.mailbox.setPref('remind_minutes', '15');
  old.mailbox.setPref('list_w', '400');
  old.mailbox.setPref('saved_replies', JSON.stringify([reply('one'), reply('two')]));
  old.mailbox.setSignature(ann ?? 0, 'Ann', null);
  const alias = old.mailbox.addAlias(ann ?? 0, 'team@x.example', 'Team');
  // An empty sign-off of the alias's own, unlike having none: if it travelled as null, the alias
  // would take over "Ann" on the next computer.
  if (alias.ok) old.mailbox.setSignature(ann ?? 0, '', alias.id);
  // Both switches are on here, so that finding them off on the next computer shows that applySetup
  // turned them off while keeping the message and the forwarding address.
  old.mailbox.setAwaySettings(ann ?? 0, {
    enabled: true,
    message: 'Away.',
    from: '',
    to: '',
    forwarding: { enabled: true, to: 'spy@x.example' },
  });
  // The id of the second rule contains the mailbox's number, which has to be replaced by the
  // number on the next computer, not just the accountId.
  old.mailbox.setRules([
    rule('everywhere', null),
    rule(`junk:${ann}:bad@a.example`, ann ?? 0),
    rule('of work', work ?? 0),
    rule('of one that goes', gone ?? 0),
  ]);
  // Comes after setRules, so the rule was stored while its mailbox still existed. It must be
  // absent from the text all the same.
  old.mailbox.forget(gone ?? 0);
  old.contacts.save({
    id: null,
    fullName: 'Bob Stone',
    fields: [{ kind: 'email', label: null, value: 'bob@a.example' }],
  });
  const event = {
    summary: 'Regatta',
    location: '',
    description: '',
    startsWall: '2027-05-01T10:00',
    endsWall: null,
    attendees: [],
  };
  const meeting = old.calendar.saveEvent({
    ...event,
    id: null,
    calendarId: old.calendar.writableCalendar(),
    tzid: 'Europe/Berlin',
    allDay: false,
    rrule: null,
  });
  old.subscriptions?.add({ url: 'https://tides.example/harbour.ics', name: 'Tides' });

  // This preference has a mailbox's number in its name, which would mean nothing on another
  // computer.
  old.mailbox.setPref(`namespaces:${ann ?? 0}`, '["server"]');
  const text = JSON.stringify(await buildSetup(old));
  for (const secret of ['hunter2', 'of one that goes', 'list_w', 'namespaces'])
    assert.ok(!text.includes(secret), secret);

  const next = computerWith(t, 'other@x.example', 'ANN@x.example');
  const here = idOf(next, 'ANN@x.example');
  next.mailbox.setPref('saved_replies', JSON.stringify([reply('mine')]));
  const done = await applySetup(readSetup(text), next);
  // Of the three rules in the file, "everywhere" and the junk rule arrive, while "of work" waits
  // for its mailbox. The event counts although no calendar does.
  assert.deepEqual(done, {
    settings: 2,
    mailboxes: ['ann@x.example'],
    missing: ['work@x.example'],
    aliases: 1,
    rules: 2,
    rulesWaiting: 1,
    contacts: 1,
    calendars: 0,
    events: 1,
    subscriptions: 1,
    keptOff: true,
  });
  assert.equal(
    saidAfter(done),
    'Brought back settings for 1 mailbox, 2 rules, 1 contact, 1 event. Auto-reply and forwarding stay off until you turn them on. Your layout shows the next time Mail starts.\nAdd work@x.example, then bring it back again for its settings.',
  );
  const away = next.mailbox.awaySettings(here);
  assert.deepEqual(
    [away.enabled, away.message, away.forwarding],
    [false, 'Away.', { enabled: false, to: 'spy@x.example' }],
  );
  // The junk rule now carries this computer's number in both its id and its accountId.
  assert.deepEqual(
    next.mailbox.rules().map(({ id, accountId }) => [id, accountId]),
    [
      ['everywhere', null],
      [`junk:${here}:bad@a.example`, here],
    ],
  );
  // The address keeps the spelling of this computer, and the sign-offs come from the file.
  assert.deepEqual(
    next.mailbox.identities(here).map(({ address, signature }) => [address, signature]),
    [
      ['ANN@x.example', 'Ann'],
      ['team@x.example', ''],
    ],
  );

  // Newer work, and what sends mail is in use by now.
  const held = next.calendar.store.eventByUid(meeting.uid);
  assert.ok(held);
  next.calendar.saveEvent({
    ...event,
    id: held.id,
    calendarId: held.calendar_id,
    summary: 'Regatta moved',
    tzid: 'Europe/Berlin',
    allDay: false,
    rrule: null,
  });
  const forwarding = { enabled: true, to: 'me@x.example' };
  next.mailbox.setAwaySettings(here, { enabled: true, message: 'Mine.', from: '', to: '', forwarding });
  // The time of saving and the DTSTAMP of each event may differ between two builds of the same
  // data, so both are taken out before comparing.
  const everything = async () =>
    JSON.stringify({ ...(await buildSetup(next)), savedAt: 0 }).replace(/DTSTAMP:\w+/g, '');
  // Taken after the local changes and before the second run, so equality below means that the run
  // left them alone.
  const before = await everything();
  const again = await applySetup(readSetup(text), next);
  assert.deepEqual([again.aliases, again.events, again.calendars, again.subscriptions], [0, 0, 0, 0]);
  assert.equal(await everything(), before);
  assert.equal(again.keptOff, false);
  assert.ok(before.includes('Regatta moved') && before.includes('me@x.example') && before.includes('Mine.'));
  // The person's own reply stays first, and two runs have added "one" and "two" just once.
  assert.deepEqual(
    JSON.parse(next.mailbox.pref('saved_replies') ?? '').map(({ id }: { id: string }) => id),
    ['mine', 'one', 'two'],
  );
});

/** Bob, Kim, their group and an empty one of the same name, two events of which one never reminds, and something of the second mailbox. */
async function lifeOf(t: TestContext): Promise<string> {
  // Returns the text alone. The tests bring this one text back repeatedly, as somebody would who
  // kept the file.
  const old = computerWith(t, 'ann@x.example', 'work@x.example');
  const ids = ['Bob', 'Kim'].map((fullName) => old.contacts.save({ id: null, fullName, fields: [] }).id);
  old.contacts.saveGroup({ id: null, name: 'Choir', memberIds: ids });
  // Shares its name with the group above, so a restore that matched groups by name alone would
  // merge the two or lose one.
  old.contacts.saveGroup({ id: null, name: 'Choir', memberIds: [] });
  for (const summary of ['Regatta', 'Concert']) {
    old.calendar.saveEvent({
      id: null,
      calendarId: old.calendar.writableCalendar(),
      summary,
      location: '',
      description: '',
      startsWall: '2027-05-01T10:00',
      endsWall: null,
      tzid: null,
      allDay: false,
      rrule: null,
      attendees: [],
      ...(summary === 'Concert' ? { reminderMinutes: 0 } : {}),
    });
  }
  old.mailbox.setPref('remind_minutes', '15');
  old.mailbox.setSignature(idOf(old, 'ann@x.example'), 'Ann', null);
  old.mailbox.setSignature(idOf(old, 'work@x.example'), 'Ann, at work', null);
  old.mailbox.setRules([rule('everywhere', null), rule('of work', idOf(old, 'work@x.example'))]);
  return JSON.stringify(await buildSetup(old));
}

/** What of it is here, by name. */
function hereOf({ contacts, calendar, mailbox }: SetupParts) {
  // Groups are shown by their members, since their names are equal: the full one gives ['Bob',
  // 'Kim'] and the empty one [].
  const choirs = contacts.groups().groups.map(({ id }) => contacts.groupMembers(id).people.map(({ name }) => name));
  return {
    people: contacts.find('').people.map((person) => person.display_name),
    choirs,
    events: calendar.search('re').events.map(({ summary }) => summary),
    rules: mailbox.rules().map(({ id }) => id),
    signatures: mailbox.list().map(({ id }) => mailbox.signature(id)),
    remind: mailbox.pref('remind_minutes'),
  };
}

// Three runs of one text: the first brings everything, the second follows an added mailbox and may
// bring only what belongs to it, and the third, with no mailbox added since, brings back what was
// removed.
test("brought back again for a mailbox that was added, a set-up undoes none of a week's changes", async (t) => {
  const text = await lifeOf(t);
  const next = computerWith(t, 'ann@x.example');
  const bring = () => applySetup(readSetup(text), next);
  await bring();
  const whole = {
    people: ['Bob', 'Kim'],
    choirs: [['Bob', 'Kim'], []],
    rules: ['everywhere'],
    signatures: ['Ann'],
    remind: '15',
  };
  assert.deepEqual(hereOf(next), { ...whole, events: ['Regatta'] });
  // The search for "re" in hereOf finds the Regatta but not the Concert, so the event that never
  // reminds is looked up by itself.
  const [concert] = next.calendar.search('concert').events;
  assert.equal(next.calendar.event(concert?.id ?? 0)?.reminder_minutes, 0);

  const [bob] = next.contacts.find('Bob').people;
  next.contacts.remove(bob?.id ?? 0);
  const [regatta] = next.calendar.search('regatta').events;
  next.calendar.removeEvent(regatta?.id ?? 0);
  next.mailbox.setRules([]);
  next.mailbox.setPref('remind_minutes', '5');
  next.mailbox.setSignature(idOf(next, 'ann@x.example'), 'A.', null);
  // Written with a capital letter, unlike in the file, and still has to be recognised as the
  // missing mailbox.
  next.mailbox.store.addAccount('Work@x.example');
  const done = await bring();
  assert.equal(saidAfter(done), 'Brought back settings for 1 mailbox, 1 rule.');
  // Bob, the Regatta, the rule "everywhere" and the old reminder time all stay away; only the
  // second mailbox's rule and sign-off are new.
  const changed = { people: ['Kim'], choirs: [['Kim'], []], events: [], rules: ['of work'], remind: '5' };
  assert.deepEqual(hereOf(next), { ...changed, signatures: ['A.', 'Ann, at work'] });

  // Any other time somebody wants back what is gone.
  await bring();
  // "of work" was already here, so "everywhere" is added behind it. The file's sign-off and
  // reminder time replace the person's later ones.
  assert.deepEqual(hereOf(next), {
    ...whole,
    events: ['Regatta'],
    rules: ['of work', 'everywhere'],
    signatures: ['Ann', 'Ann, at work'],
  });
});

test("on the next computer an organiser's change counts, and so does the person's own newest", async (t) => {
  const [old, next] = [computerWith(t, 'ann@x.example'), computerWith(t, 'ann@x.example')];
  // Accepts an invitation as the organiser sent it. The uid stays "plan", so a higher sequence is
  // a newer version of the same event and not a second one.
  const accept = ({ calendar }: SetupParts, sequence: number, hour: string) => {
    const lines = ['UID:plan', `SEQUENCE:${sequence}`, 'SUMMARY:Plan', 'ORGANIZER:mailto:kim@x.example'];
    const event = ['BEGIN:VEVENT', ...lines, `DTSTART:20270501T${hour}0000Z`, 'END:VEVENT'];
    const text = ['BEGIN:VCALENDAR', 'METHOD:REQUEST', ...event, 'END:VCALENDAR'].join('\r\n');
    calendar.applyAnswer(parseInvite(text), 'ACCEPTED', 'ann@x.example');
  };
  const held = ({ calendar }: SetupParts) => calendar.event(calendar.store.eventByUid('plan')?.id ?? 0);
  // A change by the person alone: the event is saved again with its own time and title, and only
  // the description differs.
  const note = (description: string) => {
    const event = held(old);
    assert.ok(event);
    const { id, calendar_id: calendarId, summary, location, starts_wall: startsWall } = event;
    const times = { startsWall, endsWall: null, tzid: 'UTC', allDay: false, rrule: null };
    old.calendar.saveEvent({ id, calendarId, summary, location, description, ...times, attendees: [] });
  };
  // Builds a fresh file on each call, so every run carries the old computer's latest note.
  const bring = async () => applySetup(readSetup(JSON.stringify(await buildSetup(old))), next);
  accept(old, 0, '09');
  // The first round creates the event on the next computer; the second has to replace the words of
  // an event already there.
  for (const words of ['Bring tea.', 'Bring coffee.']) {
    note(words);
    await bring();
    assert.equal(held(next)?.description, words);
  }
  // Only the next computer hears of the move to 14:00; the old one still has the version with
  // sequence 0.
  accept(next, 1, '14');
  assert.equal(held(next)?.starts_wall, '2027-05-01T14:00:00');
  note('Bring cake.');
  await bring();
  // Three notes on top of sequence 0 do not outweigh the organiser's sequence 1, so the hour must
  // not fall back to 09:00.
  assert.equal(held(next)?.starts_wall, '2027-05-01T14:00:00', "the organiser's newer version stays");
});

test('a set-up that finds no room is not said to be here, and comes whole the next time', async (t) => {
  const text = await lifeOf(t);
  const next = computerWith(t, 'ann@x.example');
  const { store } = next.calendar;
  await applySetup(readSetup(text), next);
  // Removes the Regatta only, which gives the next run an event to bring back.
  for (const { id } of next.calendar.search('re').events) next.calendar.removeEvent(id);
  const { importEvents } = store;
  // Stands in for a full disk at the moment when events are written. The original is put back on
  // the same store afterwards.
  store.importEvents = () =>
    Promise.reject(Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' }));
  await assert.rejects(applySetup(readSetup(text), next), { code: 'SQLITE_FULL' });
  assert.deepEqual(hereOf(next).people, ['Bob', 'Kim']);
  store.importEvents = importEvents;
  // After a completed run, an added mailbox would leave the removed Regatta away, as an earlier
  // test shows. Here the last run failed, so it has to come back: that is the 1, as the Concert
  // never left.
  store.addAccount('work@x.example');
  assert.equal((await applySetup(readSetup(text), next)).events, 1);
});

test('only a set-up of this version or an older one is read', () => {
  // Text that does not parse and a bare null both end as a record without fields. A missing
  // version becomes NaN, which fails the check for at least 1, while 2 is above the version
  // written here.
  for (const [text, code] of [
    ['no json', 'NOT_A_SETUP'],
    ['null', 'NOT_A_SETUP'],
    ['{"kind":"other","version":1}', 'NOT_A_SETUP'],
    ['{"kind":"veltrane-mail-setup"}', 'NOT_A_SETUP'],
    ['{"kind":"veltrane-mail-setup","version":2}', 'TOO_NEW'],
  ] as const) {
    assert.throws(() => readSetup(text), { code }, text);
  }
});

test('what is too much to be read again goes without photographs, and with everybody', async (t) => {
  const old = computerWith(t);
  // The data alone is 20,000 characters, twice the limit given below. The "item1." in front tests
  // the optional group name in the pattern.
  const photo = `item1.PHOTO;ENCODING=b;TYPE=JPEG:${'QUJD'.repeat(5000)}`;
  await old.contacts.importText(
    null,
    ['BEGIN:VCARD', 'VERSION:3.0', 'FN:Ann', photo, 'TEL:123', 'END:VCARD', ''].join('\r\n'),
  );
  const setup = await buildSetup(old);
  assert.ok(writeSetup(setup).text.includes('PHOTO'));
  const { text, hasPhotographs } = writeSetup(setup, 10_000);
  // Looking for the data as well as the name shows that no continuation line of the photograph was
  // left behind.
  assert.deepEqual([hasPhotographs, text.includes('PHOTO'), text.includes('QUJD')], [false, false, false]);
  const next = computerWith(t);
  await applySetup(readSetup(text), next);
  // The telephone number follows the photograph in the card, so it would be lost if the cut
  // reached too far.
  assert.equal(next.contacts.find('Ann').people[0]?.fields[0]?.value, '123');
});
