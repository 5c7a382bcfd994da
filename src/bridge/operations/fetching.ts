import { number, type ShapesOf, textUpTo } from './shapes.ts';

interface AfterFetch {
  /** Conversations that rules moved. */
  filed: number;
  /** 1 when moves that rules asked for are still to be made. */
  stillOwed: 0 | 1;
  /** Messages that all fetches of this mailbox have brought since the program was started. */
  soFar: number;
}

/** What describes the window describes the inbox's. */
export interface FetchedWindow {
  fetched: number;
  /** Nothing is missing in the window; older mail may be. */
  complete: boolean;
  window: number;
  /** There is mail below the window. */
  older: boolean;
  /** Messages without a body, those included that are no longer asked for. */
  refillLeft: number;
  refillGivenUp: number;
}

export interface FetchOutcome extends AfterFetch, FetchedWindow {
  skipped?: undefined;
  ok: true;
  rulesApplied: number;
  rulesByRule: Record<string, number>;
}

/** The mailbox was busy, perhaps with a fetch that had passed by the newest mail. */
export interface SkippedFetch extends AfterFetch {
  skipped: true;
  reason: string;
  fetched?: undefined;
}

export type SyncOutcome = FetchOutcome | SkippedFetch;

export interface ServerSearchResult {
  fetched: number;
  /** Matches on the server that were not held here, in the folders searched. */
  matched: number;
  /** More matches exist than were fetched, or folders were left unsearched. */
  capped: boolean;
  limit: number;
}

export interface FetchingOperations {
  /** The inbox alone. The page that asks hears `vtr:sync-progress`. */
  syncNow(accountId: number): SyncOutcome;
  /** The inbox, then every chosen folder. */
  syncDeep(accountId: number): SyncOutcome;
  /** The inbox and where mail was moved to. Waits while the mailbox is busy. */
  syncAfterMove(accountId: number): FetchOutcome;
  /** Looks further down the inbox, now and from now on. */
  fetchOlder(accountId: number): SyncOutcome;
  /** Brings what the server finds and this computer lacks. The local search then shows it. */
  searchServer(accountId: number, query: string): ServerSearchResult;
  /** How often mail is fetched, in minutes, and the paces offered. 0 is "only when asked". */
  checkMinutes(): { minutes: number; choices: number[] };
  setCheckMinutes(minutes: number): { minutes: number };
}

export const fetchingOperations: ShapesOf<FetchingOperations> = {
  syncNow: [number],
  syncDeep: [number],
  syncAfterMove: [number],
  fetchOlder: [number],
  searchServer: [number, textUpTo(500)],
  checkMinutes: [],
  setCheckMinutes: [number],
};
