import type { RunResult } from 'better-sqlite3';
import { bareAddress } from '../addresses.ts';
import type { Hash, MessageKey, Ms } from '../records.ts';
import { DAY_MS } from '../zones.ts';
import { type Absence, HERE, makeRoom, replaceAbsent } from './absent.ts';
import { ownAddresses } from './accounts.ts';
import { settleIfMany } from './conversations.ts';
import { withFlag } from './flags.ts';
import type { Store } from './index.ts';
import { withServerFlags } from './marks.ts';
import { joinConversation, messageIds } from './threading.ts';

export interface MessageRow {
  // a row of `messages`, every column by its name
  account_id: number;
  folder: string;
  uidvalidity: number;
  uid: number;
  thread_id: string | null;
  message_id: string | null;
  refs: string | null;
  subject: string | null;
  from_addr: string | null;
  to_addrs: string | null;
  cc_addrs: string | null;
  preview: string;
  html: string | null;
  date_utc: Ms | null;
  fetched_at: Ms;
  flags: string;
  done_at: Ms | null;
  outbound: 0 | 1;
  mailing_list: 0 | 1;
  /** A program sent it by itself, perhaps in the person's name. */
  automatic: 0 | 1;
  body_complete: 0 | 1;
  blob_hash: Hash | null;
  starred: 0 | 1;
  snoozed_until: Ms | null;
  has_attachment: 0 | 1 | null;
  calendar_uid: string | null;
  calendar_method: string | null;
  refill_tries: number;
  absent: Absence;
  /** What the server was last known to have; null: the same as `flags`. */
  server_flags: string | null;
  /** When the server last accepted a flag from here. */
  told_at: Ms | null;
  /** It was new without its body. Its arrival is that of the body, once that is here. */
  late: 0 | 1;
}

/** One of many: its HTML stays where it is, since that of a long conversation takes a hundred megabytes. */
export type MessageBrief = Omit<MessageRow, 'html'>;

export const BRIEF = `account_id, folder, uidvalidity, uid, thread_id, message_id, refs, subject, from_addr, to_addrs,
  cc_addrs, preview, date_utc, fetched_at, flags, done_at, outbound, mailing_list, body_complete, blob_hash, starred,
  snoozed_until, has_attachment, calendar_uid, calendar_method, refill_tries, absent, server_flags, told_at, late,
  automatic`;

export interface PutMessage extends MessageKey {
  blobHash?: Hash | null;
  bodyComplete?: boolean;
  messageId?: string | null;
  subject?: string | null;
  fromAddr?: string | null;
  to?: string | string[] | null;
  cc?: string | string[] | null;
  inReplyTo?: string | null;
  references?: string | string[] | null;
  listUnsubscribe?: string | null;
  automatic?: boolean;
  dateUtc?: Ms | null;
  flags?: string | null; // JSON text of a list
  hasAttachment?: boolean | null; // null = not yet judged
  previewText?: string | null; // the whole plain text
  html?: string | null;
  calendarUid?: string | null;
  calendarMethod?: string | null;
  /** Older than what is held here: a new row's arrival is 0, and nobody takes it for new mail. */
  oldMail?: boolean;
  /** Read anew from the stored bytes: it says nothing about the server. */
  reread?: boolean;
}

/** Characters of the text that a list shows beside the subject. */
const PREVIEW_LENGTH = 300;
/** Enough of a text to find the preview in, however it is spaced. */
const PREVIEW_SOURCE = 20_000;
/** A move that was noted but whose message never came back under its new place is forgotten after this long. */
const MARKS_KEPT_MS = 30 * DAY_MS;

const AT_KEY = 'account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?';

/** What was done with a message here, and when it came: it goes with the message wherever the server files it. */
interface Marks extends Pick<MessageRow, 'done_at' | 'starred' | 'snoozed_until'> {
  flags?: string;
  server_flags?: string | null;
  late?: 0 | 1;
  fetched_at: Ms | null;
}

/** What a message says of itself, as columns. Null: this copy does not say. */
interface Content extends Omit<MessageRow, Numbers | keyof Marks | ServerSide | 'refill_tries' | 'flags'> {
  flags: string | null;
}
type ServerSide = 'absent' | 'server_flags' | 'told_at';
type Numbers = 'account_id' | 'folder' | 'uidvalidity' | 'uid';

