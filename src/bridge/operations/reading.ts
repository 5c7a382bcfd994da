import type {
  AttachmentInfo,
  CourtCounts,
  DoneRow,
  LinkVerdict,
  RichNode,
  RoomTaken,
  SecuredNote,
  ThreadRow,
} from '@veltrane/desktop-core/records';
import type { MailtoDraft } from './pushes.ts';
import {
  type MessageRef,
  messageRef,
  number,
  record,
  type ShapesOf,
  text,
  textOrNull,
  textUpTo,
  wordOf,
} from './shapes.ts';

export interface InboxPage {
  counts: CourtCounts;
  /** Postponed conversations. */
  later: number;
  threads: ThreadRow[];
  /** There are more than these. */
  capped: boolean;
  limit: number;
  /** Messages that lists do not know yet: what they read was damaged and is being made anew. */
  refilling: number;
}

export interface InboxView {
  folder?: string | null;
  /** "new", "old", "waiting", "sender" or "subject". */
  sort?: string;
}

/** A folder of the server, by its whole path. */
export interface FolderPlace {
  name: string;
  /** The server's sign between a folder and those in it; empty where there are none. Null: not known. */
  delimiter: string | null;
}

export interface HeldFolder extends FolderPlace {
  total: number;
  unread: number;
  kind: 'trash' | 'junk' | null;
}

export interface MessageSummary extends MessageRef {
  threadId: string;
  outbound: boolean;
  subject: string;
  from: string;
  date: number | null;
  unread: boolean;
  to: string[];
  cc: string[];
  /** The mail server no longer has it. */
  gone?: true;
}

/** Shown as a row of the list, with its star and its first words. */
export interface SearchHit extends MessageSummary {
  /** The mail server no longer has any message of its conversation. */
  onlyHere?: true;
  starred: boolean;
  preview: string;
}

export interface SearchResult {
  hits: SearchHit[];
  capped: boolean;
  limit: number;
  /** For a query about attachments: stored messages not yet judged, which it cannot find. Otherwise 0. */
  unchecked: number;
  /** Messages that the search does not know yet: its index was damaged and is being made anew. */
  refilling: number;
}

export interface RichBody {
  nodes: RichNode[];
  /** Everything the sanitiser refused. */
  blocked: number;
  /** Whether the reader would have seen any of it. */
  blockedVisible: boolean;
  /** Remote pictures. Their addresses never leave the main process. */
  imageCount: number;
  /** Content ids of the pictures the message carries itself. */
  inline: string[];
}

export interface LinkCheck extends LinkVerdict {
  href: string;
  text: string;
}

/** How a message offers to take the person off its mailing list. */
export interface WaysOut {
  mailto: string | null;
  https: string | null;
  oneClick: boolean;
  host: string | null;
  mail?: MailtoDraft | null;
}

export interface OpenedMessage extends MessageSummary {
  text: string;
  rich: RichBody | null;
  attachments: AttachmentInfo[];
  secured: SecuredNote;
  unsubscribe: WaysOut | null;
  links: LinkCheck[];
  /** `unreadable`: whole, but built in a way that cannot be taken apart. */
  integrity: 'ok' | 'corrupt' | 'missing' | 'notFetched' | 'unreadable';
  preview: string;
}

export type MarkedRead = { changed: false; alreadyRead?: true } | { changed: true; server: boolean };

export interface RemotePicture {
  index: number;
  dataUri: string;
  bytes: number;
}

/** Folders stand with their mailbox. */
export interface SpaceReport extends Omit<RoomTaken, 'folders'> {
  mailboxes: {
    id: number;
    email: string;
    bytes: number;
    folders: Omit<RoomTaken['folders'][number], 'accountId'>[];
  }[];
}

export interface ReadingOperations {
  /** One list: a court, "later" or "starred". Any other word, or none, is every court together. */
  inbox(accountId: number, state?: string | null, view?: InboxView | null): InboxPage;
  /** Those that mail is held from. */
  folders(accountId: number): HeldFolder[];
  /** Where mail can be moved to and is still seen: every folder that is fetched, also an empty one. Asks no server. */
  foldersToFileInto(accountId: number): FolderPlace[];
  /** Oldest first. */
  conversation(accountId: number, threadId: string): MessageSummary[];
  recentlyDone(accountId: number): DoneRow[];
  searchMail(accountId: number, query?: string): SearchResult;
  searchHelp(): { syntax: string; means: string }[];
  /** Null when the message is not on this computer. */
  openMessage(accountId: number, message: MessageRef): OpenedMessage | null;
  markRead(accountId: number, message: MessageRef): MarkedRead;
  /** A picture that came with the conversation. */
  inlineImage(accountId: number, threadId: string, cid: string): { dataUri: string } | null;
  /** Fetches a remote picture, named by its place in the message. */
  loadImage(accountId: number, picture: MessageRef & { index: number }): RemotePicture;
  sanitiseHtml(html?: string): { nodes: RichNode[]; images: { src: string; alt: string }[]; blocked: number };
  space(): SpaceReport;
}

const LISTS = ['yours', 'theirs', 'none', 'later', 'starred'] as const;

export const readingOperations: ShapesOf<ReadingOperations> = {
  inbox: [number, wordOf(LISTS, null), record({ folder: textOrNull, sort: (value) => textOrNull(value) ?? 'new' })],
  folders: [number],
  foldersToFileInto: [number],
  conversation: [number, text],
  recentlyDone: [number],
  searchMail: [number, text],
  searchHelp: [],
  openMessage: [number, messageRef],
  markRead: [number, messageRef],
  inlineImage: [number, text, textUpTo(300)],
  loadImage: [number, record({ folder: text, uidvalidity: number, uid: number, index: number })],
  sanitiseHtml: [text],
  space: [],
};
