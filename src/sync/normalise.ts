import type { Ms } from '@veltrane/desktop-core';
import type { FetchMessageObject } from 'imapflow';
import { type Person, writtenPerson } from './people.ts';
import { readAside } from './readers.ts';

/** One message as it came from the server, flat, ready for the store. */
export interface FetchedMessage {
  uid: number;
  messageId: string | null;
  subject: string | null;
  /** "Name <address>", or what there is of it. */
  from: string | null;
  /** Each "Name <address>" or an address alone. */
  to: string[];
  cc: string[];
  inReplyTo: string | null;
  /** Message ids joined by one space. */
  references: string | null;
  listUnsubscribe: string | null;
  /** A program sent it by itself. */
  automatic: boolean;
  /** Null: not judged, because no body was read. */
  hasAttachment: boolean | null;
  /** Of the files that somebody sent along. */
  fileNames: string[];
  calendarUid: string | null;
  /** In capitals. */
  calendarMethod: string | null;
  date: Ms | null;
  flags: string[];
  /** The raw message, byte for byte; null when the server sent no body. */
  source: Buffer | null;
  text: string;
  /** As the sender wrote it: never to be shown unsanitised. */
  html: string | null;
}

/** What the library tells of one message. */
export type Fetched = Pick<FetchMessageObject, 'uid'> & Partial<FetchMessageObject>;

/** Never fails: one odd message must not stop a fetch of thousands. What cannot be read is null, the bytes stay whole. */
export async function normalise(fetched: Fetched): Promise<FetchedMessage> {
  const { envelope = {} } = fetched;
  const source = fetched.source ?? null;
  const whole = source ? await readAside(source) : null;
  // What cannot be taken apart still says in its header who wrote it, and about what.
  const body = whole ?? (source ? await readAside(headerOf(source)) : null);
  return {
    uid: fetched.uid,
    messageId: envelope.messageId || body?.messageId || null,
    subject: body?.subject ?? (envelope.subject || null),
    from: senderOf(envelope.from, body?.from ? [body.from] : []),
    to: recipientsOf(envelope.to, body?.to),
    cc: recipientsOf(envelope.cc, body?.cc),
    inReplyTo: envelope.inReplyTo || body?.inReplyTo || null,
    references: body?.references.join(' ') || null,
    listUnsubscribe: body?.listUnsubscribe ?? null,
    automatic: body?.automatic ?? false,
    hasAttachment: whole?.hasAttachment ?? null,
    fileNames: whole?.fileNames ?? [],
    calendarUid: body?.calendarUid ?? null,
    calendarMethod: body?.calendarMethod ?? null,
    date: dateOf(timeOf(envelope.date ?? body?.date), timeOf(fetched.internalDate)),
    flags: [...(fetched.flags ?? [])],
    source,
    text: body?.text ?? '',
    html: body?.html ?? null,
  };
}

function headerOf(source: Buffer): Buffer {
  const end = source.indexOf('\r\n\r\n');
  return end === -1 ? source : source.subarray(0, end + 4);
}

/** What a widespread server writes where an address lacks a part, or cannot be read by it. */
const FILLER = /^MISSING_MAILBOX(?=@)|@(?:MISSING_DOMAIN|SYNTAX_ERROR)$/g;

/** The message's own header tells more than the server's reading of it, which stumbles over many that people write. */
function people(listed: Person[] = [], read: Person[] = []): Person[] {
  if (read.length > 0) return read;
  return listed.map(({ name, address = '' }) => ({ name, address: address.replace(FILLER, '').replace(/^@.*/, '') }));
}

function senderOf(listed?: Person[], read?: Person[]): string | null {
  const [sender] = people(listed, read);
  return (sender && writtenPerson(sender)) || null;
}

function recipientsOf(listed?: Person[], read?: Person[]): string[] {
  return people(listed, read)
    .filter(({ address }) => address)
    .map(writtenPerson);
}

/** How far a sender's clock may run ahead of the server's: time zones are often wrong by hours, never by days. */
const CLOCK_TOLERANCE_MS = 24 * 60 * 60 * 1000;

/** A message cannot be younger than its arrival: one dated years ahead would stay on top of every list till then. */
function dateOf(written: Ms | null, arrived: Ms | null): Ms | null {
  if (written === null || arrived === null) return written ?? arrived;
  return written > arrived + CLOCK_TOLERANCE_MS ? arrived : written;
}

function timeOf(date: Date | string | Ms | null | undefined): Ms | null {
  const time = date === undefined || date === null ? Number.NaN : new Date(date).getTime();
  return Number.isNaN(time) ? null : time;
}