const INSERT = `
  INSERT OR FAIL INTO messages (
    account_id, folder, uidvalidity, uid, thread_id, message_id, refs, subject, from_addr, to_addrs, cc_addrs, date_utc,
    flags, outbound, mailing_list, body_complete, blob_hash, has_attachment, calendar_uid, calendar_method, preview,
    html, fetched_at, done_at, starred, snoozed_until, late,
    server_flags, automatic
  ) VALUES (
    @accountId, @folder, @uidvalidity, @uid, @thread_id, @message_id, @refs, @subject, @from_addr, @to_addrs, @cc_addrs,
    @date_utc, COALESCE(@flags, '[]'), @outbound, @mailing_list, @body_complete, @blob_hash, @has_attachment,
    @calendar_uid, @calendar_method, @preview, @html, @fetched_at, @done_at, @starred, @snoozed_until, @late,
    @server_flags, @automatic
  )`;

/**
 * A message never changes on its server, so what an earlier copy told stays known when this one leaves it out. Its flags
 * do: `reconcile` follows them.
 */
const UPDATE = `
  UPDATE messages SET
    thread_id = COALESCE(@thread_id, thread_id), message_id = COALESCE(@message_id, message_id),
    refs = COALESCE(@refs, refs), subject = COALESCE(@subject, subject), from_addr = COALESCE(@from_addr, from_addr),
    to_addrs = COALESCE(@to_addrs, to_addrs), cc_addrs = COALESCE(@cc_addrs, cc_addrs),
    date_utc = COALESCE(@date_utc, date_utc),
    outbound = CASE WHEN @from_addr IS NULL THEN outbound ELSE @outbound END,
    mailing_list = CASE WHEN @body_complete THEN @mailing_list ELSE MAX(mailing_list, @mailing_list) END,
    automatic = CASE WHEN @body_complete THEN @automatic ELSE automatic END,
    body_complete = MAX(body_complete, @body_complete), blob_hash = COALESCE(@blob_hash, blob_hash),
    has_attachment = COALESCE(@has_attachment, has_attachment),
    calendar_uid = COALESCE(@calendar_uid, calendar_uid), calendar_method = COALESCE(@calendar_method, calendar_method),
    preview = CASE WHEN @preview = '' THEN preview ELSE @preview END, html = COALESCE(@html, html)
  WHERE account_id = @accountId AND folder = @folder AND uidvalidity = @uidvalidity AND uid = @uid`;

export function putMessage(store: Store, m: PutMessage): void {
  store.atomic(() => {
    settleIfMany(store);
    const own = ownAddresses(store, m.accountId);
    // The mailbox was removed while this message was on its way.
    if (!own) return;
    const { accountId, folder, uidvalidity, uid } = m;
    const key = { accountId, folder, uidvalidity, uid };
    const content = contentOf(store, m, own);
    const held = heldAt(store, m);
    if (held !== undefined) {
      if (content.body_complete) arriveNow(store, accountId, held);
      store.sql(UPDATE).run({ ...key, ...content });
    }
    const rowid =
      held ??
      store.sql(INSERT).run({ ...key, ...content, late: 0, server_flags: null, ...marksOfNew(store, m, content) })
        .lastInsertRowid;
    replaceAbsent(store, Number(rowid));
  });
}

/** The row of this number. A message that the server has given up makes room: the number may name another now. */
function heldAt(store: Store, { accountId, folder, uidvalidity, uid, reread }: PutMessage): number | undefined {
  const held = store
    .sql(`SELECT rowid, absent FROM messages WHERE ${AT_KEY}`)
    .get(accountId, folder, uidvalidity, uid) as { rowid: number; absent: Absence } | undefined;
  if (held === undefined || held.absent === HERE || reread) return held?.rowid;
  makeRoom(store, held.rowid);
  return undefined;
}

export function getMessage(store: Store, key: MessageKey): MessageRow | null {
  const row = store
    .sql(`SELECT * FROM messages WHERE ${AT_KEY}`)
    .get(key.accountId, key.folder, key.uidvalidity, key.uid);
  return (row as MessageRow | undefined) ?? null;
}

