import type BetterSqlite3 from 'better-sqlite3';
import { faultKind } from '../file-faults.ts';
import { of } from '../of.ts';
import type { Hash, RoomTaken } from '../records.ts';
import { messageOf } from '../refusal.ts';
import * as absent from './absent.ts';
import * as accounts from './accounts.ts';
import * as blobs from './blobs.ts';
import * as calendar from './calendar.ts';
import * as contacts from './contacts.ts';
import { type Delivered, type Delivery, ownBytes, writeDelivery } from './deliveries.ts';
import * as drafts from './drafts.ts';
import { type EventFile, type EventsImported, importEvents } from './event-files.ts';
import { type FeedStored, type FetchedFeed, storeFeed } from './feeds.ts';
import { markSomeRead, type Reached, type ReadPortion } from './folder-read.ts';
import * as lists from './lists.ts';
import type { FolderAsk } from './long-work.ts';
import * as longWork from './long-work.ts';
import { mend } from './mending.ts';
import * as messages from './messages.ts';
import { openDatabase } from './open.ts';
import * as outbox from './outbox.ts';
import * as owed from './owed.ts';
import * as ranges from './ranges.ts';
import { copyReadable, type ReadablePart, type Unreadable } from './readable-part.ts';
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
/** Until the file is looked through again, which takes a second where there is much mail. */
const AFTER_FAILURE_MS = 60_000;
/** What is damaged then cannot be worked out again, and stays so. */
const AFTER_NOTHING_MENDED_MS = 3_600_000;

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
  #rest: ReadablePart | null = null;
  readonly #thread: StoreThread;
  readonly #turn: Turn;
  /** Whether the program's own thread waits for its turn to write. Always false there. */
  readonly isAsked: () => boolean;
  readonly #statements = new Map<string, BetterSqlite3.Statement>();

  constructor(path: string, options: StoreOptions = {}) {
    this.db = openDatabase(path);
    const { givesWay, onPortion } = options;
    const thread = new StoreThread(givesWay ? null : path, (...portion) => this.#upkeep.heard(...portion));
    this.#thread = thread;
    this.#turn = givesWay ? givingWay(givesWay) : (write) => thread.turn(write);
    this.isAsked = () => givesWay !== undefined && isAsked(givesWay);
    this.#upkeep = new Upkeep(this, thread, onPortion);
    this.attachment = new ServiceAttachment(this, options.accountServices ?? []);
    try {
      this.#mending(() => migrateStore(this.db));
      if (longWork.owed(this).length > 0) this.#upkeep.soon();
    } catch (failure) {
      this.db.close();
      throw failure;
    }
  }

  /** Prepares a statement once and keeps it. For texts written in the code, never for texts made from input. */
  sql(text: string): BetterSqlite3.Statement {
    const held = this.#statements.get(text);
    // Another caller of the same text may have asked for bare values.
    if (held) return held.reader ? held.pluck(false).raw(false) : held;
    const statement = this.db.prepare(text);
    this.#standAlone(statement);
    this.#statements.set(text, statement);
    return statement;
  }

  /** Outside a transaction a statement is one of its own, which waits for its turn to write and mends what it can. */
  #standAlone(statement: BetterSqlite3.Statement): void {
    for (const way of ['run', 'get', 'all'] as const) {
      const plain = statement[way].bind(statement) as (...values: unknown[]) => never;
      const needsNoTurn = () => statement.readonly || this.db.inTransaction;
      statement[way] = (...values) =>
        this.#mending(() => (needsNoTurn() ? plain(...values) : this.#turn(() => plain(...values))));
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
    const answer = this.#mending(() => this.#turn(() => this.db.transaction(fn).immediate()));
    this.#upkeep.soon();
    return answer;
  }

  /** Does this, and once more when the first time came upon damage that could be mended. */
  #mending<T>(work: () => T): T {
    try {
      return work();
    } catch (failure) {
      if (this.db.inTransaction || !this.#mend(failure)) throw failure;
      return work();
    }
  }

  /** After a failure: whether it came from damage that is mended now, so that the same can be tried again. */
  #mend(failure: unknown): boolean {
    // Looking through the file takes a moment, and where nothing could be mended the next failure has the same cause.
    if (faultKind(failure) !== 'damaged' || performance.now() < this.#notAgainBefore) return false;
    let mended: string[] = [];
    let pause = AFTER_NOTHING_MENDED_MS;
    try {
      mended = mend(this, failure);
    } catch (another) {
      pause = AFTER_FAILURE_MS;
      console.error('[store] the damaged file could not be mended:', messageOf(another));
    }
    console.error(`[store] ${messageOf(failure)}; made anew: ${mended.join(', ') || 'nothing'}`);
    if (mended.length === 0) this.#notAgainBefore = performance.now() + pause;
    else this.#upkeep.soon();
    return mended.length > 0;
  }

  /**
   * For what shows or copies contacts and events, and writes nothing: where some of them are damaged, it is done with the
   * others.
   */
  leniently<T>(read: (store: Store, unreadable: Unreadable) => T): T {
    const withTheRest = (failure: unknown) => {
      if (faultKind(failure) !== 'damaged') throw failure;
      const { store, unreadable } = this.#readable();
      if (unreadable.contacts + unreadable.events === 0) throw failure;
      return read(store, unreadable);
    };
    try {
      const answer = read(this, { contacts: 0, events: 0 });
      return answer instanceof Promise ? (answer.catch(withTheRest) as T) : answer;
    } catch (failure) {
      return withTheRest(failure);
    }
  }

  /** As the last lenient reading found. */
  unreadable(): Unreadable {
    return this.#rest?.unreadable ?? { contacts: 0, events: 0 };
  }

  /** It holds until something is written, here or by the other thread. */
  #readable(): ReadablePart {
    const changes = this.sql('SELECT total_changes()').pluck().get();
    const version = `${this.db.pragma('data_version', { simple: true })} ${changes}`;
    if (this.#rest?.version === version) return this.#rest;
    const store = new Store(':memory:');
    this.#rest = { version, store, unreadable: copyReadable(this.db, store) };
    return this.#rest;
  }

  /** Messages that lists and search do not know yet, because what they read was damaged and is being made anew. */
  refilling = of(this, longWork.refilling);

  secrets(backend: SecretBackend): SecretStore {
    return secretStore(this, backend);
  }

  /** Makes deleted text unreadable in the file: at once where there is little to go through, else soon. Never throws. */
  scrub(): void {
    longWork.clearUp(this, this.#thread.ready);
  }

  /** Says, in the transaction that causes it, that this is to be done in portions. */
  owe = of(this, longWork.owe);
  isAtWork = of(this, longWork.isAtWork);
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

  addAccount = of(this, accounts.addAccount);
  /** For whoever has much to ask of a person before the account is added. */
  refuseHeldAccount = of(this, accounts.refuseHeld);
  identities = of(this, accounts.identities);
  addAlias = of(this, accounts.addAlias);
  renameAlias = of(this, accounts.renameAlias);
  removeAlias = of(this, accounts.removeAlias);

  putBlob = of(this, blobs.putBlob);
  getBlob(hash: Hash): Buffer | null {
    return blobs.getBlob(this, hash);
  }
  verifyBlob = of(this, blobs.verifyBlob);

  putMessage = of(this, messages.putMessage);
  getMessage = of(this, messages.getMessage);
  setFlags = of(this, messages.setFlags);
  markSomeRead(portion: ReadPortion): { changed: number; reached: Reached | null } {
    return markSomeRead(this, portion);
  }
  /** Before a message is moved: it keeps what was done with it wherever it comes back. Answers how to take that back. */
  noteMoved = of(this, messages.noteMoved);
  noteMissing = of(this, absent.noteMissing);
  /** The message itself, and the rows of the mailbox that hold the same bytes. */
  copiesOf = of(this, messages.copiesOf);
  noteServerFlag = of(this, messages.noteServerFlag);

  applyUidValidity = of(this, ranges.applyUidValidity);
  numberingOf = of(this, ranges.numberingOf);
  setAside = of(this, absent.setAside);
  setFolderAside = of(this, absent.setFolderAside);
  fetchedWindow = of(this, ranges.fetchedWindow);
  keepWindow = of(this, ranges.keepWindow);
  checkedState = of(this, ranges.checkedState);
  noteChecked = of(this, ranges.noteChecked);
  lowestFetched = of(this, ranges.lowestFetched);
  uidsWithin = of(this, ranges.uidsWithin);
  heldWithin = of(this, ranges.heldWithin);
  missingRanges = of(this, ranges.missingRanges);
  markComplete = of(this, ranges.markComplete);
  incompleteMessages = of(this, ranges.incompleteMessages);
  noteRefillTried = of(this, ranges.noteRefillTried);
  attachmentsUnknown = of(this, ranges.attachmentsUnknown);
  attachmentsUnknownCount = of(this, ranges.attachmentsUnknownCount);
  setHasAttachment = of(this, ranges.setHasAttachment);

  indexMessage = of(this, searchIndex.indexMessage);
  unindexMessage = of(this, searchIndex.unindexMessage);

  folders = of(this, lists.folders);
  threadCounts = of(this, lists.threadCounts);
  snoozedCount = of(this, lists.snoozedCount);
  threads = of(this, lists.threads);
  presentThread(a: { accountId: number; threadId: string }): string {
    return presentThread(this, a);
  }
  threadMessages = of(this, lists.threadMessages);
  recentlyDone = of(this, lists.recentlyDone);
  setDone = of(this, lists.setDone);
  setStarred = of(this, lists.setStarred);
  snooze = of(this, lists.snooze);
  nextDue = of(this, lists.nextDue);
  search = of(this, search.search);

  roomTaken(a: { biggest: number }): RoomTaken {
    return roomTaken(this, a);
  }
  async roomTakenAside(a: { biggest: number }): Promise<RoomTaken> {
    const handed = this.#thread.ready || (longWork.isLarge(this) && (await this.#thread.whenReady()));
    return handed ? this.#thread.hand('roomTakenAside', a) : roomTaken(this, a);
  }

  queueSend = of(this, outbox.queueSend);
  promoteDraft = of(this, outbox.promoteDraft);
  outbox = of(this, outbox.outbox);
  envelopeFor = of(this, outbox.envelopeFor);
  inviteFor = of(this, outbox.inviteFor);
  claimNextSend = of(this, outbox.claimNextSend);
  noteHandedOver = of(this, outbox.noteHandedOver);
  markSent = of(this, outbox.markSent);
  markSendFailed = of(this, outbox.markSendFailed);
  sendWaitingNow = of(this, outbox.sendWaitingNow);
  markSendUnknown = of(this, outbox.markSendUnknown);
  requeueInterrupted = of(this, outbox.requeueInterrupted);
  sentCopiesDue = of(this, sentCopies.sentCopiesDue);
  postponeSentCopy = of(this, sentCopies.postponeSentCopy);
  noteFiled = of(this, sentCopies.noteFiled);
  emptySent = of(this, sentCopies.emptySent);
  rawOf = of(this, outbox.rawOf);
  cancelSend = of(this, outbox.cancelSend);
  retrySend = of(this, outbox.retrySend);
  discardSend = of(this, outbox.discardSend);
  clearSendNote = of(this, outbox.clearSendNote);
  resolveUnknownSend = of(this, outbox.resolveUnknownSend);

  saveDraftDurable = of(this, drafts.saveDraftDurable);
  saveDraft = of(this, drafts.saveDraft);
  getDraft = of(this, drafts.getDraft);
  adoptDraft = of(this, drafts.adoptDraft);
  closeDraft = of(this, drafts.closeDraft);
  releaseDraft = of(this, drafts.releaseDraft);
  drafts = of(this, drafts.drafts);
  draftCounts = of(this, drafts.draftCounts);
  recoveredDrafts = of(this, drafts.recoveredDrafts);
  markDraftsOffered = of(this, drafts.markDraftsOffered);
  discardDraft = of(this, drafts.discardDraft);
  discardDraftsForAccount = of(this, drafts.discardDraftsForAccount);
  reapHandedOffDrafts = of(this, drafts.reapHandedOffDrafts);

  queueRuleAction = of(this, owed.queueRuleAction);
  owedRuleActions = of(this, owed.owedRuleActions);
  waitingToGo = of(this, owed.waitingToGo);
  forgetRuleActions = of(this, owed.forgetRuleActions);
  redirectRuleAction = of(this, owed.redirectRuleAction);
  ruleActionDone = of(this, owed.ruleActionDone);
  ruleActionFailed = of(this, owed.ruleActionFailed);
  recordAutoSend = of(this, owed.recordAutoSend);
  lastAutoSend = of(this, owed.lastAutoSend);
  autoSendCount = of(this, owed.autoSendCount);
  autoSentFor = of(this, owed.autoSentFor);

  calendars = of(this, calendar.calendars);
  addCalendar = of(this, calendar.addCalendar);
  updateCalendar = of(this, calendar.updateCalendar);
  removeCalendar = of(this, calendar.removeCalendar);
  getEvent = of(this, calendar.getEvent);
  eventByUid = of(this, calendar.eventByUid);
  putEvent = of(this, calendar.putEvent);
  writeEvent = of(this, calendar.writeEvent);
  removeEvent = of(this, calendar.removeEvent);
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
  excludeOccurrence = of(this, calendar.excludeOccurrence);
  refreshEventSpan = of(this, calendar.refreshEventSpan);
  occurrences = of(this, calendar.occurrences);
  setAttendeeStatus = of(this, calendar.setAttendeeStatus);
  cancelEvent = of(this, calendar.cancelEvent);
  messagesAbout = of(this, calendar.messagesAbout);

  contactBooks = of(this, contacts.contactBooks);
  findContacts = of(this, contacts.findContacts);
  getContact = of(this, contacts.getContact);
  putContact = of(this, contacts.putContact);
  writeContact = of(this, contacts.writeContact);
  removeContact = of(this, contacts.removeContact);
  duplicateContacts = of(this, contacts.duplicateContacts);
  mergeContacts = of(this, contacts.mergeContacts);
  contactGroups = of(this, contacts.contactGroups);
  groupsFor = of(this, contacts.groupsFor);
  groupMembers = of(this, contacts.groupMembers);
  putContactGroup = of(this, contacts.putContactGroup);
  removeContactGroup = of(this, contacts.removeContactGroup);
  addToContactGroup = of(this, contacts.addToContactGroup);
  removeFromContactGroup = of(this, contacts.removeFromContactGroup);
  importVcards = of(this, contacts.importVcards);
  exportVcards = of(this, contacts.exportVcards);
}
