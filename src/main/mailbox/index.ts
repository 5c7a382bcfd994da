import { type OutboxInvite, type OutboxRow, of, type Rule, type SecretStore, type Store } from '@veltrane/desktop-core';
import type { RecoverySummary } from '../../send/outbox.ts';
import type { SmtpClient } from '../../send/smtp.ts';
import type { ConnectDetails, ImapSession } from '../../sync/imap.ts';
import * as archive from '../files/archive.ts';
import * as accounts from './accounts.ts';
import * as actions from './actions.ts';
import * as autosend from './autosend.ts';
import * as away from './away.ts';
import * as backfill from './backfill.ts';
import * as carried from './carried-settings.ts';
import { configOf } from './config.ts';
import * as connecting from './connect.ts';
import * as courts from './courts.ts';
import { DeedConnections, type PressedAt } from './deed-connection.ts';
import * as fetching from './fetch.ts';
import * as folderUse from './folder-use.ts';
import * as folders from './folders.ts';
import { forget } from './forget.ts';
import * as identities from './identities.ts';
import * as importing from './importfile.ts';
import * as invites from './invites.ts';
import * as junk from './junk.ts';
import { AccessKeys, type GoogleSignIn, type MicrosoftSignIn } from './keys.ts';
import * as mutes from './mutes.ts';
import { OneAtATime } from './one-at-a-time.ts';
import * as outbox from './outbox.ts';
import * as pictures from './pictures.ts';
import * as prefill from './prefill.ts';
import * as prefs from './prefs.ts';
import { ReadPlaces } from './read-places.ts';
import type { MessageRef } from './reader.ts';
import * as reader from './reader.ts';
import * as rules from './rules.ts';
import * as search from './search.ts';
import * as sending from './send.ts';
import * as serverSearch from './server-search.ts';
import * as signedIn from './signed-in.ts';
import { ParsedBodies } from './stored-body.ts';
import * as suggest from './suggest.ts';

export type SmtpSession = Pick<SmtpClient, 'verify' | 'sendRaw' | 'close'>;

export interface MailboxOptions {
  store: Store;
  secrets: SecretStore;
  /** One line of text, never with a credential in it. */
  log?: (line: string) => void;
  connect?: (details: ConnectDetails) => Promise<ImapSession>;
  connectSmtp?: ((accountId: number) => SmtpSession | Promise<SmtpSession>) | null;
  /** The outbox gave up on a message that carried an invitation. */
  onAbandoned?: ((invite: OutboxInvite) => void) | null;
  /** A given-up message that carried an invitation is queued again. */
  onResent?: ((invite: OutboxInvite) => void) | null;
  /** What the outbox sent is held among the mail now. */
  onSent?: ((accountId: number) => void) | null;
  /** A folder that the person chose to fetch is on the server no more. */
  onFolderLost?: ((folder: string) => void) | null;
  /** The mail here has changed, and the server is still at work. */
  onMail?: (() => void) | null;
  /** Without it this copy cannot sign in with Microsoft. */
  microsoft?: MicrosoftSignIn | null;
  /** Without it this copy cannot sign in with Google. */
  google?: GoogleSignIn | null;
  /** The pause after a connection that Microsoft signed in but did not open. */
  msWait?: (attempt: number) => Promise<unknown>;
  msNow?: () => number;
  gNow?: () => number;
}

/**
 * Everything the program does with mailboxes, over the local store and the mailboxes' own servers. It knows no window.
 *
 * The class holds the state; what an operation does stands in the file named like its family. Operations call one
 * another directly, but for members that checks and tests replace. Those are read from this object at the moment of use:
 * `connect`, `connectSmtp`, `pref`, `add`, `open`, `moveThread`, `identities`, `autoSettings`, `replyDraft`,
 * `send`, `onAbandoned`, `onResent`, `onSent`, `onMail`,
 * `onFolderLost`.
 */