export function copiesOf(store: Store, key: MessageKey): MessageRow[] {
  const message = getMessage(store, key);
  if (!message?.blob_hash) return message ? [message] : [];
  return store
    .sql('SELECT * FROM messages WHERE blob_hash = ? AND account_id = ?')
    .all(message.blob_hash, key.accountId) as MessageRow[];
}

/** What the person did here. The server may not know of it yet. */
export function setFlags(store: Store, m: MessageKey & { flags: string[] }): void {
  store
    .sql(`UPDATE messages SET server_flags = COALESCE(server_flags, flags), flags = ? WHERE ${AT_KEY}`)
    .run(JSON.stringify(m.flags), m.accountId, m.folder, m.uidvalidity, m.uid);
}

/** What it answers takes the marks back, and tells whether they were still waiting for the message. */
export function noteMoved(store: Store, key: MessageKey): () => boolean {
  const place = [key.accountId, key.folder, key.uidvalidity, key.uid];
  const noted = keepMarks(store, AT_KEY, place);
  return () => {
    // The message may have come and taken them, and another's have got the row's number.
    const { changes } = store
      .sql(`
        DELETE FROM kept_marks WHERE rowid = ? AND (account_id, blob_hash, message_id) IS (
          SELECT account_id, blob_hash, message_id FROM messages WHERE ${AT_KEY})`)
      .run(noted.lastInsertRowid, ...place);
    return changes > 0;
  };
}

/** The server has accepted this flag, or that it is taken off: what it says of it from now on is nobody else's change. */
export function noteServerFlag(store: Store, key: MessageKey, flag: string, on: boolean): void {
  const held = getMessage(store, key);
  if (!held) return;
  store
    .sql(`UPDATE messages SET server_flags = ?, told_at = ? WHERE ${AT_KEY}`)
    .run(
      withFlag(held.server_flags ?? held.flags, flag, on),
      Date.now(),
      ...[key.accountId, key.folder, key.uidvalidity, key.uid],
    );
}

/** Notes the marks of the rows that `where` names, for when the same messages come back under other numbers. */
function keepMarks(store: Store, where: string, values: (string | number)[]): RunResult {
  const now = Date.now();
  store.sql('DELETE FROM kept_marks WHERE noted_at < ?').run(now - MARKS_KEPT_MS);
  return store
    .sql(`
      INSERT INTO kept_marks
        (account_id, blob_hash, message_id, fetched_at, done_at, starred, snoozed_until, flags, server_flags, noted_at)
      SELECT account_id, blob_hash, message_id, fetched_at, done_at, starred, snoozed_until, flags, server_flags, ?
      FROM messages WHERE ${where}`)
    .run(now, ...values);
}

function contentOf(store: Store, m: PutMessage, own: Set<string>): Content {
  const messageId = m.messageId?.trim() || null;
  const references = messageIds(m.references);
  const named = [...references, ...messageIds(m.inReplyTo), ...messageIds(messageId)];
  return {
    thread_id: joinConversation(store, m.accountId, [...new Set(named)]),
    message_id: messageId,
    refs: references.join(' ') || null,
    subject: m.subject ?? null,
    from_addr: m.fromAddr ?? null,
    to_addrs: addressLine(m.to),
    cc_addrs: addressLine(m.cc),
    date_utc: m.dateUtc ?? null,
    flags: m.flags ?? null,
    outbound: own.has(bareAddress(m.fromAddr)) ? 1 : 0,
    mailing_list: m.listUnsubscribe?.trim() ? 1 : 0,
    automatic: m.automatic ? 1 : 0,
    body_complete: m.bodyComplete ? 1 : 0,
    blob_hash: m.blobHash ?? null,
    has_attachment: typeof m.hasAttachment === 'boolean' ? (m.hasAttachment ? 1 : 0) : null,
    calendar_uid: m.calendarUid ?? null,
    calendar_method: m.calendarMethod?.toUpperCase() ?? null,
    preview: previewOf(m.previewText),
    html: m.html ?? null,
  };
}

const UNMARKED = { flags: '[]', server_flags: null, starred: 0 } as const;

