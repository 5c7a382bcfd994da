import { type FeedStored, type Ms, messageOf, migrateSchema, Refusal, type Store, tidy } from '@veltrane/desktop-core';
import type { FeedAdded, FeedRecord, FeedRefreshResult, FeedsStatus, NewFeed } from '../../bridge/operations/feeds.ts';
import type { Pushes } from '../../bridge/operations/pushes.ts';
import { COLOURS, SUBSCRIBED } from '../calendar/index.ts';
import { FeedFetchError, type FetchedText, type FetchOptions, fetchIcs, normaliseFeedUrl } from './fetch.ts';
import { clampRefresh, DEFAULT_REFRESH_MS } from './schedule.ts';
import { FEED_MIGRATIONS, feeds } from './table.ts';

const START_DELAY_MS = 15_000;
const TICK_MS = 5 * 60_000;
const LONGEST_ERROR = 500;

export interface SubscriptionsOptions extends FetchOptions {
  store: Store;
  log?: (line: string) => void;
  /** Something that a person can see is another than before. Called when all is written. */
  onChanged?: (change: Pushes['vtr:calendar-changed']) => void;
  now?: () => Ms;
}

/**
 * Calendars that somebody else publishes. The published file is the truth, and what is stored a copy of how it read when
 * it last came whole: a good refresh makes the copy say the same, and a failed one changes no event at all.
 */
export class Subscriptions {
  readonly #store: Store;
  readonly #fetching: FetchOptions;
  readonly #log: (line: string) => void;
  readonly #onChanged: NonNullable<SubscriptionsOptions['onChanged']>;
  readonly #now: () => Ms;
  /** Whoever asks for one that is being fetched gets that answer: an older file must not be written over a newer one. */
  readonly #underWay = new Map<number, Promise<FeedRefreshResult>>();
  #firstSweep: NodeJS.Timeout | undefined;
  #sweeps: NodeJS.Timeout | null = null;
  #isSweeping = false;

  constructor({ store, log, onChanged, now, ...fetching }: SubscriptionsOptions) {
    migrateSchema(store.db, 'calfeed', FEED_MIGRATIONS);
    this.#store = store;
    this.#fetching = fetching;
    this.#log = log ?? (() => {});
    this.#onChanged = onChanged ?? (() => {});
    this.#now = now ?? Date.now;
  }

