import type BetterSqlite3 from 'better-sqlite3';
import { type Migration, migrateSchema } from './migrations.ts';

/**
 * The key of the conversation a row of `messages` belongs to: a message that names no other and is named by none is a
 * conversation of its own. An index holds exactly this expression, so write it exactly so.
 */
export const THREAD_KEY = "COALESCE(thread_id, folder || ':' || uidvalidity || ':' || uid)";

const NUMBERS = '(account_id, folder, uidvalidity, uid)';
const numbersOf = (row: 'OLD' | 'NEW') => `(${row}.account_id, ${row}.folder, ${row}.uidvalidity, ${row}.uid)`;

/** Notes that a conversation must be worked out again. It cannot conflict, so no write of messages can fail by it. */
function unsettle(row: 'OLD' | 'NEW'): string {
  const key = `COALESCE(${row}.thread_id, ${row}.folder || ':' || ${row}.uidvalidity || ':' || ${row}.uid)`;
  return `
    INSERT INTO unsettled (account_id, thread_id) SELECT ${row}.account_id, ${key}
    WHERE NOT EXISTS (SELECT 1 FROM unsettled WHERE account_id = ${row}.account_id AND thread_id = ${key});`;
}

/**
 * Rules for every table: no foreign keys and no trigger that can refuse a write, because single rows are inserted,
 * changed and deleted with SQL of the callers' own, in their own order. Ids that other records go on naming after
 * their row has gone are AUTOINCREMENT, so that they are never given twice.
 */
