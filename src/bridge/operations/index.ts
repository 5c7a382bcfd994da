import { type ActionOperations, actionOperations } from './actions.ts';
import { type AddressBookOperations, addressBookOperations } from './address-book.ts';
import { type AiOperations, aiOperations } from './ai.ts';
import { type AppOperations, appOperations } from './app.ts';
import { type CalendarOperations, calendarOperations } from './calendar.ts';
import type { ContextHint } from './context-hint.ts';
import { type DraftOperations, draftOperations } from './drafts.ts';
import { type FeedOperations, feedOperations } from './feeds.ts';
import { type FetchingOperations, fetchingOperations } from './fetching.ts';
import { type FileOperations, fileOperations } from './files.ts';
import { type IdentityOperations, identityOperations } from './identities.ts';
import { type InvitationOperations, invitationOperations } from './invitations.ts';
import { type MailboxOperations, mailboxOperations } from './mailboxes.ts';
import { type NewMailOperations, newMailOperations } from './new-mail.ts';
import { type PreferenceOperations, preferenceOperations } from './preferences.ts';
import type { Subscriptions } from './pushes.ts';
import { type ReadingOperations, readingOperations } from './reading.ts';
import { type SendingOperations, sendingOperations } from './sending.ts';
import { type SetupOperations, setupOperations } from './setup.ts';
import type { ShapesOf } from './shapes.ts';
import { type ThisComputerOperations, thisComputerOperations } from './this-computer.ts';
import { type UpdateOperations, updateOperations } from './updates.ts';
import { type WindowOperations, windowOperations } from './windows.ts';

// What a page may ask of the main process. The bridge, the page's `vtr` and the handlers are all checked against this
// folder, and pages take their types from it: nothing here may need Node.

export interface Operations
  extends ActionOperations,
    AddressBookOperations,
    AiOperations,
    AppOperations,
    CalendarOperations,
    DraftOperations,
    FeedOperations,
    FileOperations,
    IdentityOperations,
    MailboxOperations,
    WindowOperations,
    PreferenceOperations,
    NewMailOperations,
    InvitationOperations,
    FetchingOperations,
    ReadingOperations,
    SendingOperations,
    SetupOperations,
    ThisComputerOperations,
    UpdateOperations {}

export const operations: ShapesOf<Operations> = {
  ...actionOperations,
  ...addressBookOperations,
  ...aiOperations,
  ...appOperations,
  ...calendarOperations,
  ...draftOperations,
  ...feedOperations,
  ...fileOperations,
  ...identityOperations,
  ...mailboxOperations,
  ...windowOperations,
  ...preferenceOperations,
  ...newMailOperations,
  ...invitationOperations,
  ...fetchingOperations,
  ...readingOperations,
  ...sendingOperations,
  ...setupOperations,
  ...thisComputerOperations,
  ...updateOperations,
};

export type OperationName = keyof Operations;

/** These answer without the envelope: a plain fact, or an answer that says by itself how it went. */
export const BARE_ANSWERS = [
  'about',
  'storeStatus',
  'capabilities',
  'checkForUpdate',
  'getUpdate',
  'runUpdate',
  'pendingReports',
  'discardReports',
  'aiSummarise',
  'aiDraft',
  'aiToday',
] as const satisfies OperationName[];

/** What these do or fetch can show in any window: each of them looks again afterwards. */
export const SHOWS_EVERYWHERE = [
  'setDone',
  'snooze',
  'setStarred',
  'markUnread',
  'markThreadRead',
  'markRead',
  'deleteThread',
  'moveThread',
  'deleteForever',
  'junk',
  'notJunk',
  'doneFromSender',
  'setMuted',
  'emptyFolder',
  'markFolderRead',
  'createFolder',
  'renameFolder',
  'deleteFolder',
  'setSyncedFolders',
  'importMail',
  'syncNow',
  'syncDeep',
  'syncAfterMove',
  'fetchOlder',
  'searchServer',
  'closeDraft',
  'keepDrafts',
  'discardDraft',
  'restoreDraft',
  'send',
  'cancelSend',
  'clearSendNote',
  'retrySend',
  'discardSend',
  'flushOutbox',
  'resolveUnknown',
  'answerInvite',
  'sendInvitations',
  'cancelMeeting',
  'changePassword',
  'updateServers',
  'signInAgainWithMicrosoft',
  'signInAgainWithGoogle',
  'forgetMailbox',
] as const satisfies OperationName[];

/** Every other answer. A refusal brings one sentence for a person and never a stack. */
export type ReplyEnvelope<Data> =
  { ok: true; data: Data } | { ok: false; code: string; message: string; detail?: unknown };

/** Operations whose channel does not follow from their name. */
const OWN_CHANNELS: Partial<Record<string, string>> = {
  searchMail: 'search',
  loadImage: 'image',
  addMicrosoftMailbox: 'ms-add',
  signInAgainWithMicrosoft: 'ms-again',
  stopMicrosoftSignIn: 'ms-cancel',
  addGoogleMailbox: 'g-add',
  signInAgainWithGoogle: 'g-again',
  stopGoogleSignIn: 'g-cancel',
  beginDraft: 'draft-begin',
  saveDraft: 'draft-save',
  closeDraft: 'draft-close',
  keepDrafts: 'draft-keep',
  discardDraft: 'draft-discard',
  restoreDraft: 'draft-restore',
  printMessage: 'print',
  checkForUpdate: 'check-update',
  chooseEmailApp: 'email-app-choose',
  neverAskEmailApp: 'email-app-never',
};

/** `addMailbox` travels on `vtr:add-mailbox`. */
export const channelOf = (name: string): string =>
  `vtr:${OWN_CHANNELS[name] ?? name.replace(/[A-Z]/g, (capital) => `-${capital.toLowerCase()}`)}`;

type Asked<Operation, Name> = Operation extends (...given: infer Given) => infer Answer
  ? (...given: Given) => Promise<Name extends (typeof BARE_ANSWERS)[number] ? Answer : ReplyEnvelope<Answer>>
  : never;

type AskedOf<Family> = { [Name in keyof Family]: Asked<Family[Name], Name> };

interface OnlyOnTheBridge {
  contextHint(hint: Partial<ContextHint>): void;
  /** Takes the dropped files themselves: no page names a path. */
  attachDropped(files: readonly object[]): ReturnType<Asked<Operations['attachDropped'], 'attachDropped'>>;
}

/** The one object through which a page reaches anything outside itself. */
export type Vtr = Omit<AskedOf<Operations>, keyof OnlyOnTheBridge> & Subscriptions & OnlyOnTheBridge;
