import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseIcsFeed, Refusal } from '@veltrane/desktop-core';
import type { ParsedEvent } from '@veltrane/desktop-core/records';
import type { SetupDone } from '../../bridge/operations/setup.ts';
import { type Calendar, SUBSCRIBED } from '../calendar/index.ts';
import { versionOf } from '../calendar/series.ts';
import type { CarriedGroup } from '../contacts/carried-groups.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { readPlain, writePlain } from '../mailbox/unsealed.ts';
import type { Subscriptions } from '../subscriptions/index.ts';
import { APP_PREFS, type Fields, fieldsOf, type SetupParts } from './format.ts';

// A file is data from elsewhere: only what this program knows is taken, only text where text belongs, and nothing that
// sends mail is switched on.

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/** Events taken in between two turns of the event loop. */
const EVENTS_A_TURN = 20;

/** Answers once the whole of it is here. Whatever else it throws, what was done until then stays. */
export async function applySetup(file: Fields, parts: SetupParts): Promise<SetupDone> {
  const { mailbox } = parts;
  const missed = missedBefore(file, mailbox);
  const idOf = mailboxFinder(mailbox);
  const late = missed.some((address) => idOf(address) !== undefined);
  const done = late ? applyLate(file, missed, mailbox) : await applyWhole(file, parts);
  noteMissed(file, done.missing, mailbox);
  return done;
}

const NOTHING = { settings: 0, contacts: 0, calendars: 0, events: 0, subscriptions: 0 };

/**
 * The program itself advises to bring a file back again for mailboxes that are added later. That time everything else
 * stays as it is by now: nothing that was changed, deleted or joined here since is undone.
 */
function applyLate(file: Fields, missed: string[], mailbox: Mailbox): SetupDone {
  const isLate = (address: unknown) => missed.includes(textOf(address)?.toLowerCase() ?? '');
  return {
    ...NOTHING,
    ...applyMailboxes(
      listOf(file.mailboxes).filter((entry) => isLate(fieldsOf(entry).email)),
      mailbox,
    ),
    ...applyRules(
      listOf(file.rules).filter((entry) => isLate(fieldsOf(entry).mailbox)),
      mailbox,
    ),
  };
}

async function applyWhole(
  file: Fields,
  { mailbox, contacts, calendar, subscriptions }: SetupParts,
): Promise<SetupDone> {
  // Should this end half-way, the next time brings all of it, whatever an earlier one did.
  noteMissed(file, [], mailbox);
  const done: SetupDone = {
    ...NOTHING,
    settings: applyPreferences(fieldsOf(file.prefs), mailbox),
    ...applyMailboxes(listOf(file.mailboxes), mailbox),
    ...applyRules(listOf(file.rules), mailbox),
  };
  const cards = textOf(file.contacts) ?? '';
  if (cards.trim() !== '') {
    const { added, updated } = await contacts.importText(null, cards);
    done.contacts = added + updated;
  }
  contacts.bringGroups(listOf(file.groups).flatMap(groupIn));
  Object.assign(done, await applyCalendars(listOf(file.calendars), calendar));
  if (subscriptions) done.subscriptions = subscribeTo(listOf(file.subscriptions), subscriptions);
  return done;
}

/** Under which the mailboxes stand that were missing when this very file was last brought back whole. */
const MISSED = 'setup-missed';

function missedBefore({ savedAt }: Fields, { store }: Mailbox): string[] {
  return (readPlain(store, MISSED, String(savedAt)) ?? '').split('\n').filter(Boolean);
}

function noteMissed({ savedAt }: Fields, missing: string[], { store }: Mailbox): void {
  // Only the moment when it was saved tells one file from another.
  if (typeof savedAt === 'number') writePlain(store, MISSED, String(savedAt), missing.join('\n').toLowerCase());
}

function groupIn(entry: unknown): CarriedGroup[] {
  const { uid, name, members } = fieldsOf(entry);
  if (typeof uid !== 'string' || typeof name !== 'string' || name.trim() === '') return [];
  return [{ uid, name, members: listOf(members).filter((member) => typeof member === 'string') }];
}

function applyPreferences(prefs: Fields, mailbox: Mailbox): number {
  let written = 0;
  for (const name of APP_PREFS) {
    const value = textOf(prefs[name]);
    if (value === null) continue;
    mailbox.setPref(name, name === 'saved_replies' ? joinedReplies(mailbox.pref(name), value) : value);
    written += 1;
  }
  return written;
}

/** Those of this computer, and after them those that only the file has. */
function joinedReplies(here: string | null, theirs: string): string {
  const [mine, brought] = [here, theirs].map((stored) => {
    try {
      return listOf(JSON.parse(stored || '[]'));
    } catch {
      return [];
    }
  });
  const known = new Set(mine?.map((reply) => fieldsOf(reply).id));
  return JSON.stringify([...(mine ?? []), ...(brought ?? []).filter((reply) => !known.has(fieldsOf(reply).id))]);
}

/** The number of this computer's mailbox with an address. */
function mailboxFinder(mailbox: Mailbox): (address: string) => number | undefined {
  const ids = new Map(mailbox.list().map(({ id, email }) => [email.toLowerCase(), id]));
  return (address) => ids.get(address.toLowerCase());
}