const MAIL_TABLES = `
  CREATE TABLE accounts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    email TEXT NOT NULL,
    last_arrival INTEGER NOT NULL DEFAULT 0
  );
  CREATE TABLE account_aliases (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL,
    address TEXT NOT NULL,
    name TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX account_aliases_account ON account_aliases (account_id);

  -- The long texts stand last: what lists read is then found without walking past them.
  CREATE TABLE messages (
    account_id INTEGER NOT NULL,
    folder TEXT NOT NULL,
    uidvalidity INTEGER NOT NULL,
    uid INTEGER NOT NULL,
    thread_id TEXT,
    date_utc INTEGER,
    fetched_at INTEGER,
    flags TEXT NOT NULL DEFAULT '[]',
    done_at INTEGER,
    outbound INTEGER NOT NULL DEFAULT 0,
    mailing_list INTEGER NOT NULL DEFAULT 0,
    starred INTEGER NOT NULL DEFAULT 0,
    snoozed_until INTEGER,
    has_attachment INTEGER,
    body_complete INTEGER NOT NULL DEFAULT 0,
    refill_tries INTEGER NOT NULL DEFAULT 0,
    blob_hash TEXT,
    message_id TEXT,
    calendar_uid TEXT,
    calendar_method TEXT,
    from_addr TEXT,
    subject TEXT,
    preview TEXT NOT NULL DEFAULT '',
    to_addrs TEXT,
    cc_addrs TEXT,
    refs TEXT,
    html TEXT,
    PRIMARY KEY (account_id, folder, uidvalidity, uid)
  );
  CREATE INDEX messages_blob ON messages (blob_hash, account_id, folder);
  CREATE INDEX messages_thread ON messages (account_id, thread_id);
  CREATE INDEX messages_conversation ON messages (account_id, ${THREAD_KEY});
  CREATE INDEX messages_arrival ON messages (account_id, fetched_at);
  CREATE INDEX messages_calendar ON messages (calendar_uid);
  CREATE INDEX messages_people ON messages (account_id, from_addr, to_addrs, cc_addrs, date_utc);
  -- All that a search without words looks at, newest last: the rows themselves are too wide to be read for it.
  CREATE INDEX messages_headers ON messages
    (account_id, date_utc, from_addr, subject, to_addrs, cc_addrs, folder, flags, starred, has_attachment);
  CREATE INDEX messages_incomplete ON messages (account_id, folder) WHERE body_complete = 0;
  CREATE INDEX messages_not_judged ON messages (account_id) WHERE has_attachment IS NULL AND blob_hash IS NOT NULL;

  -- Stored in the order in which lists are read. \`done\` says whether \`done_at\` is set.
  CREATE TABLE conversations (
    account_id INTEGER NOT NULL,
    place TEXT NOT NULL,
    done INTEGER NOT NULL,
    court TEXT NOT NULL,
    date INTEGER NOT NULL,
    thread_id TEXT NOT NULL,
    done_at INTEGER,
    snoozed_until INTEGER,
    starred INTEGER NOT NULL,
    unread INTEGER NOT NULL,
    messages INTEGER NOT NULL,
    folder TEXT NOT NULL,
    uidvalidity INTEGER NOT NULL,
    uid INTEGER NOT NULL,
    here INTEGER NOT NULL,
    here_unread INTEGER NOT NULL,
    sender TEXT NOT NULL,
    subject TEXT NOT NULL,
    PRIMARY KEY (account_id, place, done, court, date, thread_id)
  ) WITHOUT ROWID;
  CREATE INDEX conversations_thread ON conversations (account_id, thread_id, place);
  CREATE INDEX conversations_done ON conversations (account_id, place, done_at) WHERE done = 1;
  CREATE INDEX conversations_snoozed ON conversations (account_id, place, snoozed_until) WHERE snoozed_until IS NOT NULL;
  CREATE INDEX conversations_starred ON conversations (account_id, place, date) WHERE starred = 1;
  CREATE TABLE tallies (
    account_id INTEGER NOT NULL,
    place TEXT NOT NULL,
    yours INTEGER NOT NULL,
    theirs INTEGER NOT NULL,
    none INTEGER NOT NULL,
    here INTEGER NOT NULL,
    here_unread INTEGER NOT NULL,
    PRIMARY KEY (account_id, place)
  ) WITHOUT ROWID;
  CREATE TABLE left_out (
    account_id INTEGER NOT NULL,
    folder TEXT NOT NULL
  );
  CREATE TABLE unsettled (
    account_id INTEGER NOT NULL,
    thread_id TEXT NOT NULL
  );
  CREATE INDEX unsettled_thread ON unsettled (account_id, thread_id);
  CREATE TRIGGER messages_added AFTER INSERT ON messages BEGIN ${unsettle('NEW')} END;
  CREATE TRIGGER messages_gone AFTER DELETE ON messages BEGIN ${unsettle('OLD')} END;
  CREATE TRIGGER messages_changed AFTER UPDATE OF
    account_id, folder, uidvalidity, uid, thread_id, date_utc, fetched_at, flags, done_at, outbound, mailing_list,
    starred, snoozed_until, from_addr, subject
  ON messages BEGIN ${unsettle('OLD')} ${unsettle('NEW')} END;

  CREATE TABLE blobs (
    hash TEXT PRIMARY KEY,
    size INTEGER NOT NULL,
    data BLOB NOT NULL
  );
  CREATE INDEX blobs_size ON blobs (size, hash);
  CREATE TABLE synced_ranges (
    account_id INTEGER NOT NULL,
    folder TEXT NOT NULL,
    uidvalidity INTEGER NOT NULL,
    lo INTEGER NOT NULL,
    hi INTEGER NOT NULL
  );
  CREATE INDEX synced_ranges_folder ON synced_ranges (account_id, folder, uidvalidity);
  CREATE TABLE folders (
    account_id INTEGER NOT NULL,
    name TEXT NOT NULL,
    uidvalidity INTEGER NOT NULL,
    UNIQUE (account_id, name)
  );
  CREATE TABLE thread_map (
    account_id INTEGER NOT NULL,
    message_id TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    UNIQUE (account_id, message_id)
  );
  CREATE INDEX thread_map_thread ON thread_map (account_id, thread_id);
  CREATE TABLE search_map (
    id INTEGER PRIMARY KEY,
    account_id INTEGER NOT NULL,
    folder TEXT NOT NULL,
    uidvalidity INTEGER NOT NULL,
    uid INTEGER NOT NULL,
    UNIQUE (account_id, folder, uidvalidity, uid)
  );
  CREATE TRIGGER messages_renumbered AFTER UPDATE OF account_id, folder, uidvalidity, uid ON messages
  WHEN ${numbersOf('OLD')} <> ${numbersOf('NEW')} BEGIN
    DELETE FROM message_search WHERE rowid IN (SELECT id FROM search_map WHERE ${NUMBERS} = ${numbersOf('NEW')});
    DELETE FROM search_map WHERE ${NUMBERS} = ${numbersOf('NEW')};
    UPDATE search_map SET ${NUMBERS} = ${numbersOf('NEW')} WHERE ${NUMBERS} = ${numbersOf('OLD')};
  END;
  CREATE VIRTUAL TABLE message_search USING fts5 (
    subject, sender, body, content='', contentless_delete=1, prefix='1 2 3',
    tokenize='unicode61 remove_diacritics 2'
  );
  -- The pieces of the index are joined between the writes, not by them.
  INSERT INTO message_search (message_search, rank) VALUES ('automerge', 0);
  CREATE TABLE kept_marks (
    account_id INTEGER NOT NULL,
    blob_hash TEXT,
    message_id TEXT,
    fetched_at INTEGER,
    done_at INTEGER,
    starred INTEGER NOT NULL DEFAULT 0,
    snoozed_until INTEGER,
    noted_at INTEGER NOT NULL
  );
  CREATE INDEX kept_marks_blob ON kept_marks (account_id, blob_hash);
  CREATE INDEX kept_marks_message ON kept_marks (account_id, message_id);
  CREATE INDEX kept_marks_noted ON kept_marks (noted_at);

  CREATE TABLE secrets (
    scope TEXT NOT NULL,
    name TEXT NOT NULL,
    sealed BLOB,
    created_at INTEGER,
    PRIMARY KEY (scope, name)
  );

  CREATE TABLE outbox (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL,
    message_id TEXT NOT NULL,
    subject TEXT NOT NULL DEFAULT '',
    to_addrs TEXT NOT NULL DEFAULT '',
    thread_id TEXT,
    envelope TEXT NOT NULL DEFAULT '[]',
    invite TEXT,
    state TEXT NOT NULL DEFAULT 'queued',
    send_after INTEGER NOT NULL,
    attempts INTEGER NOT NULL DEFAULT 0,
    handed_at INTEGER,
    last_error TEXT,
    raw BLOB NOT NULL -- last: reading a column behind a large one walks through all of it
  );
  CREATE INDEX outbox_due ON outbox (account_id, state, send_after);

  CREATE TABLE drafts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL,
    rev INTEGER NOT NULL DEFAULT 1,
    state TEXT NOT NULL DEFAULT 'open',
    outbox_id INTEGER,
    kind TEXT NOT NULL DEFAULT 'new',
    alias_id INTEGER,
    to_addrs TEXT NOT NULL DEFAULT '',
    cc_addrs TEXT NOT NULL DEFAULT '',
    bcc_addrs TEXT NOT NULL DEFAULT '',
    subject TEXT NOT NULL DEFAULT '',
    in_reply_to TEXT,
    refs TEXT,
    thread_id TEXT,
    send_at INTEGER,
    forked_from INTEGER,
    updated_at INTEGER NOT NULL,
    session_id TEXT NOT NULL,
    closed_cleanly INTEGER NOT NULL DEFAULT 0,
    offer_count INTEGER NOT NULL DEFAULT 0,
    body_text TEXT NOT NULL DEFAULT '',
    body_html TEXT,
    prev_body_html TEXT
  );
  CREATE INDEX drafts_account ON drafts (account_id, state, updated_at);
  CREATE INDEX drafts_handed_off ON drafts (account_id) WHERE state = 'handed-off';
  CREATE TABLE draft_attachments (
    draft_id INTEGER NOT NULL,
    position INTEGER NOT NULL,
    filename TEXT NOT NULL,
    mime TEXT NOT NULL,
    bytes BLOB NOT NULL,
    PRIMARY KEY (draft_id, position)
  );

  CREATE TABLE rule_actions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL,
    action TEXT NOT NULL,
    thread_id TEXT NOT NULL,
    target TEXT NOT NULL DEFAULT '',
    by_rule TEXT NOT NULL DEFAULT '',
    queued_at INTEGER NOT NULL,
    fails INTEGER NOT NULL DEFAULT 0,
    last_error TEXT,
    state TEXT NOT NULL DEFAULT 'owed'
  );
  CREATE UNIQUE INDEX rule_actions_owed ON rule_actions (account_id, thread_id, action, target) WHERE state = 'owed';
  CREATE TABLE auto_sent (
    account_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    to_addr TEXT NOT NULL,
    at INTEGER NOT NULL,
    message_id TEXT
  );
  CREATE INDEX auto_sent_to ON auto_sent (account_id, kind, to_addr, at);
  CREATE INDEX auto_sent_message ON auto_sent (account_id, kind, message_id);
`;

