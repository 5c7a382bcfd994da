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

interface CalendarView {
  showView(which: 'mail' | 'calendar' | 'contacts' | 'ai'): Promise<void>;
  /** Null begins a new event. */
  openEvent(occurrence: Occurrence | null): Promise<void>;
  sayOnGrid(message: string): void;
  /** Null when it is not on screen. */
  occurrenceById(id: string): Occurrence | null;
  whenTextOf(occurrence: Occurrence): string;
}

interface AddressBookView {
  showPerson(id: number): Promise<void>;
  /** Null when there is no such person. */
  person(id: number): Promise<{ name: string; address: string | null } | null>;
}

interface AssistantView {
  /** Puts a summary of the open conversation under its head. */
  summarise(conversation: Conversation, button: HTMLButtonElement): Promise<void>;
}

/** The other views put themselves here. The mail view offers what leads to them only while they are there. */
export const neighbours: { calendar?: CalendarView; contacts?: AddressBookView; assistant?: AssistantView } = {};
