import type { AiAnswer } from '../../bridge/operations/ai.ts';
import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';

/** What an action needs to know of a conversation. In All mailboxes each names its own mailbox. */
export interface Conversation {
  threadId: string;
  accountId?: number;
  /** The mail server no longer has any of it. */
  onlyHere?: boolean;
}

/** A date of an event, which need not be drawn on the grid. */
export interface Occurrence {
  eventId: number;
  startsAt: number;
  endsAt: number;
  summary?: string;
}

export type ViewName = 'mail' | 'calendar' | 'contacts' | 'ai';

export interface TakeBackOffer {
  /** In the outbox. */
  entryId: number;
  accountId?: number;
  saying: string;
  /** Undoes whatever else the caller wrote down about the message. */
  onTakenBack?: () => unknown;
}

export interface MailView {
  /** The one in hand. */
  mailbox(): number | null;
  mailboxes(): MailboxRecord[];
  /** Reads every mailbox anew, with its addresses and sign-offs, and redraws what is made of them. */
  refreshMailboxes(): Promise<void>;
  takeInHand(mailbox: number): Promise<void>;
  /** Shows the form for another one. */
  addMailbox(): void;
  /** Removes it from this computer, with everything of it that is on screen. */
  forgetMailbox(mailbox: number): Promise<void>;
  /** The folder that the list is narrowed to. */
  folder(): string | null;
  /** A folder has another name on the server, or with null is there no more. */
  folderMoved(mailbox: number, before: string, after: string | null): Promise<void>;
  refreshOutbox(): Promise<void>;
  /** For messages that the composer did not send. False: there is nothing to take back. */
  offerTakeBack(offer: TakeBackOffer): boolean;
  /** Opens a new message to one address, or to several parted by commas. */
  writeTo(to: string): void;
  /** Opens it in the composer. What was being written there goes to Drafts, and the composer says so. */
  prepare(message: PreparedMessage): void;
}

export type SettingsPane = 'identity' | 'reading' | 'folders' | 'rules' | 'away' | 'alerts' | 'computer' | 'about';

interface SettingsView {
  open(pane?: SettingsPane): Promise<void>;
  /** Another mailbox is in hand: what is open of the last one is saved to it, and the card shows the new one. */
  mailboxTaken(): Promise<void>;
}

interface CalendarView {
  showView(which: ViewName): Promise<void>;
  /** Null begins a new event. */
  openEvent(occurrence: Occurrence | null): Promise<void>;
  /** Something is typed on the event card that opening another event would lose. The card says so. */
  keepsUnsaved(): boolean;
  sayOnGrid(message: string): void;
  /** Null when it is not on screen. */
  occurrenceById(id: string): Occurrence | null;
  whenTextOf(occurrence: Occurrence): string;
}

interface AddressBookView {
  refresh(): Promise<void>;
  showPerson(id: number): Promise<void>;
  /** Opens the card on which the person is changed or deleted. */
  editPerson(id: number): Promise<void>;
  /** Null when there is no such person. */
  person(id: number): Promise<{ name: string; address: string | null } | null>;
}

export interface TodayAsked {
  /** "all", or the mailbox. An answer is shown again wherever the same was asked. */
  key: string;
  mailboxes: number[];
}

export type GoodAnswer = Extract<AiAnswer, { ok: true }>;

interface AssistantView {
  refresh(): Promise<void>;
  /** Puts a summary of the open conversation under its head. */
  summarise(conversation: Conversation, button: HTMLButtonElement): Promise<void>;
  /** Offers above the list to say what needs the person today. Null takes the offer away. */
  offerToday(asked: TodayAsked | null): void;
  /** Leads to where an account is connected. Nothing, in a window that has no such place. */
  connectButton(): HTMLButtonElement | '';
  /** By which an answer is reported to the maker, and to whoever made the model. */
  reportRow(kind: string, answer: GoodAnswer): HTMLElement;
}

/** A message that the person reads and sends. */
export interface PreparedMessage {
  to: string;
  subject: string;
  text: string;
}

/** The other views put themselves here. The mail view offers what leads to them only while they are there. */
export const neighbours: {
  mail?: MailView;
  settings?: SettingsView;
  calendar?: CalendarView;
  contacts?: AddressBookView;
  assistant?: AssistantView;
} = {};
