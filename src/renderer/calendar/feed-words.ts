import type { FeedRecord } from '../../bridge/operations/feeds.ts';
import { counted } from '../kit/words.ts';

// How a subscription is doing, in words. The line says first how old the copy on screen is, and then how the last try
// went: a feed that fails still shows what it had.

const WHY_FAILED: Record<string, string> = {
  NETWORK: 'we could not reach it',
  BAD_STATUS: 'its server turned us away',
  BAD_REDIRECT: 'its server sent us somewhere that is not an address',
  CROSS_ORIGIN_REDIRECT: 'it now points at a different site, which we won’t follow',
  TOO_MANY_REDIRECTS: 'the address keeps sending us somewhere else',
  TOO_LARGE: 'it is far too big to be a calendar',
  TRUNCATED: 'it arrived half-written',
  NOT_A_CALENDAR: 'what came back was not a calendar',
  UNREADABLE: 'we could not read it',
  UNUSABLE: 'none of the events in it could be read',
  STORE_FAILED: 'it could not be saved on this computer',
  GONE: 'it is not here any more',
};

/** Takes a code, or what is stored of a failure, of which only the code is ever shown. */
export const whyFailed = (stored: string): string =>
  WHY_FAILED[stored.split(':')[0]?.trim() ?? ''] ?? 'it did not work';

/** Each step rounds what the one before it has rounded. */
function agoText(at: number | null): string {
  if (at === null) return '';
  const seconds = Math.max(0, Math.round((Date.now() - at) / 1000));
  if (seconds < 90) return 'just now';
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes} minutes ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return hours === 1 ? 'an hour ago' : `${hours} hours ago`;
  const days = Math.round(hours / 24);
  return days === 1 ? 'yesterday' : `${days} days ago`;
}

export function everyText(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 60) return `every ${minutes} minutes`;
  const hours = Math.round(minutes / 60);
  if (hours >= 24) return 'once a day';
  return hours === 1 ? 'every hour' : `every ${hours} hours`;
}

export function feedStatus({ failures, lastError, lastErrorAt, lastOkAt }: FeedRecord, available: boolean): string {
  if (!available) return 'Not being fetched — subscriptions are off in this build.';
  const failed = failures > 0 && lastError ? whyFailed(lastError) : null;
  if (lastOkAt === null) return failed ? `Nothing has arrived yet — ${failed}.` : 'Not fetched yet.';
  if (!failed) return `Updated ${agoText(lastOkAt)}.`;
  return `Showing the copy from ${agoText(lastOkAt)}. The last try, ${agoText(lastErrorAt)}, did not work — ${failed}.`;
}

/** What is missing from the copy; empty when nothing is. */
export function feedCaveat({ dropped, flattened }: FeedRecord): string {
  const parts = [
    dropped > 0 && `${counted(dropped, 'event')} in it could not be read`,
    flattened > 0 && `${counted(flattened, 'repeating event')} ${flattened === 1 ? 'is' : 'are'} shown once only`,
  ].filter((part) => part !== false);
  return parts.length > 0 ? `${parts.join('; ')}.` : '';
}

/** All of an address that is shown: the path of a private calendar is its key. */
export const hostOf = (url: string): string => URL.parse(url)?.hostname ?? '';
