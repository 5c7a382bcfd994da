import type { OutboxInvite, OutboxRow, Rule, RuleProposal, SecretStore, Store } from '@veltrane/desktop-core';
import type { PreferenceName } from '../../bridge/operations/preferences.ts';
import type { SmtpClient } from '../../send/smtp.ts';
import type { ConnectDetails, ImapSession } from '../../sync/imap.ts';
import * as archive from '../files/archive.ts';
import * as accounts from './accounts.ts';
import * as actions from './actions.ts';
import * as autosend from './autosend.ts';
import * as away from './away.ts';
import * as backfill from './backfill.ts';
import { configOf } from './config.ts';
import * as connecting from './connect.ts';
import * as courts from './courts.ts';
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
import type { MessageRef, MessageSummary } from './reader.ts';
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
 * another through this object and read its members at the moment of use, because checks of the running program replace
 * single ones: `connect`, `connectSmtp`, `moveThread`, `onAbandoned`, `onResent`.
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
  microsoft: MicrosoftSignIn | null;
  google: GoogleSignIn | null;
  msWait: (attempt: number) => Promise<unknown>;

  /**
   * Mailboxes whose one connection is busy with a fetch or a server search, each with what settles when it is free.
   * Tested and taken without a wait between.
   */
  readonly syncing = new Map<number, Promise<void>>();
  /** Set while stored messages are being judged for attachments. */
  attachmentCheck: NodeJS.Timeout | null = null;
  /** Credentials that this computer could not seal. They are written nowhere and go with the process. */
  readonly sessionOnly = new Map<number, string>();
  readonly microsoftKeys: AccessKeys;
  readonly googleKeys: AccessKeys;
  readonly bodies: ParsedBodies;
  readonly flushes = new OneAtATime<outbox.FlushSummary>();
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
    this.microsoft = options.microsoft ?? null;
    this.google = options.google ?? null;
    this.msWait = options.msWait ?? connecting.msPause;
    this.microsoftKeys = new AccessKeys(options.msNow ?? Date.now);
    this.googleKeys = new AccessKeys(options.gNow ?? Date.now);
  }

  // Connections. Whoever opens one closes it.

  /** A signed-in connection to the mailbox's own server. */
  openImap(accountId: number): Promise<ImapSession> {
    return connecting.openImap(this, accountId);
  }
  /** Not yet connected. */
  openSmtp(accountId: number): Promise<SmtpSession> {
    return outbox.openSmtp(this, accountId);
  }

  // Preferences

  /** Null when it was never set. A blank text means the default, like null, and never 0. */
  pref(name: PreferenceName): string | null {
    return prefs.pref(this, name);
  }
  setPref(name: PreferenceName, value: string): { name: string; value: string } {
    return prefs.setPref(this, name, value);
  }
  accountPref(accountId: number, name: prefs.AccountPref): string | null {
    return prefs.accountPref(this, accountId, name);
  }
  /** Writes nothing for a mailbox that has been removed. */
  setAccountPref(accountId: number, name: prefs.AccountPref, value: string): void {
    prefs.setAccountPref(this, accountId, name, value);
  }
  mailboxSettings(accountId: number): prefs.MailboxSettings {
    return prefs.mailboxSettings(this, accountId);
  }
  applyMailboxSettings(accountId: number, values: unknown): prefs.SettingsApplied {
    return prefs.applyMailboxSettings(this, accountId, values);
  }

  // Mailboxes

  list(): accounts.MailboxRecord[] {
    return accounts.list(this);
  }
  add(details: accounts.NewMailbox): Promise<accounts.MailboxAdded> {
    return accounts.add(this, details);
  }
  changePassword(accountId: number, password: string): Promise<accounts.CredentialChanged> {
    return accounts.changePassword(this, accountId, password);
  }
  updateServers(accountId: number, settings: accounts.ServerSettings): Promise<accounts.SavedServers> {
    return accounts.updateServers(this, accountId, settings);
  }
  addMicrosoft(details: { email: string }): Promise<accounts.MailboxAdded> {
    return signedIn.addMicrosoft(this, details);
  }
  addGoogle(details: { email: string }): Promise<accounts.MailboxAdded> {
    return signedIn.addGoogle(this, details);
  }
  signInAgain(accountId: number): Promise<accounts.CredentialChanged> {
    return signedIn.signInAgain(this, accountId);
  }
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
  fetchDepth(accountId: number): number {
    return fetching.fetchDepth(this, accountId);
  }
  fetchOlder(
    accountId: number,
    options: Pick<fetching.FetchOptions, 'onProgress'> = {},
  ): Promise<fetching.SyncOutcome> {
    return fetching.fetchOlder(this, accountId, options);
  }
  checkAttachmentsSoon(): void {
    backfill.checkAttachmentsSoon(this);
  }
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
  setRules(list: unknown): { count: number } {
    return rules.setRules(this, list);
  }
  applyRules(accountId: number, options: { since?: number; now?: number } = {}): rules.RulesApplied {
    return rules.applyRules(this, accountId, options);
  }
  /** Makes the moves that rules asked for. */
  drainRuleActions(accountId: number, options: { limit?: number } = {}): Promise<rules.Drained> {
    return rules.drainRuleActions(this, accountId, options);
  }
  suggestions(accountId: number): RuleProposal[] {
    return rules.suggestions(this, accountId);
  }
  muted(accountId: number): Set<string> {
    return mutes.muted(this, accountId);
  }
  isMuted(accountId: number, threadId: string): boolean {
    return mutes.isMuted(this, accountId, threadId);
  }
  setMuted(accountId: number, threadId: string, on = true): { muted: boolean } {
    return mutes.setMuted(this, accountId, threadId, on);
  }
  autoSettings(accountId: number): away.AutoSettings {
    return away.autoSettings(this, accountId);
  }
  awaySettings(accountId: number): away.AwaySettings {
    return away.awaySettings(this, accountId);
  }
  setAwaySettings(accountId: number, settings: away.AwayChoice): away.AwaySettings {
    return away.setAwaySettings(this, accountId, settings);
  }
  static oooOpen(days: { from: string; to: string }, now = Date.now()): away.AwayWindow {
    return away.oooOpen(days, now);
  }
  autoSend(accountId: number, options: { now?: number } = {}): Promise<autosend.AutoPass> {
    return autosend.autoSend(this, accountId, options);
  }
  headersOf(accountId: number, message: MessageRef): Promise<Record<string, string>> {
    return autosend.headersOf(this, accountId, message);
  }

  // Lists

  inbox(accountId: number, ask: courts.InboxAsk = {}): courts.InboxPage {
    return courts.inbox(this, accountId, ask);
  }
  /** Folders that the courts leave out: Trash and Junk. */
  triageSkips(accountId: number): string[] {
    return courts.triageSkips(this, accountId);
  }
  setDone(accountId: number, threadId: string, done = true): { changed: boolean; threadId: string; done: boolean } {
    return courts.setDone(this, accountId, threadId, done);
  }
  snooze(accountId: number, threadId: string, until: number | null): { changed: boolean; until: number | null } {
    return courts.snooze(this, accountId, threadId, until);
  }
  recentlyDone(accountId: number): courts.DoneRow[] {
    return courts.recentlyDone(this, accountId);
  }
  search(accountId: number, query: string): search.SearchResult {
    return search.search(this, accountId, query);
  }
  space(options: { biggest?: number } = {}): search.SpaceReport {
    return search.space(this, options);
  }
  spaceAside(): Promise<search.SpaceReport> {
    return search.spaceAside(this);
  }

  // Reading. Never touches the network, except `image` and the read mark on the server.

  conversation(accountId: number, threadId: string): MessageSummary[] {
    return reader.conversation(this, accountId, threadId);
  }
  open(accountId: number, message: MessageRef): Promise<reader.OpenedMessage | null> {
    return reader.open(this, accountId, message);
  }
  markRead(accountId: number, message: MessageRef): Promise<actions.MarkedRead> {
    return actions.markRead(this, accountId, message);
  }
  attachment(accountId: number, message: MessageRef, index: number): Promise<pictures.AttachmentItem | null> {
    return pictures.attachment(this, accountId, message, index);
  }
  inlineImage(accountId: number, threadId: string, cid: string): Promise<{ dataUri: string } | null> {
    return pictures.inlineImage(this, accountId, threadId, cid);
  }
  image(accountId: number, picture: MessageRef & { index: number }): Promise<pictures.RemotePicture> {
    return pictures.image(this, accountId, picture);
  }
  invite(accountId: number, message: MessageRef): Promise<invites.MessageInvitation | null> {
    return invites.invite(this, accountId, message);
  }
  answerInvite<Recorded = null>(
    accountId: number,
    message: MessageRef,
    answer: string,
    options: { record?: invites.RecordAnswer<Recorded> } = {},
  ): Promise<sending.SendQueued & { calendar: Recorded | null }> {
    return invites.answerInvite(this, accountId, message, answer, options);
  }

  // Acting on conversations

  deleteThread(accountId: number, threadId: string): Promise<{ moved: number; trash?: string }> {
    return actions.deleteThread(this, accountId, threadId);
  }
  moveThread(accountId: number, threadId: string, target: string): Promise<{ moved: number; folder?: string }> {
    return actions.moveThread(this, accountId, threadId, target);
  }
  deleteForever(accountId: number, threadId: string): Promise<{ deleted: number }> {
    return actions.deleteForever(this, accountId, threadId);
  }
  markUnread(accountId: number, threadId: string): Promise<actions.FlagsChanged> {
    return actions.markUnread(this, accountId, threadId);
  }
  markThreadRead(accountId: number, threadId: string): Promise<actions.FlagsChanged> {
    return actions.markThreadRead(this, accountId, threadId);
  }
  setStarred(
    accountId: number,
    threadId: string,
    starred = true,
  ): Promise<{ changed: boolean; starred: boolean; server: boolean }> {
    return actions.setStarred(this, accountId, threadId, starred);
  }
  doneFromSender(accountId: number, address: string): { threadIds: string[] } {
    return actions.doneFromSender(this, accountId, address);
  }
  leaveList(accountId: number, message: MessageRef): Promise<actions.ListLeft> {
    return actions.leaveList(this, accountId, message);
  }
  /** The paths the server names Trash and Junk. */
  static binsOf(client: Pick<ImapSession, 'findTrash' | 'findJunk'>): Promise<Set<string>> {
    return actions.binsOf(client);
  }
  junkThread(accountId: number, threadId: string): Promise<junk.Junked> {
    return junk.junkThread(this, accountId, threadId);
  }
  notJunkThread(accountId: number, threadId: string): Promise<junk.NotJunked> {
    return junk.notJunkThread(this, accountId, threadId);
  }

  // Folders

  folderKind(accountId: number, folder: string): folderUse.FolderKind {
    return folderUse.folderKind(this, accountId)(folder);
  }
  folders(accountId: number): folders.HeldFolder[] {
    return folders.folders(this, accountId);
  }
  serverFolders(accountId: number): Promise<folders.ListedFolder[]> {
    return folders.serverFolders(this, accountId);
  }
  /** Null when nobody has chosen: every folder is fetched. */
  syncedFolders(accountId: number): string[] | null {
    return folders.syncedFolders(this, accountId);
  }
  setSyncedFolders(accountId: number, names: string[]): { folders: string[] } {
    return folders.setSyncedFolders(this, accountId, names);
  }
  createFolder(accountId: number, folder: string): Promise<{ created: string }> {
    return folders.createFolder(this, accountId, folder);
  }
  renameFolder(accountId: number, from: string, to: string): Promise<{ renamed: number; folder?: string }> {
    return folders.renameFolder(this, accountId, from, to);
  }
  deleteFolder(accountId: number, folder: string): Promise<{ deleted: string }> {
    return folders.deleteFolder(this, accountId, folder);
  }
  emptyFolder(accountId: number, folder: string): Promise<{ deleted: number; folder: string }> {
    return folders.emptyFolder(this, accountId, folder);
  }
  markFolderRead(accountId: number, folder: string): Promise<actions.FlagsChanged> {
    return folders.markFolderRead(this, accountId, folder);
  }

  // Message files

  exportMessage(accountId: number, message: MessageRef, target: string): Promise<archive.MessageExport> {
    return archive.exportOne(this.store, { ...message, accountId }, target);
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

  identities(accountId: number): identities.Identity[] {
    return identities.identities(this, accountId);
  }
  addAlias(accountId: number, address: string, name: string): ReturnType<Store['addAlias']> {
    return this.store.addAlias({ accountId, address, name });
  }
  renameAlias(accountId: number, aliasId: number, name: string): { ok: boolean } {
    return this.store.renameAlias({ accountId, aliasId, name });
  }
  removeAlias(accountId: number, aliasId: number): { ok: boolean } {
    return identities.removeAlias(this, accountId, aliasId);
  }
  /** The sign-off in effect: an address without its own has the mailbox's. */
  signature(accountId: number, aliasId: number | null = null): string {
    return identities.signature(this, accountId, aliasId);
  }
  setSignature(accountId: number, text: string, aliasId: number | null = null): { length: number } {
    return identities.setSignature(this, accountId, text, aliasId);
  }
  hasOwnSignature(accountId: number, aliasId: number): boolean {
    return identities.hasOwnSignature(this, accountId, aliasId);
  }
  clearSignature(accountId: number, aliasId: number): { cleared: true } {
    return identities.clearSignature(this, accountId, aliasId);
  }
  displayName(accountId: number): string {
    return identities.displayName(this, accountId);
  }
  setDisplayName(accountId: number, text: string): { name: string } {
    return identities.setDisplayName(this, accountId, text);
  }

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
  forwardDraft(accountId: number, message: MessageRef): Promise<prefill.ForwardPrefill | null> {
    return prefill.forwardDraft(this, accountId, message);
  }
  /** Queues one message. It leaves at the first flush after its undo window. */
  send(accountId: number, request: sending.SendRequest): Promise<sending.SendQueued> {
    return sending.send(this, accountId, request);
  }
  outbox(accountId: number): OutboxRow[] {
    return this.store.outbox({ accountId });
  }
  flushOutbox(accountId: number, options: { now?: number } = {}): Promise<outbox.FlushSummary> {
    return outbox.flushOutbox(this, accountId, options);
  }
  cancelSend(accountId: number, id: number): { cancelled: boolean; reason: string | null } {
    return outbox.cancelSend(this, accountId, id);
  }
  retrySend(accountId: number, id: number): Promise<outbox.Retried> {
    return outbox.retrySend(this, accountId, id);
  }
  discardSend(accountId: number, id: number): { discarded: boolean; reason: string | null } {
    return outbox.discardSend(this, accountId, id);
  }
  clearSendNote(accountId: number, id: number): { cleared: boolean } {
    return { cleared: this.store.clearSendNote({ accountId, id }) };
  }
  resolveUnknown(accountId: number, id: number, outcome: 'sent' | 'resend' | 'discard'): Promise<{ settled: boolean }> {
    return outbox.resolveUnknown(this, accountId, id, outcome);
  }
}
