import { cut } from '../cut.ts';
import type { Ms, ParsedEvent, ParsedInvite, ParsedWhen } from '../records.ts';
import { clockMs, DAY_MS, partsOf, readWall, resolveClock, wallOf, type ZoneParts, zonePartsAt } from '../zones.ts';
import { type Component, type Property, property, readComponents, textOf } from './lines.ts';
import { calendarTextOf } from './mail-part.ts';
import {
  after,
  instantOf,
  NO_TIME,
  type PublishedWhen,
  readClock,
  readDuration,
  readWhen,
  zoneOf,
} from './published-times.ts';
import { type ZoneBook, zonesIn } from './published-zones.ts';

export interface ParsedFeed {
  name?: string;
  events: ParsedEvent[];
  /** Those left out, having no uid or no usable start. */
  unreadable: number;
}

/**
 * Null when the text is no calendar. A date that was changed within a series is taken out of it and stands as an event of
 * its own.
 */
export function parseIcsFeed(text: string): ParsedFeed | null {
  const calendars = calendarsIn(text);
  if (calendars.length === 0) return null;
  const { series, changes } = readEvents(calendars);
  const name = calendars.map((calendar) => textOf(calendar, 'X-WR-CALNAME')).find((found) => found !== '');
  const apart = changes.map((event) =>
    event.recurrence === null ? event : { ...event, uid: movedDateUid(event.uid, event.recurrence) },
  );
  const all = [...series, ...apart];
  const events = all.filter((event) => event.uid !== '' && event.start.wall !== '');
  return { ...(name && { name }), events, unreadable: all.length - events.length };
}

/** Takes bare calendar text and a whole mail message read as text. Null when there is no event in it. */
export function parseInvite(text: string): ParsedInvite | null {
  const bare = /^\s*BEGIN:VCALENDAR/i.test(text.replace(/^\uFEFF/, ''));
  const calendars = calendarsIn((bare ? null : calendarTextOf(text)) ?? text);
  const { series, changes } = readEvents(calendars);
  const event = series[0] ?? changes[0];
  if (!event) return null;
  const method = calendars.map((calendar) => textOf(calendar, 'METHOD')).find((found) => found !== '') ?? '';
  return {
    ...event,
    method: method.toUpperCase(),
    cancelled: event.cancelled || method.toUpperCase() === 'CANCEL',
    changedDates: changes.filter((change) => change !== event && change.uid === event.uid),
  };
}

/** How often a feed asks to be fetched, in milliseconds. */
export function icsRefreshHint(text: string): number | null {
  for (const name of ['REFRESH-INTERVAL', 'X-PUBLISHED-TTL']) {
    const value = new RegExp(`^${name}(?:;[^:\\r\\n]*)?:(.*)$`, 'im').exec(text)?.[1] ?? '';
    const duration = readDuration(value);
    const ms = duration ? duration.days * DAY_MS + duration.ms : 0;
    if (ms > 0) return ms;
  }
  return null;
}

export function movedDateUid(uid: string, recurrence: Ms): string {
  return `${uid}#${recurrence}`;
}

function calendarsIn(text: string): Component[] {
  return readComponents(text).components.filter((component) => component.name === 'VCALENDAR');
}

/** `changes` are the events about one date of a series; that date is taken out of the series when it is here too. */
function readEvents(calendars: Component[]): { series: ParsedEvent[]; changes: ParsedEvent[] } {
  const zones = zonesIn(calendars);
  const events = calendars.flatMap((calendar) => calendar.components).filter((part) => part.name === 'VEVENT');
  const aboutOneDate = (event: Component) => property(event, 'RECURRENCE-ID') !== undefined;
  const whole = events.filter((event) => !aboutOneDate(event));
  const series = whole.map((event) => readEvent(event, zones));
  const byUid = new Map(series.map((event) => [event.uid, event]));
  const takenOut = new Map(series.map((event) => [event, new Set(event.exdates)]));
  const changes: ParsedEvent[] = [];
  for (const component of events.filter(aboutOneDate)) {
    const of = byUid.get(textOf(component, 'UID'));
    const event = readEvent(component, zones, of);
    if (!of || event.recurrence === null) changes.push(event);
    // The series may have been changed after its moved date, and lack that date since.
    else if (of.sequence <= event.sequence || !takenOut.get(of)?.has(event.recurrence)) {
      of.exdates.push(event.recurrence);
      changes.push(event);
    }
  }
  const added = whole.flatMap((component, index) => addedDates(component, series[index], zones));
  return { series, changes: [...changes, ...added.slice(0, MOST_ADDED_DATES)] };
}

/** Each is stored as an event with all its texts, and nobody plans so many one by one. */
const MOST_ADDED_DATES = 2000;

/** The dates that a series has beside its start and its rule. One that the rule names too is taken out of the series. */
function addedDates(component: Component, series: ParsedEvent | undefined, zones: ZoneBook): ParsedEvent[] {
  const first = series && instantOf(series.start);
  if (!series || typeof first !== 'number') return [];
  const ends = instantOf(series.end);
  const known = new Set([first, ...series.exdates]);
  return datesNamed(component, 'RDATE', series.start, zones).flatMap((at) => {
    if (known.has(at)) return [];
    known.add(at);
    const start = after(series.start, { days: 0, ms: at - first });
    if (start.wall.slice(11) === series.start.wall.slice(11)) series.exdates.push(at);
    const end = ends === null ? NO_TIME : after(start, { days: 0, ms: ends - first });
    const times = { start, end, endTzid: end.wall && series.startTzid };
    return [{ ...series, ...times, rrule: null, repeats: false, exdates: [], recurrence: at }];
  });
}

