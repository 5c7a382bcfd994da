import type { Ms } from '@veltrane/desktop-core';
import type { FeedRecord } from '../../bridge/operations/feeds.ts';

const MINUTE_MS = 60_000;
export const DEFAULT_REFRESH_MS = 60 * MINUTE_MS;
const MIN_REFRESH_MS = 15 * MINUTE_MS;
const MAX_REFRESH_MS = 24 * 60 * MINUTE_MS;
const MAX_BACKOFF_STEPS = 4;

/** Neither a person nor a publisher makes this program ask all the time, or never. */
export function clampRefresh(asked: Ms): Ms {
  if (!Number.isFinite(asked) || asked <= 0) return DEFAULT_REFRESH_MS;
  return Math.min(Math.max(Math.round(asked), MIN_REFRESH_MS), MAX_REFRESH_MS);
}

type Health = Pick<FeedRecord, 'refreshMs' | 'hintedMs' | 'lastTryAt' | 'lastOkAt' | 'failures'>;

/** When a feed may next be fetched; 0: now. The pace that its publisher asks for goes before the person's. */
export function dueAt({ refreshMs, hintedMs, lastTryAt, lastOkAt, failures }: Health): Ms {
  if (lastTryAt === null) return 0;
  const pace = clampRefresh(hintedMs ?? refreshMs);
  if (failures === 0) return (lastOkAt ?? lastTryAt) + pace;
  return lastTryAt + Math.min(pace * 2 ** Math.min(failures, MAX_BACKOFF_STEPS), MAX_REFRESH_MS);
}
