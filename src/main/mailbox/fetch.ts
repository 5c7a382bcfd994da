import type { FolderSyncSummary, SyncProgress } from '../../sync/engine.ts';
import type { Mailbox } from './index.ts';

export interface FetchOptions {
  onProgress?: (progress: SyncProgress) => void;
  /** How many of the newest messages to look at; without one above 0, the mailbox's own depth. */
  limit?: number;
  /** Every chosen folder after the inbox. */
  deep?: boolean;
}

interface AfterFetch {
  /** Conversations that rules moved. */
  filed: number;
  /** 1 when moves that rules asked for are still to be made. */
  stillOwed: 0 | 1;
}

export interface FetchSkipped extends AfterFetch {
  skipped: true;
  reason: string;
  fetched?: undefined;
}

/** What describes a window describes the inbox's. */
export interface Fetched extends AfterFetch, FolderSyncSummary {
  skipped?: undefined;
  ok: true;
  /** Folders walked after the inbox, in a deep fetch. */
  folders?: number;
  refillLeft: number;
  refillGivenUp: number;
  rulesApplied: number;
  rulesByRule: Record<string, number>;
}

export type SyncOutcome = Fetched | FetchSkipped;

export async function sync(_mailbox: Mailbox, _accountId: number, _options: FetchOptions): Promise<SyncOutcome> {
  throw new Error('not built yet');
}

export function fetchDepth(_mailbox: Mailbox, _accountId: number): number {
  throw new Error('not built yet');
}

export async function fetchOlder(
  _mailbox: Mailbox,
  _accountId: number,
  _options: Pick<FetchOptions, 'onProgress'>,
): Promise<SyncOutcome> {
  throw new Error('not built yet');
}