function readEvent(event: Component, zones: ZoneBook, of?: ParsedEvent): ParsedEvent {
  const recurrence = property(event, 'RECURRENCE-ID');
  const rule = recurrence ? undefined : property(event, 'RRULE');
  const dtstart = property(event, 'DTSTART');
  const begins = rule ? yearOf(readClock(dtstart?.value ?? '')?.parts) : yearOf(of && readWall(of.start.wall));
  const start = readWhen(dtstart, zones, { begins });
  const published = readEnd(event, start, zones, begins);
  const seriesStart = of?.start ?? start.when;
  return {
    uid: textOf(event, 'UID'),
    sequence: Number.parseInt(textOf(event, 'SEQUENCE'), 10) || 0,
    versioned: /^\s*\d/.test(textOf(event, 'SEQUENCE')),
    summary: cut(textOf(event, 'SUMMARY')),
    location: cut(textOf(event, 'LOCATION')),
    description: textOf(event, 'DESCRIPTION'),
    start: start.when,
    end: inZoneOf(start.when, published.when),
    startTzid: start.tzid,
    endTzid: published.tzid,
    rrule: rule?.value.trim() || null,
    repeats: rule !== undefined,
    exdates: datesNamed(event, 'EXDATE', seriesStart, zones),
    recurrence: recurrence ? dateOfSeries(recurrence, seriesStart, zones) : null,
    organiser: person(property(event, 'ORGANIZER')),
    attendees: event.properties
      .filter((one) => one.name === 'ATTENDEE')
      .map((one) => ({ ...person(one), status: one.parameters.get('PARTSTAT')?.toUpperCase() ?? '' })),
    alarmMinutes: alarmMinutes(event, start.when, published.when),
    cancelled: textOf(event, 'STATUS').toUpperCase() === 'CANCELLED',
  };
}

const yearOf = (parts: ZoneParts | null | undefined): number | null => parts?.year ?? null;

function readEnd(event: Component, start: PublishedWhen, zones: ZoneBook, begins: number | null): PublishedWhen {
  const written = property(event, 'DTEND');
  if (written) return readWhen(written, zones, { begins, without: start.when.zone ?? start.tzid });
  const duration = readDuration(textOf(event, 'DURATION'));
  return duration ? { when: after(start.when, duration), tzid: start.tzid } : { when: NO_TIME, tzid: null };
}

/** The store keeps one zone for both ends, so a flight's landing is told in the clock of its take-off. */
function inZoneOf(start: ParsedWhen, end: ParsedWhen): ParsedWhen {
  if (start.wall === '' || end.wall === '') return { ...end, wall: '' };
  let wall = end.wall;
  if (start.allDay) wall = `${wall.slice(0, 10)}T00:00:00`;
  else if (!end.allDay && zoneOf(start) !== zoneOf(end)) {
    const at = instantOf(end);
    wall = at === null ? '' : wallOf(zonePartsAt(at, zoneOf(start)));
  }
  return { ...end, wall: wall < start.wall ? '' : wall };
}

function datesNamed(event: Component, name: 'EXDATE' | 'RDATE', start: ParsedWhen, zones: ZoneBook): Ms[] {
  return event.properties
    .filter((one) => one.name === name)
    .flatMap((one) => one.value.split(',').map((value) => dateOfSeries({ ...one, value }, start, zones)))
    .filter((at) => at !== null);
}

/** A series may name its dates without a time, and an all-day one with a time. Both mean the occurrence of that day. */
function dateOfSeries(named: Property, start: ParsedWhen, zones: ZoneBook): Ms | null {
  // An added date may come as a period, with its own end behind a slash.
  const date = { ...named, value: named.value.replace(/\/.*/s, '') };
  const { when } = readWhen(date, zones, { begins: yearOf(readWall(start.wall)), without: start.zone });
  if (when.wall === '') return null;
  if (start.wall === '' || start.allDay === when.allDay) return instantOf(when);
  const day = partsOf(when.wall);
  if (start.allDay) return clockMs({ ...day, hour: 0, minute: 0, second: 0 });
  const { hour, minute, second } = partsOf(start.wall);
  return resolveClock(clockMs({ ...day, hour, minute, second }), zoneOf(start)).at;
}

function person(found: Property | undefined): { address: string; name: string } {
  if (!found) return { address: '', name: '' };
  const mail = /mailto:(.*)/is.exec(found.value)?.[1] ?? found.parameters.get('EMAIL') ?? found.value;
  return { address: mail.includes('@') ? mail.trim() : '', name: found.parameters.get('CN') ?? '' };
}

/** The longest lead decides how far ahead every look for reminders reaches. */
const LONGEST_LEAD_MINUTES = 28 * 24 * 60;

/** Null also for an alarm at the start or later: kept as 0 it would mean "never remind". */
function alarmMinutes(event: Component, start: ParsedWhen, end: ParsedWhen): number | null {
  const alarm = event.components.find((part) => part.name === 'VALARM');
  const trigger = alarm && property(alarm, 'TRIGGER');
  const startsAt = instantOf(start);
  if (!trigger || startsAt === null) return null;
  const duration = readDuration(trigger.value);
  const from = trigger.parameters.get('RELATED')?.toUpperCase() === 'END' ? (instantOf(end) ?? startsAt) : startsAt;
  const at = duration ? from + duration.days * DAY_MS + duration.ms : instantOf(readWhen(trigger, NO_ZONES).when);
  const minutes = at === null ? 0 : Math.ceil((startsAt - at) / 60_000);
  return minutes > 0 ? Math.min(minutes, LONGEST_LEAD_MINUTES) : null;
}

const NO_ZONES: ZoneBook = () => ({ kind: 'unknown' });
