import type { RecoveredDraft } from '../../bridge/operations/drafts.ts';
import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';
import type { MessageRef } from '../../bridge/operations/shapes.ts';

// What the page knows, under the names by which scripts and checks outside this module read and set it. A function that
// waits for the main process reads these again afterwards: anything can have changed meanwhile.

export const COURTS = ['yours', 'theirs', 'none', 'later', 'starred'] as const;
export type Court = (typeof COURTS)[number];

/** A conversation of the list, or a message that a search found. */
export interface Row extends MessageRef {
  /** Only in All mailboxes, where every row names its own. */
  accountId?: number;
  threadId: string;
  from: string;
  to: string | string[];
  subject: string;
  preview?: string;
  date: number | null;
  unread: boolean;
  outbound: boolean;
  starred?: boolean;
  snoozedUntil?: number | null;
  waitingMs?: number | null;
  messages?: number;
  /** The mail server no longer has this message. */
  gone?: boolean;
  /** Nor any other of its conversation. */
  onlyHere?: boolean;
}

/** The mailbox in hand. */
export let accountId: number | null = null;
export let accounts: MailboxRecord[] = [];
/** All mailboxes was chosen. Ask `unified`, since it takes two mailboxes. */
export let allMail = false;
/** The sign-off and the name of the mailbox in hand. */
export let signature = '';
export let fromName = '';
/** Drafts that a run was still holding when it stopped. */
export let recovered: RecoveredDraft[] = [];

/** The court or saved list on screen. */
export let state: Court = 'yours';
/** The server folder that narrows it. */
export let folder: string | null = null;
/** A list kept on this computer, shown in place of mail. */
export let localView: 'drafts' | 'done' | null = null;
/** By the server's path. */
export const folderKinds = new Map<string, 'trash' | 'junk'>();

/** The rows on screen, in their order. A refresh replaces them all: across a wait, remember `rowKeyOf`, not an index. */
export let items: Row[] = [];
export let openIndex = -1;
/** The open conversation, by `rowKeyOf`. */
export let openId: string | null = null;

/** By `pickKeyOf`. */
export const picked = new Set<string>();
/** Where a range picked with Shift begins. */
export let pickAnchor: string | null = null;
export let draggingMail: string[] | null = null;

/** Set in a window that shows one conversation. */
export const soloParams = new URLSearchParams(location.search);
export const soloThread = soloParams.get('thread');
/** Drawn for printing, where nothing can be unfolded. */
export const drawnForPaper = soloParams.has('paper');
/** Drawn for printing: the newest message alone. */
export const printOnlyLatest = soloParams.get('only') === 'latest';

export const isSoloWindow = (): boolean => document.body.classList.contains('solo') || soloThread !== null;

export function setAccountId(id: number | null): void {
  accountId = id;
}

export function setAccounts(mailboxes: MailboxRecord[]): void {
  accounts = mailboxes;
}

export function setAllMail(on: boolean): void {
  allMail = on;
}

export function setSignature(words: string): void {
  signature = words;
}

export function setFromName(name: string): void {
  fromName = name;
}

export function setRecovered(drafts: RecoveredDraft[]): void {
  recovered = drafts;
}

/** What is not named stays. */
export function setView(view: { state?: Court; folder?: string | null; localView?: typeof localView }): void {
  if (view.state !== undefined) state = view.state;
  if (view.folder !== undefined) folder = view.folder;
  if (view.localView !== undefined) localView = view.localView;
}

export function setItems(rows: Row[]): void {
  items = rows;
}

/** -1 and null when none is open. */
export function setOpen(index: number, id: string | null): void {
  openIndex = index;
  openId = id;
}

export function setPickAnchor(key: string | null): void {
  pickAnchor = key;
}

export function setDraggingMail(keys: string[] | null): void {
  draggingMail = keys;
}

/** All mailboxes is on screen: rows then name their own mailbox, and folders are hidden. */
export const unified = (): boolean => allMail && accounts.length >= 2;

/** Empty when there is no such mailbox. */
export const addressOfMailbox = (id: number | null): string =>
  accounts.find((mailbox) => mailbox.id === id)?.email ?? '';

/** Google allows no AI on its mail, so no AI button is offered there. */
export const googleKeepsMail = (id: number | null): boolean =>
  accounts.some((mailbox) => mailbox.id === Number(id) && mailbox.signIn === 'google');
