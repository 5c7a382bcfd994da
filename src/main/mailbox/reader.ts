import type {
  AttachmentInfo,
  LinkVerdict,
  MessageKey,
  MessageRow,
  RichNode,
  SecuredNote,
} from '@veltrane/desktop-core';
import type { UnsubscribeWays } from '../../sync/list-unsubscribe.ts';
import type { MailtoDraft } from '../mailto.ts';
import type { Mailbox } from './index.ts';

/** Names one stored message of a mailbox. */
export type MessageRef = Omit<MessageKey, 'accountId'>;

export interface MessageSummary extends MessageRef {
  threadId: string;
  outbound: boolean;
  subject: string;
  from: string;
  date: number | null;
  unread: boolean;
  to: string[];
  cc: string[];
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

export interface OpenedMessage extends MessageSummary {
  text: string;
  rich: RichBody | null;
  attachments: AttachmentInfo[];
  secured: SecuredNote;
  unsubscribe: (UnsubscribeWays & { mail?: MailtoDraft | null }) | null;
  links: LinkCheck[];
  integrity: 'ok' | 'corrupt' | 'missing' | 'notFetched';
  preview: string;
}

export type MarkedRead = { changed: false; alreadyRead?: true } | { changed: true; server: boolean };

export function rowToSummary(_row: MessageRow): MessageSummary {
  throw new Error('not built yet');
}

export function conversation(_mailbox: Mailbox, _accountId: number, _threadId: string): MessageSummary[] {
  throw new Error('not built yet');
}

export async function open(_mailbox: Mailbox, _accountId: number, _message: MessageRef): Promise<OpenedMessage | null> {
  throw new Error('not built yet');
}

export async function markRead(_mailbox: Mailbox, _accountId: number, _message: MessageRef): Promise<MarkedRead> {
  throw new Error('not built yet');
}
