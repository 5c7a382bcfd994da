/*
 * Gathers preferences, mailbox settings, rules, contacts, groups, calendars and subscriptions into
 * one plain object, then turns that object into the file's text. buildSetup reads the mailbox
 * parts directly and hands booksOf to store.leniently for contacts and calendars, whose fields are
 * spread into the same object. writeSetup is a separate step on the finished object, because the
 * size limit concerns the whole text.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Store, Unreadable } from '@veltrane/desktop-core';
import { Calendar, SUBSCRIBED } from '../calendar/index.ts';
import { groupsToCarry } from '../contacts/carried-groups.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { PRODUCT } from '../name.ts';
import { APP_PREFS, KIND, LARGEST_FILE, type SetupFile, type SetupParts, VERSION } from './format.ts';

/** Events written out between two turns of the event loop. */
const EVENTS_A_TURN = 50;

export async function buildSetup(
  { mailbox, subscriptions }: Pick<SetupParts, 'mailbox' | 'subscriptions'>,
  now = Date.now(),
): Promise<SetupFile> {
  const { store } = mailbox;
  return {
    kind: KIND,
    version: VERSION,
    savedAt: now,
    app: PRODUCT,
    prefs: prefsOf(mailbox),
    mailboxes: mailbox.list().map(({ id, email }) => ({
      email,
      settings: mailbox.mailboxSettings(id),
      aliases: mailbox
        .identities(id)
        .filter(({ own }) => !own)
        .map(({ address, name, signature, ownSignature }) => ({
          address,
          name: name || null,
          signature: ownSignature ? signature : null,
        })),
    })),
    rules: rulesOf(mailbox),
    ...(await store.leniently(booksOf)),
    subscriptions: (subscriptions?.list() ?? []).map(({ url, name, colour, refreshMs }) => ({
      url,
      name,
      colour,
      refreshMs,
    })),
  };
}

type Books = Pick<SetupFile, 'contacts' | 'groups' | 'calendars' | 'unreadable'>;

async function booksOf(store: Store, unreadable: Unreadable): Promise<Books> {
  const calendar = new Calendar({ store });
  const calendars: SetupFile['calendars'] = [];
  for (const { id, name, colour, kind } of calendar.calendars()) {
    // Its address travels under subscriptions instead, so its events are not copied.
    if (kind === SUBSCRIBED) continue;
    const events = await eventsOf(calendar, id);
    const unreminded = store.sql('SELECT uid FROM events WHERE calendar_id = ? AND reminder_minutes = 0');
    // A received number of 0 beside an own number of 1 puts the event in this list. Equal numbers
    // do not, and neither does a NULL, since a comparison with NULL is not true in SQL.
    const changed = store.sql(
      'SELECT uid, sequence FROM events WHERE calendar_id = ? AND received_sequence < sequence',
    );
    calendars.push({
      name,
      colour,
      events,
      neverRemind: unreminded.pluck().all(id) as string[],
      changed: changed.all(id) as { uid: string; sequence: number }[],
    });
  }
  const isWhole = unreadable.contacts + unreadable.events === 0;
  return {
    contacts: await store.exportVcards(null),
    groups: groupsToCarry(store),
    calendars,
    ...(!isWhole && { unreadable }),
  };
}

/** With the lines that it goes on in. */
const PHOTOGRAPH = /^(?:[\w-]+\.)?PHOTO[;:].*\r\n(?:[ \t].*\r\n)*/gim;

/** What goes into the file. Photographs of people stay behind where it would be too large to be read again. */
export function writeSetup(setup: SetupFile, largest = LARGEST_FILE): { text: string; hasPhotographs: boolean } {
  const text = JSON.stringify(setup, null, 2);
  // Bytes, not text.length: an "é" is one character but two bytes in UTF-8.
  if (Buffer.byteLength(text) <= largest) return { text, hasPhotographs: true };
  // Cut from the vCards themselves: in the JSON text their line breaks are escaped, and the
  // pattern would find no line to match.
  const contacts = setup.contacts.replace(PHOTOGRAPH, '');
  return { text: JSON.stringify({ ...setup, contacts }, null, 2), hasPhotographs: false };
}

function prefsOf(mailbox: Mailbox): SetupFile['prefs'] {
  const stored = APP_PREFS.map((name) => [name, mailbox.pref(name)] as const);
  // A preference without a value is left out rather than written as null. An empty string is a
  // value and stays.
  return Object.fromEntries(stored.filter(([, value]) => value !== null));
}

/** A rule of a mailbox that is gone stays behind: without its mailbox it would be a rule of every one. */
function rulesOf(mailbox: Mailbox): object[] {
  const addresses = new Map(mailbox.list().map(({ id, email }) => [id, email]));
  return mailbox.rules().flatMap(({ accountId, ...rule }) => {
    // Null stays null, a known id becomes its address, and an id that is not in the map gives
    // undefined, which drops the rule below.
    const address = accountId === null ? null : addresses.get(accountId);
    return address === undefined ? [] : [{ ...rule, mailbox: address }];
  });
}

async function eventsOf(calendar: Calendar, calendarId: number): Promise<string[]> {
  const ids = calendar.store.sql('SELECT id FROM events WHERE calendar_id = ? ORDER BY id').pluck().all(calendarId);
  const events: string[] = [];
  for (const [place, id] of (ids as number[]).entries()) {
    // With 120 events this pauses at places 49 and 99, so that other work on this thread gets its
    // turn during a long export.
    if (place % EVENTS_A_TURN === EVENTS_A_TURN - 1) await nextTurn();
    // It may have been deleted since the ids were read.
    if (calendar.event(id)) events.push(calendar.fileForEvent(id).ics);
  }
  return events;
}
