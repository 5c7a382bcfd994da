import { Refusal, type Unreadable } from '@veltrane/desktop-core';
import { PREFERENCES, type ProgramPreference } from '../../bridge/operations/preferences.ts';
import type { Calendar } from '../calendar/index.ts';
import type { CarriedGroup } from '../contacts/carried-groups.ts';
import type { Contacts } from '../contacts/index.ts';
import type { MailboxSettings } from '../mailbox/carried-settings.ts';
import type { Mailbox } from '../mailbox/index.ts';
import type { Subscriptions } from '../subscriptions/index.ts';

export const FILE_NAME = 'Veltrane Mail setup.json';
export const KIND = 'veltrane-mail-setup';
/** The version that is written, and the highest that is read. */
export const VERSION = 1;

/** A larger file is not read, so none is written. */
export const LARGEST_FILE = 50 * 1024 * 1024;

/** The preferences that a file carries, in its order. */
export const APP_PREFS = Object.entries(PREFERENCES)
  .filter(([, isCarried]) => isCarried)
  .map(([name]) => name as ProgramPreference);

/** A person's choices for another computer. It never holds a password, a token or mail. */
export interface SetupFile {
  kind: typeof KIND;
  version: number;
  savedAt: number;
  app: string;
  prefs: Partial<Record<ProgramPreference, string>>;
  mailboxes: {
    email: string;
    settings: MailboxSettings;
    /** A sign-off of null is the mailbox's; an empty one is none. */
    aliases: { address: string; name: string | null; signature: string | null }[];
  }[];
  /** Each names its mailbox by its address: numbers mean nothing elsewhere. Null is every mailbox. */
  rules: object[];
  /** vCards. */
  contacts: string;
  groups: CarriedGroup[];
  /**
   * Each event is a whole iCalendar file. What cannot be written there stands beside them: which events never remind, and
   * how often the person changed what somebody else organises, whose number the file has.
   */
  calendars: {
    name: string;
    colour: string;
    events: string[];
    neverRemind: string[];
    changed: { uid: string; sequence: number }[];
  }[];
  subscriptions: { url: string; name: string; colour: string; refreshMs: number }[];
  /** It is not whole: so many could not be read when it was saved. */
  unreadable?: Unreadable;
}

/** What a file is made of and brought back into. */
export interface SetupParts {
  mailbox: Mailbox;
  contacts: Contacts;
  calendar: Calendar;
  /** Null when subscribed calendars could not be opened. */
  subscriptions: Subscriptions | null;
}

export type Fields = Record<string, unknown>;

/** Whatever is no record has no fields. */
export const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value !== null ? { ...value } : {});

/** Answers what the file holds, of which nothing is trusted yet. */
export function readSetup(text: string): Fields {
  const file = parsed(text);
  const version = Number(file.version);
  if (file.kind !== KIND || !(version >= 1)) throw new Refusal('NOT_A_SETUP', 'That file is not a Mail setup.');
  if (version > VERSION) {
    throw new Refusal('TOO_NEW', 'That setup was saved by a newer Mail. Update this one first.');
  }
  return file;
}

function parsed(text: string): Fields {
  try {
    return fieldsOf(JSON.parse(text));
  } catch {
    return {};
  }
}
