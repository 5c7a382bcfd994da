import type { MessageKey } from '../records.ts';
import type { Store } from './index.ts';

export function indexMessage(store: Store, m: MessageKey & { subject: string; sender: string; body: string }): void {
  throw new Error('indexMessage: not built yet');
}

export function unindexMessage(store: Store, key: MessageKey): void {
  throw new Error('unindexMessage: not built yet');
}
