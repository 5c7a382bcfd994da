import type { SearchCriteria } from '../../sync/imap.ts';
import type { Mailbox } from './index.ts';

export interface ServerSearchResult {
  fetched: number;
  /** Matches on the server that were not held here, in the folders searched. */
  matched: number;
  /** More matches exist than were fetched, or folders were left unsearched. */
  capped: boolean;
  limit: number;
}

/** What a server can be asked of a typed query. */
export function serverCriteria(_query: string): { criteria: SearchCriteria; folder: string | null } {
  throw new Error('not built yet');
}

export async function searchServer(
  _mailbox: Mailbox,
  _accountId: number,
  _query: string,
  _options: { limit?: number },
): Promise<ServerSearchResult> {
  throw new Error('not built yet');
}