const CALENDAR_AND_CONTACT_TABLES = `
  CREATE TABLE calendars (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    colour TEXT NOT NULL,
    kind TEXT NOT NULL DEFAULT 'local',
    url TEXT,
    read_only INTEGER NOT NULL DEFAULT 0,
    visible INTEGER NOT NULL DEFAULT 1,
    sync_token TEXT,
    last_sync_at INTEGER
  );
  CREATE TABLE events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    calendar_id INTEGER NOT NULL,
    uid TEXT NOT NULL,
    sequence INTEGER NOT NULL DEFAULT 0,
    received_sequence INTEGER,
    summary TEXT NOT NULL DEFAULT '',
    location TEXT NOT NULL DEFAULT '',
    starts_wall TEXT NOT NULL,
    ends_wall TEXT,
    tzid TEXT,
    all_day INTEGER NOT NULL DEFAULT 0,
    rrule TEXT,
    exdates TEXT NOT NULL DEFAULT '[]',
    organiser TEXT,
    status TEXT NOT NULL DEFAULT 'CONFIRMED',
    reminder_minutes INTEGER,
    invited_sequence INTEGER,
    invited_when TEXT,
    first_at INTEGER,
    last_at INTEGER,
    description TEXT NOT NULL DEFAULT '', -- last, with raw_ics: reading a column behind a long one walks through all of it
    raw_ics TEXT,
    UNIQUE (calendar_id, uid)
  );
  CREATE INDEX events_uid ON events (uid);
  CREATE INDEX events_span ON events (last_at, first_at);
  CREATE TABLE event_attendees (
    event_id INTEGER NOT NULL,
    address TEXT NOT NULL,
    name TEXT NOT NULL DEFAULT '',
    partstat TEXT NOT NULL DEFAULT 'NEEDS-ACTION'
  );
  CREATE INDEX event_attendees_event ON event_attendees (event_id);

  CREATE TABLE contact_books (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL
  );
  CREATE TABLE contacts (
    id INTEGER PRIMARY KEY,
    book_id INTEGER NOT NULL,
    uid TEXT NOT NULL,
    display_name TEXT NOT NULL,
    first_name TEXT,
    last_name TEXT,
    organisation TEXT,
    title TEXT,
    note TEXT,
    changed_at INTEGER NOT NULL DEFAULT 0,
    raw_vcard TEXT,
    UNIQUE (book_id, uid)
  );
  CREATE INDEX contacts_changed ON contacts (changed_at);
  CREATE INDEX contacts_finding ON contacts (book_id, display_name, first_name, last_name, organisation, changed_at);
  CREATE TABLE contact_fields (
    contact_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    label TEXT,
    value TEXT NOT NULL,
    position INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX contact_fields_contact ON contact_fields (contact_id);
  CREATE INDEX contact_fields_value ON contact_fields (kind, value COLLATE NOCASE);
  CREATE TABLE contact_groups (
    id INTEGER PRIMARY KEY,
    book_id INTEGER NOT NULL,
    uid TEXT NOT NULL,
    name TEXT NOT NULL,
    UNIQUE (book_id, uid)
  );
  CREATE TABLE contact_group_members (
    group_id INTEGER NOT NULL,
    contact_id INTEGER NOT NULL,
    PRIMARY KEY (group_id, contact_id)
  );
  CREATE INDEX contact_group_members_contact ON contact_group_members (contact_id);
`;