function marksOfNew(store: Store, { accountId, oldMail }: PutMessage, content: Content): Marks {
  const kept = takeKeptMarks(store, accountId, content);
  if (kept) return kept;
  const copy = store
    .sql(`
      SELECT done_at, starred, snoozed_until, flags, server_flags FROM messages
      WHERE blob_hash = ? AND account_id = ? LIMIT 1`)
    .get(content.blob_hash, accountId) as Pick<MessageRow, keyof Marks> | undefined;
  return {
    fetched_at: oldMail ? 0 : nextArrival(store, accountId),
    done_at: copy?.done_at ?? (content.outbound ? doneBefore(store, accountId, content) : null),
    starred: withServerFlags(copy ?? UNMARKED, content.flags ?? '[]').starred,
    snoozed_until: copy?.snoozed_until ?? null,
    late: oldMail || content.body_complete ? 0 : 1,
  };
}

/** The body of a new message has come after it: whoever looks for new mail passed it over until now. */
function arriveNow(store: Store, accountId: number, rowid: number): void {
  const waited = store.sql('SELECT 1 FROM messages WHERE rowid = ? AND late AND NOT body_complete').get(rowid);
  if (!waited) return;
  store.sql('UPDATE messages SET fetched_at = ? WHERE rowid = ?').run(nextArrival(store, accountId), rowid);
}

function takeKeptMarks(store: Store, accountId: number, content: Content): Marks | undefined {
  const kept = store
    .sql(`
      SELECT rowid, fetched_at, done_at, starred, snoozed_until, flags, server_flags FROM kept_marks
      WHERE account_id = @accountId AND blob_hash = @blob_hash
      UNION ALL
      SELECT rowid, fetched_at, done_at, starred, snoozed_until, flags, server_flags FROM kept_marks
      WHERE account_id = @accountId AND message_id = @message_id AND (blob_hash IS NULL OR @blob_hash IS NULL)
      ORDER BY rowid DESC LIMIT 1`)
    .get({ accountId, blob_hash: content.blob_hash, message_id: content.message_id }) as
    | (Marks & { rowid: number; flags: string | null; server_flags: string | null })
    | undefined;
  if (!kept) return undefined;
  const { rowid, flags, server_flags, ...marks } = kept;
  store.sql('DELETE FROM kept_marks WHERE rowid = ?').run(rowid);
  if (flags === null || content.flags === null) return marks;
  return { ...marks, ...withServerFlags({ flags, server_flags, starred: marks.starred }, content.flags) };
}

/** Arrivals rise strictly, also when the clock is set back: whoever looks for new mail compares nothing else. */
function nextArrival(store: Store, accountId: number): Ms {
  const last = store.sql('SELECT last_arrival FROM accounts WHERE id = ?').pluck().get(accountId) as Ms;
  const arrival = Math.max(last + 1, Date.now());
  store.sql('UPDATE accounts SET last_arrival = ? WHERE id = ?').run(arrival, accountId);
  return arrival;
}

/** The Sent copy of the answer that settled a conversation must not reopen it. */
function doneBefore(store: Store, accountId: number, content: Content): Ms | null {
  if (content.thread_id === null || content.date_utc === null) return null;
  const doneAt = store
    .sql('SELECT MAX(done_at) FROM messages WHERE account_id = ? AND thread_id = ?')
    .pluck()
    .get(accountId, content.thread_id) as Ms | null;
  if (doneAt === null || content.date_utc <= doneAt) return doneAt;
  const writtenAt = store
    .sql('SELECT written_at FROM outbox WHERE account_id = ? AND message_id = ?')
    .pluck()
    .get(accountId, content.message_id) as Ms | null | undefined;
  return writtenAt && writtenAt <= doneAt ? doneAt : null;
}

function addressLine(value: string | string[] | null | undefined): string | null {
  if (value === null || value === undefined) return null;
  return typeof value === 'string' ? value : value.join(', ');
}

function previewOf(text: string | null | undefined): string {
  const start = (text ?? '').trimStart().slice(0, PREVIEW_SOURCE);
  // A cut inside a surrogate pair would leave half a character.
  return start
    .replace(/\s+/g, ' ')
    .slice(0, PREVIEW_LENGTH)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd();
}
