import type { Hash, MessageKey } from '../records.ts';
import type { Store } from './index.ts';

export interface RangeAsk {
  accountId: number;
  folder: string;
  uidvalidity: number;
  lo: number;
  hi: number;
}

export function applyUidValidity(
  store: Store,
  a: { accountId: number; folder: string; uidvalidity: number },
): { reset: boolean; previous: number | null } {
  throw new Error('applyUidValidity: not built yet');
}

export function missingRanges(store: Store, a: RangeAsk): { lo: number; hi: number }[] {
  throw new Error('missingRanges: not built yet');
}

export function markComplete(store: Store, a: RangeAsk): void {
  throw new Error('markComplete: not built yet');
}

export function incompleteMessages(
  store: Store,
  a: { accountId: number; folder: string; giveUpAfter?: number },
): { uid: number; uidvalidity: number }[] {
  throw new Error('incompleteMessages: not built yet');
}

export function noteRefillTried(
  store: Store,
  a: { accountId: number; folder: string; uidvalidity: number; uids: number[] },
): void {
  throw new Error('noteRefillTried: not built yet');
}

export function attachmentsUnknown(store: Store, a: { limit: number }): (MessageKey & { blobHash: Hash })[] {
  throw new Error('attachmentsUnknown: not built yet');
}

export function attachmentsUnknownCount(store: Store, accountId: number): number {
  throw new Error('attachmentsUnknownCount: not built yet');
}

export function setHasAttachment(store: Store, key: MessageKey, yes: boolean): void {
  throw new Error('setHasAttachment: not built yet');
}
