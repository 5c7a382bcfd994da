import type BetterSqlite3 from 'better-sqlite3';
import { faultKind } from '../file-faults.ts';
import type {
  AttendeeRow,
  CalendarRow,
  ContactRow,
  EventRow,
  Hash,
  ListedContact,
  MessageKey,
  Ms,
  Occurrence,
  RoomTaken,
} from '../records.ts';
import { messageOf } from '../refusal.ts';
import * as absent from './absent.ts';
import type { StoredIdentity } from './accounts.ts';
import * as accounts from './accounts.ts';
import * as blobs from './blobs.ts';
import type { MessageAbout, PutEvent } from './calendar.ts';
import * as calendar from './calendar.ts';
import type { PutContact } from './contacts.ts';
import * as contacts from './contacts.ts';
import { type Delivered, type Delivery, ownBytes, writeDelivery } from './deliveries.ts';
import type { DraftListRow, DraftRow, DraftSave, DraftSaved } from './drafts.ts';
import * as drafts from './drafts.ts';
import { type EventFile, type EventsImported, importEvents } from './event-files.ts';
import { type FeedStored, type FetchedFeed, storeFeed } from './feeds.ts';
import { markSomeRead, type Reached, type ReadPortion } from './folder-read.ts';
import type { CourtCounts, DoneRow, FolderRow, ListAsk, ThreadRow, ThreadsAsk } from './lists.ts';
import * as lists from './lists.ts';
import type { FolderAsk, LongWork, Refilling } from './long-work.ts';
import * as longWork from './long-work.ts';
import { mend } from './mending.ts';
import type { MessageBrief, MessageRow, PutMessage } from './messages.ts';
import * as messages from './messages.ts';
import { openDatabase } from './open.ts';
import type { OutboxInvite, OutboxRow, Queued, QueueSend } from './outbox.ts';
import * as outbox from './outbox.ts';
import * as owed from './owed.ts';
import type { CheckedState, FetchedWindow, RangeAsk } from './ranges.ts';
import * as ranges from './ranges.ts';
import { type Reconciled, reconcile, type ServerAnswer } from './reconcile.ts';
import { roomTaken } from './room.ts';
import { migrateStore } from './schema.ts';
import * as search from './search.ts';
import * as searchIndex from './search-index.ts';
import { type SecretBackend, type SecretStore, secretStore } from './secrets.ts';
import * as sentCopies from './sent-copies.ts';
import { ServiceAttachment } from './service-attachment.ts';
import { StoreThread } from './thread.ts';
import { presentThread } from './threading.ts';
import { givingWay, isAsked, type Turn, type Turns } from './turns.ts';
import { type PortionHeard, Upkeep } from './upkeep.ts';

export interface StoreOptions {
  /** Origins of the AI account services this build may connect to. Without it none is accepted. */
  accountServices?: string[];
  /** Only for the store's own thread: how it gives way to the other one, and whom it tells of long work. */
  givesWay?: Turns;
  onPortion?: PortionHeard;
}

/** Characters of a calendar that take longer to read than windows can wait. */
const LARGE_CALENDAR = 100_000;
/** After damage in the mail itself. */
const MENDING_PAUSE_MS = 60_000;

/**
 * The local store: one SQLite file, one connection, synchronous calls.
 *
 * A method that opens a transaction of its own is never called inside one; its module says so.
 * Every other method may be called singly or inside a caller's `transaction`.
 */
export class Store {
  readonly db: BetterSqlite3.Database;
  readonly attachment: ServiceAttachment;
  readonly #upkeep: Upkeep;
  #notAgainBefore = 0;
  readonly #thread: StoreThread;
  readonly #turn: Turn;
  /** Whether the program's own thread waits for its turn to write. Always false there. */
  readonly isAsked: () => boolean;
  readonly #statements = new Map<string, BetterSqlite3.Statement>();