function applyMailboxes(
  entries: unknown[],
  mailbox: Mailbox,
): Pick<SetupDone, 'mailboxes' | 'missing' | 'aliases' | 'keptOff'> {
  const done = { mailboxes: [] as string[], missing: [] as string[], aliases: 0, keptOff: false };
  const idOf = mailboxFinder(mailbox);
  for (const { email: address, settings, aliases } of entries.map(fieldsOf)) {
    const email = textOf(address) ?? '';
    const id = idOf(email);
    if (id === undefined) {
      if (email !== '') done.missing.push(email);
      continue;
    }
    const { enabled, forwarding } = mailbox.awaySettings(id);
    const { keptOff } = mailbox.applyMailboxSettings(id, settings);
    if (keptOff.length > 0 && !enabled && !forwarding.enabled) done.keptOff = true;
    for (const alias of listOf(aliases).map(fieldsOf)) done.aliases += applyAlias(alias, id, mailbox);
    done.mailboxes.push(email);
  }
  return done;
}

/** Answers how many addresses were added. One that is here keeps its name. */
function applyAlias(alias: Fields, accountId: number, mailbox: Mailbox): 0 | 1 {
  const address = textOf(alias.address);
  if (address === null) return 0;
  const held = mailbox
    .identities(accountId)
    .find((each) => !each.own && each.address.toLowerCase() === address.toLowerCase());
  const added = held ? null : mailbox.addAlias(accountId, address, textOf(alias.name) ?? '');
  const aliasId = held?.aliasId ?? (added?.ok ? added.id : null);
  const signature = textOf(alias.signature);
  if (aliasId !== null && signature !== null) mailbox.setSignature(accountId, signature, aliasId);
  return added?.ok ? 1 : 0;
}

function applyRules(entries: unknown[], mailbox: Mailbox): Pick<SetupDone, 'rules' | 'rulesWaiting'> {
  const rules: Fields[] = mailbox.rules().map((rule) => ({ ...rule }));
  const idOf = mailboxFinder(mailbox);
  const done = { rules: 0, rulesWaiting: 0 };
  for (const { mailbox: address, ...rule } of entries.map(fieldsOf)) {
    const written = textOf(rule.id);
    if (written === null) continue;
    const accountId = address === null ? null : idOf(textOf(address) ?? '');
    if (accountId === undefined) {
      done.rulesWaiting += 1;
      continue;
    }
    // What the Junk button wrote is found again by the mailbox's number in it.
    const id = accountId === null ? written : written.replace(/^junk:\d+:/, `junk:${accountId}:`);
    const place = rules.findIndex((each) => each.id === id);
    rules.splice(place === -1 ? rules.length : place, 1, { ...rule, id, accountId });
    done.rules += 1;
  }
  if (done.rules > 0) mailbox.setRules(rules);
  return done;
}

async function applyCalendars(
  entries: unknown[],
  calendar: Calendar,
): Promise<Pick<SetupDone, 'calendars' | 'events'>> {
  const own = calendar.calendars().filter(({ kind }) => kind !== SUBSCRIBED);
  const ids = new Map(own.reverse().map(({ id, name }) => [name, id]));
  const done = { calendars: 0, events: 0 };
  for (const entry of entries.map(fieldsOf)) {
    const name = textOf(entry.name);
    if (!name?.trim()) continue;
    let calendarId = ids.get(name);
    if (calendarId === undefined) {
      calendarId = calendar.addCalendar(name, textOf(entry.colour)).id;
      ids.set(name, calendarId);
      done.calendars += 1;
    }
    const neverRemind = new Set(listOf(entry.neverRemind));
    const changed = new Map(listOf(entry.changed).map((each) => [fieldsOf(each).uid, Number(fieldsOf(each).sequence)]));
    for (const [place, event] of listOf(entry.events).entries()) {
      if (place % EVENTS_A_TURN === EVENTS_A_TURN - 1) await nextTurn();
      if (typeof event === 'string' && (await bringEvent(event, calendarId, { neverRemind, changed }, calendar)))
        done.events += 1;
    }
  }
  return done;
}

/** An event that is here in this version or a later one stays: a date may have been taken out of it since. */
async function bringEvent(
  text: string,
  calendarId: number,
  { neverRemind, changed }: { neverRemind: ReadonlySet<unknown>; changed: ReadonlyMap<unknown, number> },
  calendar: Calendar,
): Promise<boolean> {
  const event = firstEvent(text);
  if (!event) return false;
  const { store } = calendar;
  const held = store.eventByUid(event.uid);
  const sequence = changed.get(event.uid) || event.sequence;
  const version = held ? versionOf(held) : -1;
  const isNewer = version < event.sequence || (version === event.sequence && (held?.sequence ?? 0) < sequence);
  const added = isNewer && (await calendar.importFile(text, { calendarId })).added > 0;
  if (added) store.sql('UPDATE events SET sequence = ? WHERE uid = ?').run(sequence, event.uid);
  if (neverRemind.has(event.uid)) {
    // Of this version only: whoever changed it here since may want to be reminded.
    store
      .sql('UPDATE events SET reminder_minutes = 0 WHERE uid = ? AND sequence = ? AND reminder_minutes IS NULL')
      .run(event.uid, sequence);
  }
  return added;
}

/** One that cannot be read keeps no other out. */
function firstEvent(text: string): ParsedEvent | undefined {
  try {
    return parseIcsFeed(text)?.events[0];
  } catch {
    return undefined;
  }
}

function subscribeTo(entries: unknown[], subscriptions: Subscriptions): number {
  let added = 0;
  for (const { url, name, colour, refreshMs } of entries.map(fieldsOf)) {
    if (typeof url !== 'string' || url === '') continue;
    const period = Number(refreshMs);
    try {
      subscriptions.add({
        url,
        name: textOf(name) ?? '',
        colour: textOf(colour),
        ...(period > 0 ? { refreshMs: period } : {}),
      });
      added += 1;
    } catch (failure) {
      // Subscribed to already, or an address that will not do.
      if (!(failure instanceof Refusal)) throw failure;
    }
  }
  return added;
}
