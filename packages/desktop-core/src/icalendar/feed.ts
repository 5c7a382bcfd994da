import { cut } from '../cut.ts';
import type { Ms, ParsedEvent } from '../records.ts';
import { readRule } from '../recurrence.ts';
import { messageOf } from '../refusal.ts';
import { readWall } from '../zones.ts';
import { fromFile } from './from-file.ts';
import { icsRefreshHint, parseIcsFeed } from './read.ts';

/** A published calendar, read whole. */
export interface ReadFeed {
  kind: 'read';
  events: FeedEvent[];
  /** What it calls itself; empty when it does not say. */
  name: string;
  /** How often it asks to be fetched. */
  hintMs: Ms | null;
  /** Events that the file names, readable or not. */
  declared: number;
  /** Those that cannot be read. */
  dropped: number;
  /** Series with a rule that nobody here can follow: only their first date shows. */
  flattened: number;
}

/** The copy that is held stays as it is. */
export interface UnfitFeed {
  kind: 'unfit';
  code: 'TRUNCATED' | 'NOT_A_CALENDAR' | 'UNREADABLE' | 'UNUSABLE';
  why: string;
}

export type FeedEvent = ReturnType<typeof feedEvent>;

const LONGEST_TEXT = 500;
const LONGEST_DESCRIPTION = 20_000;
const LONGEST_ADDRESS = 320;
const LONGEST_GUEST_NAME = 200;

/** Of two events with one uid the later one counts. */
export function readFeed(text: string): ReadFeed | UnfitFeed {
  if (!/^\uFEFF?BEGIN:VCALENDAR/im.test(text)) return NOT_A_CALENDAR;
  // A file that was cut off reads as a shorter calendar: everything behind the cut would be deleted.
  if (!looksComplete(text)) {
    return unfit('TRUNCATED', 'that calendar arrived unfinished, so it has been left as it was.');
  }
  try {
    const parsed = parseIcsFeed(text);
    if (!parsed) return NOT_A_CALENDAR;
    const declared = countVevents(text);
    const events = parsed.events.map(feedEvent);
    if (declared > 0 && events.length === 0) {
      const why = `none of the ${declared} events in that calendar could be read, so it has been left as it was.`;
      return unfit('UNUSABLE', why);
    }
    return {
      kind: 'read',
      events: [...new Map(events.map((event) => [event.uid, event])).values()],
      name: tidy(parsed.name ?? ''),
      hintMs: icsRefreshHint(text),
      declared,
      dropped: parsed.unreadable,
      flattened: parsed.events.filter(
        ({ repeats, rrule, start }) => repeats && !(rrule && readRule(rrule, readWall(start.wall))),
      ).length,
    };
  } catch (failure) {
    return unfit('UNREADABLE', `that calendar could not be read: ${messageOf(failure)}`);
  }
}

const unfit = (code: UnfitFeed['code'], why: string): UnfitFeed => ({ kind: 'unfit', code, why });
const NOT_A_CALENDAR = unfit('NOT_A_CALENDAR', 'that address did not answer with a calendar.');

/** A file may hold several calendars, one after the other: the last one must have its end. */
function looksComplete(text: string): boolean {
  const marks = text.match(/^(?:BEGIN|END):VCALENDAR[ \t]*\r?$/gim) ?? [];
  return /^END/i.test(marks.at(-1) ?? '');
}

const countVevents = (text: string): number => text.match(/^BEGIN:VEVENT[ \t]*\r?$/gim)?.length ?? 0;

function feedEvent(event: ParsedEvent) {
  const { organiser, ...read } = fromFile(event);
  return {
    ...read,
    summary: tidy(event.summary, LONGEST_TEXT),
    location: tidy(event.location, LONGEST_TEXT),
    description: cut(event.description, LONGEST_DESCRIPTION),
    // Some publishers name them in another order each time.
    exdates: read.exdates.toSorted((one, other) => one - other),
    organiser: tidy(organiser ?? '', LONGEST_ADDRESS) || null,
    attendees: event.attendees
      .filter(({ address }) => address !== '')
      .map(({ address, name, status }) => ({
        address: tidy(address, LONGEST_ADDRESS),
        name: tidy(name, LONGEST_GUEST_NAME),
        status,
      })),
  };
}

/** The longest name that a calendar may have. */
const LONGEST_NAME = 120;

/** A stranger's text on one line. */
export const tidy = (text: string, most = LONGEST_NAME): string =>
  cut(text.replace(/[\s\x00-\x1F\x7F]+/g, ' ').trim(), most);