export class Mailbox {
  readonly store: Store;
  readonly secrets: SecretStore;
  readonly log: (line: string) => void;
  connect: (details: ConnectDetails) => Promise<ImapSession>;
  connectSmtp: ((accountId: number) => SmtpSession | Promise<SmtpSession>) | null;
  onAbandoned: ((invite: OutboxInvite) => void) | null;
  onResent: ((invite: OutboxInvite) => void) | null;
  onSent: ((accountId: number) => void) | null;
  onFolderLost: ((folder: string) => void) | null;
  onMail: (() => void) | null;
  microsoft: MicrosoftSignIn | null;
  google: GoogleSignIn | null;
  msWait: (attempt: number) => Promise<unknown>;

  /**
   * Mailboxes whose one connection is busy with a fetch or a server search, each with what settles when it is free.
   * Tested and taken without a wait between.
   */
  readonly syncing = new Map<number, Promise<void>>();
  readonly lastFetches = new Map<number, NonNullable<accounts.MailboxRecord['lastFetch']>>();
  /** Messages that fetches have brought since the program was started. */
  readonly fetchedSoFar = new Map<number, number>();
  /** Folders that mail was moved into and that were not fetched since. */
  readonly movedInto = new Map<number, Set<string>>();
  readonly syncsAfterMove = new OneAtATime<{ begun: Promise<fetching.Fetched> }>();
  readonly fetchesOfMoved = new OneAtATime<void>();
  /** Set while stored messages are being judged for attachments. */
  attachmentCheck: NodeJS.Timeout | null = null;
  /** Credentials that this computer could not seal. They are written nowhere and go with the process. */
  readonly sessionOnly = new Map<number, string>();
  readonly microsoftKeys: AccessKeys;
  readonly googleKeys: AccessKeys;
  readonly bodies: ParsedBodies;
  readonly readPlaces = new ReadPlaces(this);
  readonly deeds = new DeedConnections(this);
  readonly flushes = new OneAtATime<outbox.SentDue>();
  readonly recoveries = new OneAtATime<RecoverySummary>();
  readonly filings = new OneAtATime<void>();
  readonly autoSends = new OneAtATime<autosend.AutoPass>();
  readonly drains = new OneAtATime<rules.Drained>();

  constructor(options: MailboxOptions) {
    this.store = options.store;
    this.secrets = options.secrets;
    this.bodies = new ParsedBodies(options.store);
    this.log = options.log ?? (() => {});
    this.connect = options.connect ?? connecting.connectReal;
    this.connectSmtp = options.connectSmtp ?? null;
    this.onAbandoned = options.onAbandoned ?? null;
    this.onResent = options.onResent ?? null;
    this.onSent = options.onSent ?? null;
    this.onFolderLost = options.onFolderLost ?? null;
    this.onMail = options.onMail ?? null;
    this.microsoft = options.microsoft ?? null;
    this.google = options.google ?? null;
    this.msWait = options.msWait ?? connecting.msPause;
    this.microsoftKeys = new AccessKeys(options.msNow ?? Date.now);
    this.googleKeys = new AccessKeys(options.gNow ?? Date.now);
  }

  // Connections. Whoever opens one closes it.

  /** A signed-in connection to the mailbox's own server. */
  openImap = of(this, connecting.openImap);
  /** Not yet connected. */
  openSmtp = of(this, outbox.openSmtp);

  // Preferences

  /** Null when it was never set. A blank text means the default, like null, and never 0. */
  pref = of(this, prefs.pref);
  setPref = of(this, prefs.setPref);
  accountPref = of(this, prefs.accountPref);
  /** Writes nothing for a mailbox that has been removed. */
  setAccountPref = of(this, prefs.setAccountPref);
  mailboxSettings = of(this, carried.mailboxSettings);
  applyMailboxSettings = of(this, carried.applyMailboxSettings);

  // Mailboxes

  list = of(this, accounts.list);
  add = of(this, accounts.add);
  changePassword = of(this, accounts.changePassword);
  updateServers = of(this, accounts.updateServers);
  addMicrosoft = of(this, signedIn.addMicrosoft);
  addGoogle = of(this, signedIn.addGoogle);
  signInAgain = of(this, signedIn.signInAgain);
  /** Mail of a mailbox signed in with Google is never sent to the AI services. */
  keepsMailOffServers(accountId: number): boolean {
    return configOf(this, accountId).auth === 'google';
  }
  /** The mailbox's drafts go first, by the drafts keeper. */
  forget(accountId: number): true {
    return forget(this, accountId);
  }

