import type { DraftListRow } from '@veltrane/desktop-core/records';
import {
  exactlyTrue,
  listOf,
  number,
  numberOrNull,
  record,
  type Shape,
  type ShapesOf,
  text,
  textOrNull,
} from './shapes.ts';

/** The most files one message carries, and the most that one pick, drop or paste adds. */
export const MAX_FILES = 20;
/** In UTF-16 units. */
const LONGEST_HTML = 500_000;
const MOST_KEPT_AT_ONCE = 200;
/** More than one message carries: it is refused with all of them, and its draft names those that it does not keep. */
const MOST_NAMED = 5 * MAX_FILES;

/** An attached file as a page knows it. Its path never leaves the main process. */
export interface AttachmentChip {
  id: string;
  name: string;
  size: number;
  /** The draft could not keep it: this only tells its name. */
  isMissing?: boolean;
}

export interface AttachmentRoom {
  files: number;
  bytes: number;
  /** What the bytes become once they are encoded for mail. */
  wire: number;
  limit: number;
  over: boolean;
}

/** What both a draft and a message to send take from the composer. */
interface Composed {
  /** Null: the mailbox's own address. */
  aliasId: number | null;
  to: string;
  cc: string;
  bcc: string;
  subject: string;
  inReplyTo: string | null;
  references: string | null;
  threadId: string | null;
  /** In the composer's order. */
  attachmentIds: string[];
}

/** Everything that is on screen in a composer. */
export interface DraftSnapshot extends Composed {
  /** "new", "reply" or "forward". */
  kind: string;
  bodyText: string;
  /** As the editor holds it. It is made harmless when the message is sent. */
  bodyHtml: string | null;
}

/** What the composer asks to send. */
export interface ComposedMessage extends Composed {
  text: string;
  html: string | null;
  /** Null: after the usual undo window. */
  sendAt: number | null;
}

export interface ComposerDraft extends Omit<DraftSnapshot, 'kind' | 'attachmentIds'> {
  id: number;
  rev: number;
  /** The draft that this one is a second copy of. */
  forkedFrom: number | null;
  updatedAt: number;
}

export interface DraftBinding {
  /** Null for a new message, which has no row until something is written. */
  id: number | null;
  rev: number;
  /** Names this composer in its saves and when it closes. */
  token: string;
  draft: ComposerDraft | null;
  attachments: AttachmentChip[];
}

export interface DraftSaveAnswer {
  id: number | null;
  rev: number;
  /** False: another composer is being written now, and nothing was saved. `id` names the draft of this one. */
  bound: boolean;
  /** The draft was thrown away elsewhere. */
  gone?: boolean;
}

/** A draft that a run or a page was still holding when it died. */
export interface RecoveredDraft {
  id: number;
  subject: string;
  to: string;
  snippet: string;
  attachments: number;
  updatedAt: number;
}

export interface DiscardedDraft {
  discarded: boolean;
  subject?: string;
  id?: number;
}

/** Pasted data: there is no file behind it. */
export interface PastedItem {
  filename: string;
  mime: string | null;
  bytes: Uint8Array;
}

export interface DraftOperations {
  /** A composer has opened. Writes nothing. */
  beginDraft(
    accountId: number,
    opened: { draftId: number | null; signature: string | null; kind: string; goesOn: boolean; isNew: boolean },
  ): DraftBinding;
  saveDraft(accountId: number, snapshot: DraftSnapshot, token: string | null): DraftSaveAnswer;
  /**
   * Answers the draft that stays, if there is one, and the files that it could not keep; without these, another composer
   * had taken over, and the draft is as it was. Words that cannot be written are held and tried again, unless they are
   * thrown away.
   */
  closeDraft(token: string | null, isThrownAway?: boolean): { id: number | null; missing?: string[] };
  drafts(accountId: number): DraftListRow[];
  draftCounts(accountId: number): { open: number };
  recoveredDrafts(accountId: number): RecoveredDraft[];
  /** They stay in Drafts and are offered no more. */
  keepDrafts(accountId: number, ids: number[]): { kept: number };
  /** It can be put back for a while, unless it was only moved to another mailbox. */
  discardDraft(accountId: number, id: number, isMoved?: boolean): DiscardedDraft;
  /** Puts back what was thrown away last. */
  restoreDraft(accountId: number): { restored: boolean; id?: number | null };

  /** `picked` counts also those beyond what one message takes, which stay out. */
  pickAttachments(): { files: AttachmentChip[]; picked: number; room: AttachmentRoom };
  /** Pages hand over the dropped files themselves; the bridge finds their paths. */
  attachDropped(paths: string[]): { files: AttachmentChip[] };
  attachPasted(items: PastedItem[]): { files: AttachmentChip[] };
  dropAttachment(id: string): { dropped: boolean; room: AttachmentRoom };
  /** Counts the files named, or else every file held. */
  attachmentRoom(ids?: string[] | null): AttachmentRoom;
}

/** Half of a formatted message would be sent as if it were whole: beyond the limit the plain text goes alone. */
const richText: Shape<string | null> = (value) =>
  typeof value === 'string' && value !== '' && value.length <= LONGEST_HTML ? value : null;

const kind: Shape<string> = (value) => text(value) || 'new';

const composed = {
  aliasId: numberOrNull,
  to: text,
  cc: text,
  bcc: text,
  subject: text,
  inReplyTo: textOrNull,
  references: textOrNull,
  threadId: textOrNull,
};

const draftSnapshot = record<DraftSnapshot>({
  ...composed,
  kind,
  bodyText: text,
  bodyHtml: richText,
  attachmentIds: listOf(text, MOST_NAMED),
});

export const composedMessage = record<ComposedMessage>({
  ...composed,
  text,
  html: richText,
  sendAt: (value) => (Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : null),
  attachmentIds: listOf(text, MOST_NAMED),
});

const pastedItem = record<PastedItem>({
  filename: (value) => text(value) || 'pasted',
  mime: textOrNull,
  bytes: (value) => (value instanceof Uint8Array ? value : new Uint8Array()),
});

export const draftOperations: ShapesOf<DraftOperations> = {
  beginDraft: [
    number,
    record({ draftId: numberOrNull, signature: textOrNull, kind, goesOn: exactlyTrue, isNew: exactlyTrue }),
  ],
  saveDraft: [number, draftSnapshot, textOrNull],
  closeDraft: [textOrNull, exactlyTrue],
  drafts: [number],
  draftCounts: [number],
  recoveredDrafts: [number],
  keepDrafts: [number, listOf(number, MOST_KEPT_AT_ONCE)],
  discardDraft: [number, number, exactlyTrue],
  restoreDraft: [number],
  pickAttachments: [],
  attachDropped: [listOf(text, MAX_FILES)],
  attachPasted: [listOf(pastedItem, MAX_FILES)],
  dropAttachment: [text],
  attachmentRoom: [(value) => (Array.isArray(value) ? value.map(text) : null)],
};
