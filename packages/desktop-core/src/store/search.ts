import type { Store } from './index.ts';
import type { MessageRow } from './messages.ts';

export function search(store: Store, a: { accountId: number; query: string; limit: number }): MessageRow[] {
  throw new Error('search: not built yet');
}