  // Fetching

  sync(accountId: number, options: fetching.FetchOptions = {}): Promise<fetching.SyncOutcome> {
    return fetching.sync(this, accountId, options);
  }
  syncAfterMove = of(this, fetching.syncAfterMove);
  fetchDepth = of(this, fetching.fetchDepth);
  fetchOlder(
    accountId: number,
    options: Pick<fetching.FetchOptions, 'onProgress'> = {},
  ): Promise<fetching.SyncOutcome> {
    return fetching.fetchOlder(this, accountId, options);
  }
  checkAttachmentsSoon = of(this, backfill.checkAttachmentsSoon);
  searchServer(
    accountId: number,
    query: string,
    options: { limit?: number } = {},
  ): Promise<serverSearch.ServerSearchResult> {
    return serverSearch.searchServer(this, accountId, query, options);
  }

  // What happens to new mail

  /** Every stored rule, or those that act in one mailbox. */
  rules(accountId?: number | null): Rule[] {
    return rules.rules(this, accountId ?? null);
  }
  /** Replaces the whole list. Takes it as a page or a file gave it. */
  setRules = of(this, rules.setRules);
  applyRules(accountId: number, options: { since?: number; now?: number } = {}): rules.RulesApplied {
    return rules.applyRules(this, accountId, options);
  }
  /** Makes the moves that rules asked for. */
  drainRuleActions(accountId: number, options: { limit?: number } = {}): Promise<rules.Drained> {
    return rules.drainRuleActions(this, accountId, options);
  }
  leaving = of(this, rules.leaving);
  suggestions = of(this, rules.suggestions);
  muted = of(this, mutes.muted);
  isMuted = of(this, mutes.isMuted);
  setMuted(accountId: number, threadId: string, on = true): { muted: boolean } {
    return mutes.setMuted(this, accountId, threadId, on);
  }
  autoSettings = of(this, away.autoSettings);
  awaySettings = of(this, away.awaySettings);
  setAwaySettings = of(this, away.setAwaySettings);
  static oooOpen(days: { from: string; to: string }, now = Date.now()): away.AwayWindow {
    return away.oooOpen(days, now);
  }
  autoSend(accountId: number, options: { now?: number } = {}): Promise<autosend.AutoPass> {
    return autosend.autoSend(this, accountId, options);
  }
  headersOf = of(this, autosend.headersOf);

  // Lists

  inbox(accountId: number, ask: courts.InboxAsk = {}): courts.InboxPage {
    return courts.inbox(this, accountId, ask);
  }
  /** Folders that the courts leave out: Trash and Junk. */
  triageSkips = of(this, courts.triageSkips);
  setDone(accountId: number, threadId: string, done = true): { changed: boolean; threadId: string; done: boolean } {
    return courts.setDone(this, accountId, threadId, done);
  }
  snooze = of(this, courts.snooze);
  recentlyDone = of(this, courts.recentlyDone);
  search = of(this, search.search);
  space(options: { biggest?: number } = {}): search.SpaceReport {
    return search.space(this, options);
  }
  spaceAside = of(this, search.spaceAside);

  // Reading. Never touches the network, except `image` and the read mark on the server.

  conversation = of(this, reader.conversation);
  open = of(this, reader.open);
  markRead = of(this, actions.markRead);
  attachment = of(this, pictures.attachment);
  inlineImage = of(this, pictures.inlineImage);
  image = of(this, pictures.image);
  invite = of(this, invites.invite);
  answerInvite<Recorded = null>(
    accountId: number,
    message: MessageRef,
    answer: string,
    options: { record?: invites.RecordAnswer<Recorded> } = {},
  ): Promise<sending.SendQueued & { calendar: Recorded | null }> {
    return invites.answerInvite(this, accountId, message, answer, options);
  }

  // Acting on conversations