const SERVICE_LINK_TABLE = `
  CREATE TABLE service_attachment (
    only_row INTEGER PRIMARY KEY CHECK (only_row = 1),
    kind TEXT NOT NULL,
    server_url TEXT NOT NULL
  );
`;

const LONG_WORK_TABLE = `
  CREATE TABLE long_work (
    id INTEGER PRIMARY KEY,
    account_id INTEGER,
    work TEXT NOT NULL
  );
`;

/** How far down a folder is fetched: null until its server was asked. */
const FETCHED_WINDOW = `
  ALTER TABLE folders ADD COLUMN lowest INTEGER;
  ALTER TABLE folders ADD COLUMN depth INTEGER NOT NULL DEFAULT 0;
`;
/** Whoever answered before a meeting was moved has not answered its new time. */
const MOVED_MEETINGS = 'ALTER TABLE events ADD COLUMN asked_sequence INTEGER';

/**
 * Messages of the outbox that went to a server and are looked for in Sent. Without `due` the copy is there, and the
 * outbox keeps the bytes only until that copy is held here. What was sent before this table came is taken to be filed:
 * a copy that the person has deleted since must not come back.
 */
const SENT_COPY_TABLE = `
  CREATE TABLE sent_copies (
    outbox_id INTEGER PRIMARY KEY,
    account_id INTEGER NOT NULL,
    due INTEGER,
    tries INTEGER NOT NULL DEFAULT 0,
    folder TEXT
  );
  CREATE INDEX sent_copies_due ON sent_copies (account_id, due);
  INSERT INTO sent_copies (outbox_id, account_id, due)
    SELECT id, account_id, CASE state WHEN 'sending' THEN 0 END FROM outbox WHERE state IN ('sending', 'sent');
`;

