// Pages know these records too: nothing here may need Node.

/** An instant in epoch milliseconds. */
export type Ms = number;

/** "YYYY-MM-DDTHH:MM:SS": a wall clock without offset or "Z". */
export type Wall = string;

/** SHA-256 of some bytes, lower-case hex. */
export type Hash = string;

/** Names one stored message. A uid means nothing without its uidvalidity. */
export interface MessageKey {
  accountId: number;
  folder: string;
  uidvalidity: number;
  uid: number;
}

export interface CalendarRow {
  id: number;
  name: string;
  colour: string;
  kind: string;
  url: string | null;
  read_only: 0 | 1;
  visible: 0 | 1;
  last_sync_at: Ms | null;
}

export interface AttendeeRow {
  address: string;
  name: string;
  partstat: string;
}

export interface EventRow {
  id: number;
  calendar_id: number;
  uid: string;
  sequence: number;
  received_sequence: number | null;
  summary: string;
  location: string;
  description: string;
  starts_wall: Wall;
  ends_wall: Wall | null;
  tzid: string | null;
  all_day: 0 | 1;
  rrule: string | null;
  exdates: string;
  organiser: string | null;
  status: string;
  raw_ics: string | null;
  reminder_minutes: number | null;
  invited_sequence: number | null;
  invited_when: string | null;
  /** The version with which every guest was last asked again: answers to an earlier one are about another time. */
  asked_sequence: number | null;
  first_at: Ms | null;
  last_at: Ms | null;
}

export interface Occurrence {
  eventId: number;
  calendarId: number;
  startsAt: Ms;
  endsAt: Ms;
  summary: string;
  location: string;
  allDay: boolean;
  status: string;
  reminderMinutes: number | null;
  skipped: boolean;
  partial: boolean;
  partialReason: 'unsupported' | 'truncated' | null;
}

export interface ContactField {
  kind: 'email' | 'tel' | 'adr' | 'url';
  label: string | null;
  value: string;
}

/** A person as lists need them: an imported card can hold a photograph. */
export type ListedContact = Omit<ContactRow, 'raw_vcard'>;

export interface ContactRow {
  id: number;
  book_id: number;
  uid: string;
  display_name: string;
  first_name: string | null;
  last_name: string | null;
  organisation: string | null;
  title: string | null;
  note: string | null;
  raw_vcard: string | null;
  fields: ContactField[];
}

export interface Rule {
  id: string;
  name: string;
  enabled: boolean;
  stop: boolean;
  /** Null: every mailbox. */
  accountId: number | null;
  match: 'all' | 'any';
  when: { field: string; op: string; value: string }[];
  then: { action: string; hours?: number; folder?: string }[];
}

export interface RuleProposal extends Omit<Rule, 'id' | 'accountId'> {
  /** What it is drawn from, as a sentence. */
  reason: string;
}

/** Text, or an element to build. Pictures are "img-inline" with a `cid` and "img-placeholder" with an `index`. */
export type RichNode = string | { tag: string; attrs: Record<string, string | number>; children: RichNode[] };

export interface LinkVerdict {
  url: string;
  /** Where it really goes. */
  host: string;
  safe: boolean;
  warnings: { code: string; message: string }[];
}

export interface AttachmentInfo {
  /** Its place in the message, by which it is asked for. */
  index: number;
  filename: string;
  contentType: string;
  size: number;
  cid: string | null;
  inline: boolean;
}

export interface SecuredNote {
  kind: 'none' | 'signed' | 'encrypted';
  scheme?: string;
  note: string;
}

/** A time as a calendar file gives it. */
export interface ParsedWhen {
  /** Empty when missing or unreadable: never guessed. */
  wall: Wall | '';
  /** An IANA name, "UTC" for a time ending in Z; null for a floating time, a date and an unknown zone. */
  zone: string | null;
  allDay: boolean;
  /** Neither a zone nor a Z: the reader's own time, wherever that is. */
  floating: boolean;
  /** As published, in its own zone: a date, or a date and time. An unknown zone follows in brackets. */
  text: string;
}

export interface ParsedEvent {
  uid: string;
  sequence: number;
  /** The file names a version. Without one, `sequence` is 0. */
  versioned: boolean;
  summary: string;
  location: string;
  description: string;
  start: ParsedWhen;
  /** Its `wall` is in the zone of the start. */
  end: ParsedWhen;
  /** The zones that the two `text` are in. */
  startTzid: string | null;
  endTzid: string | null;
  /** As published. `repeats` also when there is a rule that cannot be read. */
  rrule: string | null;
  repeats: boolean;
  /** Instants; a date is its midnight in UTC. */
  exdates: Ms[];
  /** The one date of a series that this is about. */
  recurrence: Ms | null;
  organiser: { address: string; name: string };
  attendees: { address: string; name: string; status: string }[];
  alarmMinutes: number | null;
  cancelled: boolean;
}

export interface ParsedInvite extends ParsedEvent {
  method: string;
  /** Single dates of the series that the same message changes or adds. */
  changedDates: ParsedEvent[];
}

export interface CourtCounts {
  yours: number;
  theirs: number;
  none: number;
}

/** A conversation in a list, shown and named by its newest message. */
export interface ThreadRow extends Omit<MessageKey, 'accountId'> {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  preview: string;
  date: Ms | null;
  unread: boolean;
  outbound: boolean;
  starred: boolean;
  snoozedUntil: Ms | null;
  waitingMs: number | null;
  messages: number;
}

export interface DoneRow {
  threadId: string;
  from: string;
  to: string;
  subject: string;
  date: Ms | null;
  outbound: boolean;
  doneAt: Ms;
}

/** A line of the Drafts list. It never holds blind recipients. */
export interface DraftListRow {
  id: number;
  to_addrs: string;
  subject: string;
  snippet: string;
  updated_at: Ms;
  kind: string;
  attachments: number;
  forked_from: number | null;
  closed_cleanly: 0 | 1;
}

/** A message on its way out. Blind recipients are never among `to_addrs`. */
export interface OutboxRow {
  id: number;
  account_id: number;
  message_id: string;
  subject: string;
  to_addrs: string;
  thread_id: string | null;
  /** "failed": given up. "unknown": nobody can tell whether it went, and the person has to say. */
  state: 'queued' | 'sending' | 'sent' | 'failed' | 'unknown';
  send_after: Ms;
  /** When the whole message was with the server, which may not have answered. */
  handed_at: Ms | null;
  /** Why it failed; for a sent message, who did not get it. */
  last_error: string | null;
}

/** Puts a meeting back as it was before an invitation that never left. */
export interface InviteUndo {
  sequence: number | null;
  when: string | null;
  /** The version with which everybody was last asked again. */
  asked?: number | null;
  /** The version that this undoes. Records of older programs name none. */
  sent?: number;
  answers: { address: string; status: string }[];
}

/** An address that a mailbox sends from. */
export interface StoredIdentity {
  /** "<accountId>", or "<accountId>:<aliasId>". */
  key: string;
  accountId: number;
  /** Null: the mailbox's own address. */
  aliasId: number | null;
  address: string;
  own: boolean;
  name: string | null;
}

/** How much stored mail takes, in bytes of the messages as they came. */
export interface RoomTaken {
  bytes: number;
  emails: number;
  folders: { accountId: number; folder: string; count: number; bytes: number }[];
  biggest: {
    accountId: number;
    folder: string;
    subject: string;
    fromAddr: string;
    date: Ms | null;
    bytes: number;
    threadId: string;
  }[];
}
