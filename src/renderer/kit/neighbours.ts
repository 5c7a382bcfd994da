/** What an action needs to know of a conversation. In All mailboxes each names its own mailbox. */
export interface Conversation {
  threadId: string;
  accountId?: number;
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

interface MailView {
  /** The one in hand. */
  mailbox(): number | null;
  /** For messages that the composer did not send. False: there is nothing to take back. */
  offerTakeBack(offer: TakeBackOffer): boolean;
  /** Opens a new message to one address, or to several parted by commas. */
  writeTo(to: string): void;
}

interface CalendarView {
  showView(which: ViewName): Promise<void>;
  /** Null begins a new event. */
  openEvent(occurrence: Occurrence | null): Promise<void>;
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

interface AssistantView {
  refresh(): Promise<void>;
  /** Puts a summary of the open conversation under its head. */
  summarise(conversation: Conversation, button: HTMLButtonElement): Promise<void>;
}

/** The other views put themselves here. The mail view offers what leads to them only while they are there. */
export const neighbours: {
  mail?: MailView;
  calendar?: CalendarView;
  contacts?: AddressBookView;
  assistant?: AssistantView;
} = {};
