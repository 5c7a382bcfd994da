import type { Hash, MessageKey, Ms } from '../records.ts';
import type { Store } from './index.ts';

export interface MessageRow {
  // a row of `messages`, every column by its name
  account_id: number;
  folder: string;
  uidvalidity: number;
  uid: number;
  thread_id: string | null;
  message_id: string | null;
  refs: string | null;
  subject: string | null;
  from_addr: string | null;
  to_addrs: string | null;
  cc_addrs: string | null;
  preview: string;
  html: string | null;
  date_utc: Ms | null;
  fetched_at: Ms;
  flags: string;
  done_at: Ms | null;
  outbound: 0 | 1;
  mailing_list: 0 | 1;
  body_complete: 0 | 1;
  blob_hash: Hash | null;
  starred: 0 | 1;
  snoozed_until: Ms | null;
  has_attachment: 0 | 1 | null;
  calendar_uid: string | null;
  calendar_method: string | null;
  refill_tries: number;
}

export interface PutMessage extends MessageKey {
  blobHash?: Hash | null;
  bodyComplete?: boolean;
  messageId?: string | null;
  subject?: string | null;
  fromAddr?: string | null;
  to?: string | string[] | null;
  cc?: string | string[] | null;
  inReplyTo?: string | null;
  references?: string | string[] | null;
  listUnsubscribe?: string | null;
  dateUtc?: Ms | null;
  flags?: string | null; // JSON text of a list
  hasAttachment?: boolean | null; // null = not yet judged
  previewText?: string | null; // the whole plain text
  html?: string | null;
  calendarUid?: string | null;
  calendarMethod?: string | null;
}

export function putMessage(store: Store, m: PutMessage): void {
  throw new Error('putMessage: not built yet');
}

export function getMessage(store: Store, key: MessageKey): MessageRow | null {
  throw new Error('getMessage: not built yet');
}

export function setFlags(store: Store, m: MessageKey & { flags: string[] }): void {
  throw new Error('setFlags: not built yet');
}

export function noteMoved(store: Store, key: MessageKey): void {
  throw new Error('noteMoved: not built yet');
}
