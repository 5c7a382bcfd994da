/** One-way messages from the main process to its pages, each with its payload. */
export interface Pushes {
  'vtr:update-ready': string;
  'vtr:update-note': { version: string; going: boolean; why?: string };
  'vtr:printed': string;
  'vtr:menu-compose': MailtoDraft | null;
  'vtr:menu-settings': null;
  'vtr:menu-command': string;
  'vtr:context-action': { action: string; hint: object };
  'vtr:show-court': { accountId: number };
  'vtr:show-meeting': { eventId: number; startsAt: number; endsAt: number };
  /** Null: by a message that was answered, maybe in a window of its own. Else a subscription has refreshed. */
  'vtr:calendar-changed': { calendarId: number; kept: number; removed: number; flattened: number } | null;
  /** `fetched` is how much of it others wrote. 0: something changed, in whichever mailbox, and nobody is told of new mail. */
  'vtr:mail-arrived': { accountId: number; fetched: number };
  /** Why mail cannot be stored any more, although nobody asked for any. */
  'vtr:fetch-trouble': string;
  /** It was chosen to be fetched, and is on the server no more. */
  'vtr:folder-lost': string;
  'vtr:sync-progress': { folder: string; done: number; total: number; fetched: number };
  /** How much of a contacts file has been read or written, or of a mailbox looked through for people: 0 to 1. */
  'vtr:book-progress': number;
  /** A draft could not be written, or after that everything is. */
  'vtr:draft-trouble': { saving: false; message: string; holdsQuit?: boolean } | { saving: true };
  'vtr:attached': { kind: string };
  'vtr:attach-failed': { reason: string };
}

/** What an email link asks for. It only ever fills a composer: a link can come from any page and sends nothing. */
export interface MailtoDraft {
  to: string[];
  cc: string[];
  bcc: string[];
  subject: string;
  body: string;
}

export type AttachResult = { ok: true; kind: string } | { ok: false; reason: string };

/** Each call adds a listener of its own and answers the function that removes exactly that one. */
type Subscribe<Payload> = (callback: (payload: Payload) => void) => () => void;

export interface Subscriptions {
  onUpdateReady: Subscribe<string>;
  onUpdateNote: Subscribe<{ version: string; going: boolean; why: string }>;
  onPrinted: Subscribe<string>;
  onMenuCompose: Subscribe<MailtoDraft | null>;
  onMenuSettings: Subscribe<void>;
  onMenuCommand: Subscribe<string>;
  onContextAction: Subscribe<Partial<Pushes['vtr:context-action']>>;
  onShowCourt: Subscribe<Pushes['vtr:show-court']>;
  onShowMeeting: Subscribe<Pushes['vtr:show-meeting']>;
  onCalendarChanged: Subscribe<Pushes['vtr:calendar-changed']>;
  onMailArrived: Subscribe<Pushes['vtr:mail-arrived']>;
  onFetchTrouble: Subscribe<string>;
  onFolderLost: Subscribe<string>;
  onSyncProgress: Subscribe<Pushes['vtr:sync-progress']>;
  onDraftTrouble: Subscribe<{ saving?: boolean; message?: string; holdsQuit?: boolean }>;
  onBookProgress: Subscribe<number>;
  onAttached: Subscribe<AttachResult>;
}