  deleteThread = of(this, actions.deleteThread);
  moveThread = of(this, actions.moveThread);
  deleteForever = of(this, actions.deleteForever);
  markUnread = of(this, actions.markUnread);
  markThreadRead = of(this, actions.markThreadRead);
  setStarred(
    accountId: number,
    threadId: string,
    starred = true,
    pressedAt: PressedAt = null,
  ): Promise<{ changed: boolean; starred: boolean; server: boolean }> {
    return actions.setStarred(this, accountId, threadId, starred, pressedAt);
  }
  doneFromSender = of(this, actions.doneFromSender);
  leaveList = of(this, actions.leaveList);
  /** The paths the server names Trash and Junk. */
  static binsOf(client: Pick<ImapSession, 'findTrash' | 'findJunk'>): Promise<Set<string>> {
    return folderUse.binsOf(client);
  }
  junkThread = of(this, junk.junkThread);
  notJunkThread = of(this, junk.notJunkThread);

  // Folders

  folderKind(accountId: number, folder: string): folderUse.FolderKind {
    return folderUse.folderKind(this, accountId)(folder);
  }
  folders = of(this, folders.folders);
  foldersToFileInto = of(this, folders.foldersToFileInto);
  serverFolders = of(this, folders.serverFolders);
  /** Null when nobody has chosen: every folder is fetched. */
  syncedFolders = of(this, folders.syncedFolders);
  setSyncedFolders = of(this, folders.setSyncedFolders);
  createFolder = of(this, folders.createFolder);
  renameFolder = of(this, folders.renameFolder);
  deleteFolder = of(this, folders.deleteFolder);
  emptyFolder = of(this, folders.emptyFolder);
  markFolderRead = of(this, folders.markFolderRead);

  // Message files

  exportMessage(accountId: number, message: MessageRef, target: string): Promise<archive.MessageExport> {
    return archive.exportOne(this.store, { ...this.readPlaces.now(accountId, message), accountId }, target);
  }
  exportFolder(accountId: number, folder: string, target: string): Promise<archive.FolderExport> {
    return archive.exportFolder(this.store, { accountId, folder }, target);
  }
  importFile(
    accountId: number,
    folder: string,
    file: string,
    options: importing.ImportOptions = {},
  ): Promise<importing.Imported> {
    return importing.importFile(this, accountId, folder, file, options);
  }

  // Addresses the mailbox sends from

  identities = of(this, identities.identities);
  addAlias(accountId: number, address: string, name: string): ReturnType<Store['addAlias']> {
    return this.store.addAlias({ accountId, address, name });
  }
  renameAlias(accountId: number, aliasId: number, name: string): { ok: boolean } {
    return this.store.renameAlias({ accountId, aliasId, name });
  }
  removeAlias = of(this, identities.removeAlias);
  /** The sign-off in effect: an address without its own has the mailbox's. */
  signature(accountId: number, aliasId: number | null = null): string {
    return identities.signature(this, accountId, aliasId);
  }
  setSignature(accountId: number, text: string, aliasId: number | null = null): { length: number } {
    return identities.setSignature(this, accountId, text, aliasId);
  }
  hasOwnSignature = of(this, identities.hasOwnSignature);
  clearSignature = of(this, identities.clearSignature);
  displayName = of(this, identities.displayName);
  setDisplayName = of(this, identities.setDisplayName);

  // Writing and sending

  contacts(accountId: number, prefix = '', limit = 8): suggest.AddressSuggestion[] {
    return suggest.contacts(this, accountId, prefix, limit);
  }
  replyDraft(
    accountId: number,
    message: MessageRef,
    options: { all?: boolean } = {},
  ): Promise<prefill.ReplyPrefill | null> {
    return prefill.replyDraft(this, accountId, message, options);
  }
  forwardDraft = of(this, prefill.forwardDraft);
  /** Queues one message. It leaves at the first flush after its undo window. */
  send = of(this, sending.send);
  outbox(accountId: number): OutboxRow[] {
    return this.store.outbox({ accountId });
  }
  flushOutbox(accountId: number, options: { now?: number } = {}): Promise<outbox.FlushSummary> {
    return outbox.flushOutbox(this, accountId, options);
  }
  cancelSend = of(this, outbox.cancelSend);
  retrySend = of(this, outbox.retrySend);
  discardSend = of(this, outbox.discardSend);
  clearSendNote(accountId: number, id: number): { cleared: boolean } {
    return { cleared: this.store.clearSendNote({ accountId, id }) };
  }
  resolveUnknown = of(this, outbox.resolveUnknown);
}