  status(): FeedsStatus {
    const list = this.list();
    return { available: true, reason: null, running: this.#sweeps !== null, feeds: list.length, list };
  }

  list(): FeedRecord[] {
    return feeds(this.#store);
  }

  get(id: number): FeedRecord | null {
    return this.list().find((feed) => feed.id === id) ?? null;
  }

  /** Fetches nothing yet. */
  add({ url: pasted, name = '', colour, refreshMs }: NewFeed): Omit<FeedAdded, 'refresh'> {
    const { url, rewritten } = normaliseFeedUrl(pasted);
    const same = this.list().find((feed) => feed.url === url);
    if (same) {
      throw new FeedFetchError('DUPLICATE', `You are already subscribed to that calendar, as "${same.name}".`);
    }
    const given = tidy(name);
    const id = this.#store.transaction(() => {
      const calendarId = this.#store.addCalendar({
        name: given || nameFromUrl(url),
        colour: colour || COLOURS[1],
        kind: SUBSCRIBED,
        url,
        readOnly: true,
      });
      this.#store
        .sql('INSERT INTO calendar_feeds (calendar_id, refresh_ms, adopt_name, created_at) VALUES (?, ?, ?, ?)')
        .run(calendarId, clampRefresh(refreshMs ?? DEFAULT_REFRESH_MS), given ? 0 : 1, this.#now());
      return calendarId;
    });
    this.#log(`subscribed to ${hostOf(url)}${rewritten ? ' (webcal rewritten to https)' : ''}`);
    return { id, url, rewritten };
  }

  /** The subscription stays when its first fetch fails. */
  async subscribe(feed: NewFeed): Promise<FeedAdded> {
    const added = this.add(feed);
    return { ...added, refresh: await this.refresh(added.id) };
  }

  remove(id: number): { removed: number } {
    if (!this.get(id)) return { removed: 0 };
    return this.#store.transaction(() => {
      this.#store.sql('DELETE FROM calendar_feeds WHERE calendar_id = ?').run(id);
      return { removed: this.#store.removeCalendar(id) };
    });
  }

  /** From now on it no longer takes the name that the feed gives itself. */
  rename(id: number, name: string): { changed: 1 } {
    const given = tidy(name);
    if (given === '') throw new Refusal('NO_NAME', 'Give the calendar a name.');
    this.#store.transaction(() => {
      this.#store.updateCalendar(id, { name: given });
      this.#store.sql('UPDATE calendar_feeds SET adopt_name = 0 WHERE calendar_id = ?').run(id);
    });
    return { changed: 1 };
  }

  setRefresh(id: number, asked: Ms): { refreshMs: Ms } {
    const refreshMs = clampRefresh(asked);
    this.#store.sql('UPDATE calendar_feeds SET refresh_ms = ? WHERE calendar_id = ?').run(refreshMs, id);
    return { refreshMs };
  }

  /** A feed that cannot be fetched or read is an ordinary answer. */
  refresh(id: number): Promise<FeedRefreshResult> {
    const underWay = this.#underWay.get(id);
    if (underWay) return underWay;
    const refreshed = this.#refresh(id).finally(() => this.#underWay.delete(id));
    this.#underWay.set(id, refreshed);
    return refreshed;
  }

  async #refresh(id: number): Promise<FeedRefreshResult> {
    const feed = this.get(id);
    if (!feed) return GONE;
    const at = this.#now();
    this.#store.sql('UPDATE calendar_feeds SET last_try_at = ? WHERE calendar_id = ?').run(at, id);
    try {
      const fetched = await fetchIcs(feed.url, this.#fetching);
      const stored = await this.#store.storeFeed({ calendarId: id, text: fetched.text }).catch((failure) => {
        throw new FeedFetchError('STORE_FAILED', `that calendar could not be stored: ${messageOf(failure)}`);
      });
      if (stored.kind === 'gone') return GONE;
      if (stored.kind === 'unfit') throw new FeedFetchError(stored.code, stored.why);
      return this.#succeeded(feed, stored, fetched, at);
    } catch (failure) {
      if (failure instanceof FeedFetchError) return this.#failed(id, failure, at);
      throw failure;
    }
  }

  #succeeded(
    { id, url }: FeedRecord,
    { kind: _, name, hintMs, ...counts }: Extract<FeedStored, { kind: 'stored' }>,
    { redirects, bytes }: FetchedText,
    at: Ms,
  ): FeedRefreshResult {
    const { kept, removed, dropped, flattened, changed } = counts;
    this.#store.transaction(() => {
      this.#store
        .sql(`
          UPDATE calendar_feeds SET last_ok_at = @at, last_error = NULL, last_error_at = NULL, failures = 0,
            events = @kept, dropped = @dropped, flattened = @flattened, hinted_ms = @hint
          WHERE calendar_id = @id`)
        .run({ id, at, kept, dropped, flattened, hint: hintMs && clampRefresh(hintMs) });
      // The person may have named it while it was being fetched.
      const adopted = name !== '' && this.get(id)?.adoptName;
      this.#store.updateCalendar(id, { last_sync_at: at, ...(adopted && { name }) });
    });
    this.#log(`refreshed ${hostOf(url)}: ${kept} events, ${removed} gone`);
    if (changed) this.#tell({ calendarId: id, kept, removed, flattened });
    return { ok: true, code: 'OK', ...counts, redirects, bytes };
  }

  #tell(change: Pushes['vtr:calendar-changed']): void {
    try {
      this.#onChanged(change);
    } catch (failure) {
      this.#log(`a calendar-changed listener failed: ${messageOf(failure)}`);
    }
  }

  #failed(id: number, { code, message }: FeedFetchError, at: Ms): FeedRefreshResult {
    const { changes } = this.#store
      .sql('UPDATE calendar_feeds SET last_error = ?, last_error_at = ?, failures = failures + 1 WHERE calendar_id = ?')
      .run(`${code}: ${message}`.slice(0, LONGEST_ERROR), at, id);
    if (changes === 0) return GONE;
    this.#log(`refresh failed for calendar ${id}: ${code}`);
    return { ok: false, code, detail: message };
  }

  /** One after the other: one connection, and one file in memory. */
  async refreshDue(): Promise<void> {
    const now = this.#now();
    // Tried last in what is the future now: the clock was ahead.
    const due = this.list().filter(({ dueAt, lastTryAt }) => dueAt <= now || (lastTryAt ?? 0) > now);
    for (const { id } of due) await this.refresh(id);
  }

  start(): void {
    if (this.#sweeps) return;
    // The window comes first.
    this.#firstSweep = setTimeout(() => this.#sweep(), START_DELAY_MS).unref();
    this.#sweeps = setInterval(() => this.#sweep(), TICK_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#firstSweep);
    if (this.#sweeps) clearInterval(this.#sweeps);
    this.#sweeps = null;
  }

  async #sweep(): Promise<void> {
    if (this.#isSweeping) return;
    this.#isSweeping = true;
    try {
      await this.refreshDue();
    } catch (failure) {
      this.#log(`sweep failed: ${messageOf(failure)}`);
    } finally {
      this.#isSweeping = false;
    }
  }
}

const GONE: FeedRefreshResult = { ok: false, code: 'GONE', detail: 'that subscription is not here any more' };

/** All that is told of an address: the path of a private calendar is its key. */
const hostOf = (url: string): string => new URL(url).hostname;

function nameFromUrl(url: string): string {
  const file = new URL(url).pathname
    .split('/')
    .findLast((part) => part !== '')
    ?.replace(/\.ics$/i, '');
  return tidy(file ? `${hostOf(url)} — ${file}` : hostOf(url));
}