/** Mail read by earlier versions is looked through once for what they misread. */
const MISREAD_MAIL = `
  INSERT INTO long_work (account_id, work)
  SELECT NULL, '{"kind":"find-misread","after":0}' WHERE EXISTS (SELECT 1 FROM messages);
`;

/**
 * Mail that its server no longer has (`absent.ts`), and what the server knows of each flag. Being small or empty, the new
 * columns are read without walking past the long texts before them.
 */
const WHAT_THE_SERVER_HAS = `
  ALTER TABLE messages ADD COLUMN absent INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE messages ADD COLUMN server_flags TEXT;
  ALTER TABLE messages ADD COLUMN told_at INTEGER;
  CREATE INDEX messages_absent ON messages (account_id, absent, folder, date_utc) WHERE absent > 0;
  DROP TRIGGER messages_changed;
  CREATE TRIGGER messages_changed AFTER UPDATE OF
    account_id, folder, uidvalidity, uid, thread_id, date_utc, fetched_at, flags, done_at, outbound, mailing_list,
    starred, snoozed_until, from_addr, subject, blob_hash, absent
  ON messages BEGIN ${unsettle('OLD')} ${unsettle('NEW')} END;
  ALTER TABLE folders ADD COLUMN checked TEXT;
  -- Copies of one message counted as several until now.
  INSERT INTO long_work (work) SELECT '{"kind":"count-copies-once"}' WHERE EXISTS (SELECT 1 FROM conversations);
`;

const LESS_WRITING = `
  -- Larger steps: pieces of the index are written anew less often, and a search still meets only a few.
  INSERT INTO message_search (message_search, rank) VALUES ('usermerge', 8);
  CREATE INDEX messages_written ON messages (account_id, to_addrs) WHERE outbound = 1;
`;

/** New mail that came without its body. It is new once more when that arrives: nothing could act on it before. */
const LATE_BODIES = 'ALTER TABLE messages ADD COLUMN late INTEGER NOT NULL DEFAULT 0';

/** With their numbers, so that a hundred thousand are counted without a look at each. */
const GONE_MAIL_COUNTED = `
  DROP INDEX messages_absent;
  CREATE INDEX messages_absent ON messages (account_id, absent, folder, date_utc, uidvalidity, uid) WHERE absent > 0;
`;

/** So that a message that is moved stays as read as it was here, also where its server was never told. */
const FLAGS_KEPT = `
  ALTER TABLE kept_marks ADD COLUMN flags TEXT;
  ALTER TABLE kept_marks ADD COLUMN server_flags TEXT;
`;

/** In the order of the hashes, as the messages' own index has them: so both are read together, each from end to end. */
const ROOM_TAKEN = `
  DROP INDEX blobs_size;
  CREATE INDEX blobs_room ON blobs (hash, size);
`;

/**
 * When a wait began that is to be no longer than it was meant to be, whatever the clock says since. Null: the message goes
 * at a time that the person chose.
 */
const WAITS_IN_THE_OUTBOX = 'ALTER TABLE outbox ADD COLUMN waits_since INTEGER';

/** With the wait in it, so that no look at what is due reads through the messages' bytes. */
const OUTBOX_DUE = `
  DROP INDEX outbox_due;
  CREATE INDEX outbox_due ON outbox (account_id, state, send_after, waits_since);
`;

/** The last try reached the server, and it wants a pause. */
const PUT_OFF_BY_SERVER = 'ALTER TABLE outbox ADD COLUMN put_off INTEGER NOT NULL DEFAULT 0';

/** A draft names the files that were too large to be kept with it. */
const FILES_MISSED = 'ALTER TABLE draft_attachments ADD COLUMN is_missing INTEGER NOT NULL DEFAULT 0';

/**
 * Every invitation to a meeting, oldest first: whom it went to, and from which address of which mailbox. It stands with the
 * meeting, since the outbox forgets what a removed mailbox has sent. The envelopes there are emptied after a while.
 */