  constructor(path: string, options: StoreOptions = {}) {
    this.db = openDatabase(path);
    try {
      migrateStore(this.db);
    } catch (failure) {
      this.db.close();
      throw failure;
    }
    const { givesWay, onPortion } = options;
    const thread = new StoreThread(givesWay ? null : path, (...portion) => this.#upkeep.heard(...portion));
    this.#thread = thread;
    this.#turn = givesWay ? givingWay(givesWay) : (write) => thread.turn(write);
    this.isAsked = () => givesWay !== undefined && isAsked(givesWay);
    this.#upkeep = new Upkeep(this, thread, onPortion);
    this.attachment = new ServiceAttachment(this, options.accountServices ?? []);
  }

  /** Prepares a statement once and keeps it. For texts written in the code, never for texts made from input. */
  sql(text: string): BetterSqlite3.Statement {
    const held = this.#statements.get(text);
    // Another caller of the same text may have asked for bare values.
    if (held) return held.reader ? held.pluck(false).raw(false) : held;
    const statement = this.db.prepare(text);
    if (!statement.readonly) this.#writeInTurn(statement);
    this.#statements.set(text, statement);
    return statement;
  }

  /** Outside a transaction a statement is one of its own. */
  #writeInTurn(statement: BetterSqlite3.Statement): void {
    for (const way of ['run', 'get', 'all'] as const) {
      const write = statement[way].bind(statement) as (...values: unknown[]) => never;
      statement[way] = (...values) => (this.db.inTransaction ? write(...values) : this.#turn(() => write(...values)));
    }
  }

  /** Commits when `fn` returns, rolls back and passes the failure on when it throws; see `atomic`. Never nests. */
  transaction<T>(fn: () => T): T {
    if (this.db.inTransaction) throw new Error('A store transaction was opened inside another one.');
    return this.atomic(() => {
      const result = fn();
      if (result instanceof Promise) throw new Error('A store transaction cannot wait for a promise.');
      return result;
    });
  }

  /**
   * Several statements that hold together: a transaction of their own, or a part of the caller's, who then must not
   * go on after a failure. No savepoint is set: each makes the search index write out what it has gathered.
   *
   * `fn` runs a second time when the first came upon damage that could be mended.
   */
  atomic<T>(fn: () => T): T {
    if (this.db.inTransaction) return fn();
    const answer = this.mending(() => this.#turn(() => this.db.transaction(fn).immediate()));
    this.#upkeep.soon();
    return answer;
  }

  /** Does this, and once more when the first time came upon damage that could be mended. */
  mending<T>(work: () => T): T {
    try {
      return work();
    } catch (failure) {
      if (this.db.inTransaction || !this.mend(failure)) throw failure;
      return work();
    }
  }

  /** After a failure: whether it came from damage that is mended now, so that the same can be tried again. */
  mend(failure: unknown): boolean {
    // Looking through the file takes a moment, and where nothing could be mended the next failure has the same cause.
    if (faultKind(failure) !== 'damaged' || performance.now() < this.#notAgainBefore) return false;
    let mended: string[] = [];
    try {
      mended = mend(this, failure);
    } catch (another) {
      console.error('[store] the damaged file could not be mended:', messageOf(another));
    }
    console.error(`[store] ${messageOf(failure)}; made anew: ${mended.join(', ') || 'nothing'}`);
    if (mended.length === 0) this.#notAgainBefore = performance.now() + MENDING_PAUSE_MS;
    else this.#upkeep.soon();
    return mended.length > 0;
  }

  /** Messages that lists and search do not know yet, because what they read was damaged and is being made anew. */
  refilling(): Refilling {
    return longWork.refilling(this);
  }

  secrets(backend: SecretBackend): SecretStore {
    return secretStore(this, backend);
  }

  /** Makes deleted text unreadable in the file: at once where there is little to go through, else soon. Never throws. */
  scrub(): void {
    longWork.clearUp(this, this.#thread.ready);
  }

  /** Says, in the transaction that causes it, that this is to be done in portions. */
  owe(work: LongWork): void {
    longWork.owe(this, work);
  }
  isAtWork(ask: FolderAsk): boolean {
    return longWork.isAtWork(this, ask);
  }
  /** Answers when no long work changes this folder any more, and fails when that work does. */
  whenFree(ask: FolderAsk): Promise<void> {
    return this.#upkeep.whenFree(ask);
  }

  /** Compares a part of a folder with what its server said of it, and follows. */
  async reconcile(answer: ServerAnswer): Promise<Reconciled> {
    return this.#thread.ready
      ? this.#thread.hand('reconcile', answer)
      : this.transaction(() => reconcile(this, answer));
  }

  /** Stores what was fetched. Once it answers, that is safe on the disk. */
  async deliver(delivery: Delivery): Promise<Delivered> {
    return this.#thread.ready ? this.#thread.hand('deliver', ownBytes(delivery)) : writeDelivery(this, delivery);
  }
  /** Much is about to be delivered: worth a thread of its own. */
  expectMuch(): void {
    this.#thread.start();
  }
  /** Does soon what writes have left to be done, and of this mailbox also what failed before. */
  keepUp(accountId?: number): void {
    this.#upkeep.soon(accountId);
  }
  /** Empties the log, in which older pages still hold what was deleted since. */
  truncateLog(): void {
    const [state] = this.#turn(() => this.db.pragma('wal_checkpoint(TRUNCATE)')) as { busy: 0 | 1 }[];
    if (state?.busy) throw new Error('The log is in use.');
  }

  close(): void {
    this.#upkeep.end();
    this.#thread.end();
    this.db.close();
  }

  addAccount(email: string): number {
    return accounts.addAccount(this, email);
  }
  /** For whoever has much to ask of a person before the account is added. */
  refuseHeldAccount(email: string): void {
    accounts.refuseHeld(this, email);
  }
  identities(a: { accountId: number }): StoredIdentity[] {
    return accounts.identities(this, a);
  }
  addAlias(a: {
    accountId: number;
    address: string;
    name: string;
  }): { ok: true; id: number } | { ok: false; why: string } {
    return accounts.addAlias(this, a);
  }
  renameAlias(a: { accountId: number; aliasId: number; name: string }): { ok: boolean } {
    return accounts.renameAlias(this, a);
  }
  removeAlias(a: { accountId: number; aliasId: number }): { ok: boolean } {
    return accounts.removeAlias(this, a);
  }

  putBlob(bytes: Uint8Array): Hash {
    return blobs.putBlob(this, bytes);
  }
  getBlob(hash: Hash): Buffer | null {
    return blobs.getBlob(this, hash);
  }
  verifyBlob(hash: Hash): { ok: true } | { ok: false; reason: 'corrupt' | 'missing' } {
    return blobs.verifyBlob(this, hash);
  }

  putMessage(m: PutMessage): void {
    messages.putMessage(this, m);
  }
  getMessage(key: MessageKey): MessageRow | null {
    return messages.getMessage(this, key);
  }
  setFlags(m: MessageKey & { flags: string[] }): void {
    messages.setFlags(this, m);
  }
  markSomeRead(portion: ReadPortion): { changed: number; reached: Reached | null } {
    return markSomeRead(this, portion);
  }
  /** Before a message is moved: it keeps what was done with it wherever it comes back. Answers how to take that back. */
  noteMoved(key: MessageKey): () => void {
    return messages.noteMoved(this, key);
  }
  noteMissing(key: MessageKey): void {
    absent.noteMissing(this, key);
  }
  /** The message itself, and the rows of the mailbox that hold the same bytes. */
  copiesOf(key: MessageKey): MessageRow[] {
    return messages.copiesOf(this, key);
  }
  noteServerFlag(key: MessageKey, flag: string, on: boolean): void {
    messages.noteServerFlag(this, key, flag, on);
  }

  applyUidValidity(a: { accountId: number; folder: string; uidvalidity: number }): {
    reset: boolean;
    previous: number | null;
  } {
    return ranges.applyUidValidity(this, a);
  }
  numberingOf(a: FolderAsk): number | null {
    return ranges.numberingOf(this, a);
  }
  setAside(a: { accountId: number; folder: string; uidvalidity: number }): absent.SetAside {
    return absent.setAside(this, a);
  }
  setFolderAside(a: FolderAsk): void {
    absent.setFolderAside(this, a);
  }
  fetchedWindow(a: { accountId: number; folder: string }): FetchedWindow {
    return ranges.fetchedWindow(this, a);
  }
  keepWindow(a: { accountId: number; folder: string } & FetchedWindow): void {
    ranges.keepWindow(this, a);
  }
  checkedState(a: { accountId: number; folder: string }): CheckedState | null {
    return ranges.checkedState(this, a);
  }
  noteChecked(a: { accountId: number; folder: string }, state: CheckedState): void {
    ranges.noteChecked(this, a, state);
  }
  lowestFetched(a: { accountId: number; folder: string; uidvalidity: number }): number | null {
    return ranges.lowestFetched(this, a);
  }
  uidsWithin(a: RangeAsk): number[] {
    return ranges.uidsWithin(this, a);
  }
  heldWithin(a: RangeAsk): number {
    return ranges.heldWithin(this, a);
  }
  missingRanges(a: RangeAsk): { lo: number; hi: number }[] {
    return ranges.missingRanges(this, a);
  }
  markComplete(a: RangeAsk): void {
    ranges.markComplete(this, a);
  }
  incompleteMessages(a: {
    accountId: number;
    folder: string;
    giveUpAfter?: number;
  }): { uid: number; uidvalidity: number }[] {
    return ranges.incompleteMessages(this, a);
  }
  noteRefillTried(a: { accountId: number; folder: string; uidvalidity: number; uids: number[] }): void {
    ranges.noteRefillTried(this, a);
  }
  attachmentsUnknown(a: { limit: number }): (MessageKey & { blobHash: Hash })[] {
    return ranges.attachmentsUnknown(this, a);
  }
  attachmentsUnknownCount(accountId: number): number {
    return ranges.attachmentsUnknownCount(this, accountId);
  }
  setHasAttachment(key: MessageKey, yes: boolean): void {
    ranges.setHasAttachment(this, key, yes);
  }

  indexMessage(m: MessageKey & { subject: string; sender: string; body: string }): void {
    searchIndex.indexMessage(this, m);
  }
  unindexMessage(key: MessageKey): void {
    searchIndex.unindexMessage(this, key);
  }

  folders(a: { accountId: number }): FolderRow[] {
    return this.mending(() => lists.folders(this, a));
  }
  threadCounts(a: ListAsk): CourtCounts {
    return this.mending(() => lists.threadCounts(this, a));
  }
  snoozedCount(a: ListAsk): number {
    return this.mending(() => lists.snoozedCount(this, a));
  }
  threads(a: ThreadsAsk): ThreadRow[] {
    return this.mending(() => lists.threads(this, a));
  }
  presentThread(a: { accountId: number; threadId: string }): string {
    return presentThread(this, a);
  }
  threadMessages(a: { accountId: number; threadId: string }): MessageBrief[] {
    return lists.threadMessages(this, a);
  }
  recentlyDone(a: { accountId: number }): DoneRow[] {
    return this.mending(() => lists.recentlyDone(this, a));
  }
  setDone(a: { accountId: number; threadId: string; done: boolean; at?: Ms }): boolean {
    return lists.setDone(this, a);
  }
  setStarred(a: { accountId: number; threadId: string; starred?: boolean }): boolean {
    return lists.setStarred(this, a);
  }
  snooze(a: { accountId: number; threadId: string; until: Ms | null }): boolean {
    return lists.snooze(this, a);
  }
  search(a: { accountId: number; query: string; limit: number }): MessageRow[] {
    return this.mending(() => search.search(this, a));
  }

  roomTaken(a: { biggest: number }): RoomTaken {
    return roomTaken(this, a);
  }
  async roomTakenAside(a: { biggest: number }): Promise<RoomTaken> {
    const handed = this.#thread.ready || (longWork.isLarge(this) && (await this.#thread.whenReady()));
    return handed ? this.#thread.hand('roomTakenAside', a) : roomTaken(this, a);
  }

  queueSend(a: QueueSend): Queued {
    return outbox.queueSend(this, a);
  }
  promoteDraft(a: {
    accountId: number;
    id: number;
    expectRev: number;
    messageId: string;
    raw: Uint8Array;
    undoMs?: number;
    sendAt?: Ms | null;
  }): Queued {
    return outbox.promoteDraft(this, a);
  }
  outbox(a: { accountId: number }): OutboxRow[] {
    return outbox.outbox(this, a);
  }
  envelopeFor(id: number): string[] {
    return outbox.envelopeFor(this, id);
  }
  inviteFor(id: number): OutboxInvite | null {
    return outbox.inviteFor(this, id);
  }
  claimNextSend(a: { accountId: number; now?: Ms | null }): (OutboxRow & { raw: Buffer }) | null {
    return outbox.claimNextSend(this, a);
  }
  noteHandedOver(a: { id: number }): void {
    outbox.noteHandedOver(this, a);
  }
  markSent(a: { id: number; note?: string | null }): void {
    outbox.markSent(this, a);
  }
  markSendFailed(a: { id: number; error: string; retry: boolean; now?: Ms | null; backoffMs?: number }): void {
    outbox.markSendFailed(this, a);
  }
  markSendUnknown(a: { id: number }): void {
    outbox.markSendUnknown(this, a);
  }
  requeueInterrupted(a: { accountId: number }): number {
    return outbox.requeueInterrupted(this, a);
  }
  sentCopiesDue(a: { accountId: number; state: 'sending' | 'sent'; now?: Ms | null }): sentCopies.SentCopy[] {
    return sentCopies.sentCopiesDue(this, a);
  }
  postponeSentCopy(a: { id: number; now?: Ms | null }): void {
    sentCopies.postponeSentCopy(this, a);
  }
  noteFiled(a: { id: number; folder: string }): void {
    sentCopies.noteFiled(this, a);
  }
  emptySent(a: { accountId: number }): void {
    sentCopies.emptySent(this, a);
  }
  rawOf(id: number): Buffer | null {
    return outbox.rawOf(this, id);
  }
  cancelSend(a: { accountId: number; id: number }): boolean {
    return outbox.cancelSend(this, a);
  }
  retrySend(a: { accountId: number; id: number }): boolean {
    return outbox.retrySend(this, a);
  }
  discardSend(a: { accountId: number; id: number }): boolean {
    return outbox.discardSend(this, a);
  }
  clearSendNote(a: { accountId: number; id: number }): boolean {
    return outbox.clearSendNote(this, a);
  }
  resolveUnknownSend(a: { accountId: number; id: number; outcome: 'sent' | 'resend' | 'discard' }): {
    settled: boolean;
  } {
    return outbox.resolveUnknownSend(this, a);
  }

  saveDraftDurable(a: DraftSave): DraftSaved {
    return drafts.saveDraftDurable(this, a);
  }
  saveDraft(a: DraftSave): DraftSaved {
    return drafts.saveDraft(this, a);
  }
  getDraft(a: { accountId: number; id: number; withAttachmentBytes?: boolean }): DraftRow | null {
    return drafts.getDraft(this, a);
  }
  adoptDraft(a: { accountId: number; id: number; sessionId: string }): { rev: number } {
    return drafts.adoptDraft(this, a);
  }
  closeDraft(a: { accountId: number; id: number }): boolean {
    return drafts.closeDraft(this, a);
  }
  releaseDraft(a: { accountId: number; id: number; sessionId: string }): boolean {
    return drafts.releaseDraft(this, a);
  }
  drafts(a: { accountId: number; limit?: number }): DraftListRow[] {
    return drafts.drafts(this, a);
  }
  draftCounts(a: { accountId: number }): { open: number } {
    return drafts.draftCounts(this, a);
  }
  recoveredDrafts(a: { accountId: number; sessionId: string }): DraftRow[] {
    return drafts.recoveredDrafts(this, a);
  }
  markDraftsOffered(ids: number[]): void {
    drafts.markDraftsOffered(this, ids);
  }
  discardDraft(a: { accountId: number; id: number }): DraftRow | null {
    return drafts.discardDraft(this, a);
  }
  discardDraftsForAccount(a: { accountId: number }): { discarded: number } {
    return drafts.discardDraftsForAccount(this, a);
  }
  reapHandedOffDrafts(a?: { accountId?: number | null }): { deleted: number; released: number } {
    return drafts.reapHandedOffDrafts(this, a);
  }

  queueRuleAction(a: {
    accountId: number;
    threadId: string;
    action: string;
    target: string;
    byRule: string;
    now: Ms;
  }): { queued: boolean } {
    return owed.queueRuleAction(this, a);
  }
  owedRuleActions(a: {
    accountId: number;
    limit?: number;
  }): { id: number; action: string; thread_id: string; target: string }[] {
    return owed.owedRuleActions(this, a);
  }
  forgetRuleActions(a: { accountId: number; threadId: string }): void {
    owed.forgetRuleActions(this, a);
  }
  ruleActionDone(id: number): void {
    owed.ruleActionDone(this, id);
  }
  ruleActionFailed(id: number, message: string): { givenUp: boolean } {
    return owed.ruleActionFailed(this, id, message);
  }
  recordAutoSend(a: {
    accountId: number;
    kind: 'ooo' | 'forward';
    to: string;
    at: Ms;
    messageId?: string | null;
  }): void {
    owed.recordAutoSend(this, a);
  }
  lastAutoSend(a: {
    accountId: number;
    kind: 'ooo' | 'forward';
    to: string;
  }): { kind: string; to: string; at: Ms } | null {
    return owed.lastAutoSend(this, a);
  }
  autoSendCount(a: { accountId: number; kind: 'ooo' | 'forward'; since: Ms }): number {
    return owed.autoSendCount(this, a);
  }
  autoSentFor(a: { accountId: number; kind: 'ooo' | 'forward'; messageId: string }): boolean {
    return owed.autoSentFor(this, a);
  }

  calendars(): CalendarRow[] {
    return calendar.calendars(this);
  }
  addCalendar(a: {
    name: string;
    colour: string;
    kind?: string;
    url?: string | null;
    readOnly?: boolean;
    now?: Ms;
  }): number {
    return calendar.addCalendar(this, a);
  }
  updateCalendar(id: number, patch: { name?: string; colour?: string; visible?: boolean; last_sync_at?: Ms }): number {
    return calendar.updateCalendar(this, id, patch);
  }
  removeCalendar(id: number): number {
    return calendar.removeCalendar(this, id);
  }
  getEvent(id: number): (EventRow & { attendees: AttendeeRow[] }) | null {
    return calendar.getEvent(this, id);
  }
  eventByUid(uid: string): EventRow | null {
    return calendar.eventByUid(this, uid);
  }
  putEvent(e: PutEvent): number {
    return calendar.putEvent(this, e);
  }
  writeEvent(e: PutEvent): number {
    return calendar.writeEvent(this, e);
  }
  removeEvent(id: number): boolean {
    return calendar.removeEvent(this, id);
  }
  /** Makes a calendar what its published file says, whole or not at all. */
  async storeFeed(feed: FetchedFeed): Promise<FeedStored> {
    return (await this.#takesLong(feed)) ? this.#thread.hand('storeFeed', feed) : storeFeed(this, feed);
  }
  /** Takes in a calendar file, whole or not at all. */
  async importEvents(file: EventFile): Promise<EventsImported> {
    return (await this.#takesLong(file)) ? this.#thread.hand('importEvents', file) : importEvents(this, file);
  }
  /** Whether the thread is to read this calendar. */
  async #takesLong({ text }: { text: string }): Promise<boolean> {
    return this.#thread.ready || (text.length > LARGE_CALENDAR && (await this.#thread.whenReady()));
  }
  excludeOccurrence(id: number, startsAt: Ms): boolean {
    return calendar.excludeOccurrence(this, id, startsAt);
  }
  refreshEventSpan(id: number): void {
    calendar.refreshEventSpan(this, id);
  }
  occurrences(a: { from: Ms; to: Ms; calendarIds?: number[] | null }): Occurrence[] {
    return calendar.occurrences(this, a);
  }
  setAttendeeStatus(eventId: number, address: string, status: string): boolean {
    return calendar.setAttendeeStatus(this, eventId, address, status);
  }
  cancelEvent(
    id: number,
    a: { sequence: number },
  ): { changed: true } | { changed: false; reason: 'already-cancelled' | 'stale-sequence'; held: number } {
    return calendar.cancelEvent(this, id, a);
  }
  messagesAbout(uid: string, a: { method: string; limit: number }): MessageAbout[] {
    return calendar.messagesAbout(this, uid, a);
  }

  contactBooks(): { id: number; name: string }[] {
    return contacts.contactBooks(this);
  }
  findContacts(a: { term: string; bookId?: number | null; limit: number; order?: string }): {
    people: ListedContact[];
    total: number;
  } {
    return contacts.findContacts(this, a);
  }
  getContact(id: number): ContactRow | null {
    return contacts.getContact(this, id);
  }
  putContact(c: PutContact): number {
    return contacts.putContact(this, c);
  }
  writeContact(c: PutContact): number {
    return contacts.writeContact(this, c);
  }
  removeContact(id: number): boolean {
    return contacts.removeContact(this, id);
  }
  duplicateContacts(a: { bookId?: number | null }): { address: string; ids: number[] }[] {
    return contacts.duplicateContacts(this, a);
  }
  mergeContacts(keepId: number, dropIds: number[]): { merged: number; added: number; cardsLost: number } {
    return contacts.mergeContacts(this, keepId, dropIds);
  }
  contactGroups(bookId: number): { id: number; uid: string; name: string; members: number }[] {
    return contacts.contactGroups(this, bookId);
  }
  groupsFor(contactId: number): { id: number; name: string }[] {
    return contacts.groupsFor(this, contactId);
  }
  groupMembers(groupId: number): ListedContact[] {
    return contacts.groupMembers(this, groupId);
  }
  putContactGroup(g: { bookId: number; uid?: string | null; name: string; memberIds?: number[] }): number {
    return contacts.putContactGroup(this, g);
  }
  removeContactGroup(groupId: number): boolean {
    return contacts.removeContactGroup(this, groupId);
  }
  addToContactGroup(groupId: number, contactId: number): boolean {
    return contacts.addToContactGroup(this, groupId, contactId);
  }
  removeFromContactGroup(groupId: number, contactId: number): boolean {
    return contacts.removeFromContactGroup(this, groupId, contactId);
  }
  importVcards(
    bookId: number,
    file: Uint8Array | string,
    onProgress?: (share: number) => void,
  ): Promise<{ found: number; added: number; updated: number }> {
    return contacts.importVcards(this, bookId, file, onProgress);
  }
  exportVcards(bookId: number | null, onProgress?: (share: number) => void): Promise<string> {
    return contacts.exportVcards(this, bookId, onProgress);
  }
}