const INVITATIONS = "ALTER TABLE events ADD COLUMN invitations TEXT NOT NULL DEFAULT '[]'";
const SENT_INVITATIONS = `
  ${INVITATIONS};
  UPDATE events SET invitations = (
    SELECT json_group_array(json_object(
      'sequence', json_extract(o.invite, '$.sequence'), 'accountId', o.account_id,
      'from', COALESCE(events.organiser, (SELECT email FROM accounts WHERE id = o.account_id)),
      'to', json('[' || replace(json_quote(o.to_addrs), ', ', '","') || ']'), 'withdrawn', json(CASE o.state WHEN 'failed' THEN 'true' ELSE 'false' END)))
    FROM (SELECT * FROM outbox WHERE invite IS NOT NULL ORDER BY id) o
    WHERE json_extract(o.invite, '$.eventId') = events.id
  ) WHERE invited_sequence IS NOT NULL
    AND id IN (SELECT json_extract(invite, '$.eventId') FROM outbox WHERE invite IS NOT NULL);
`;

/** What a program sent by itself. Conversations in which the out-of-office has answered are read anew. */
const SENT_BY_ITSELF = `
  ALTER TABLE messages ADD COLUMN automatic INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE auto_sent ADD COLUMN message_date INTEGER;
`;
const AUTOMATIC_MAIL = `
  ${SENT_BY_ITSELF}
  UPDATE messages SET has_attachment = NULL
  WHERE outbound = 1 AND blob_hash IS NOT NULL AND (account_id, thread_id) IN (
    SELECT account_id, thread_id FROM auto_sent JOIN thread_map USING (account_id, message_id) WHERE kind = 'ooo'
  );
  INSERT INTO unsettled (account_id, thread_id)
    SELECT account_id, ${THREAD_KEY} FROM messages
    WHERE calendar_uid IS NOT NULL AND calendar_method = 'REPLY' AND outbound = 1;
`;

/** The names of files, and words of scripts that put no space between them. What is found already stays so meanwhile. */
const MORE_IS_FOUND = `
  INSERT INTO long_work (work)
    SELECT json_object('kind', 'refill-index', 'below', MAX(rowid) + 1, 'left', COUNT(*))
    FROM messages HAVING COUNT(*) > 0;
`;

/** A message can be dated with a later time: the one at which it is to leave. */
const WRITTEN_AT = 'ALTER TABLE outbox ADD COLUMN written_at INTEGER';

/** Append only: a migration that has shipped is never edited. */
const MIGRATIONS: Migration[] = [
  MAIL_TABLES,
  CALENDAR_AND_CONTACT_TABLES,
  SERVICE_LINK_TABLE,
  LONG_WORK_TABLE,
  FETCHED_WINDOW,
  MOVED_MEETINGS,
  SENT_COPY_TABLE,
  MISREAD_MAIL,
  WHAT_THE_SERVER_HAS,
  LESS_WRITING,
  LATE_BODIES,
  GONE_MAIL_COUNTED,
  FLAGS_KEPT,
  ROOM_TAKEN,
  WAITS_IN_THE_OUTBOX,
  OUTBOX_DUE,
  FILES_MISSED,
  { whole: SENT_INVITATIONS, ifDamaged: INVITATIONS },
  PUT_OFF_BY_SERVER,
  { whole: AUTOMATIC_MAIL, ifDamaged: SENT_BY_ITSELF },
  MORE_IS_FOUND,
  // More signs of a misreading are known since.
  MISREAD_MAIL,
  WRITTEN_AT,
];

/** Every table with an `account_id` but `drafts`, whose rows go first and through a call of their own. */
export const MAILBOX_TABLES: readonly string[] = [
  'account_aliases',
  'messages',
  'synced_ranges',
  'folders',
  'thread_map',
  'search_map',
  'conversations',
  'tallies',
  'left_out',
  'unsettled',
  'kept_marks',
  'outbox',
  'sent_copies',
  'rule_actions',
  'auto_sent',
  'long_work',
];

/** Every table with a `thread_id` that follows when a conversation is named anew. Lists are worked out again instead. */
export const CONVERSATION_TABLES: readonly string[] = ['messages', 'thread_map', 'outbox', 'drafts', 'rule_actions'];

/** What a store counts up to when every step has been taken. */
export const SCHEMA_VERSION = MIGRATIONS.length;

export function migrateStore(db: BetterSqlite3.Database): void {
  migrateSchema(db, 'mail', MIGRATIONS);
}
