import { Refusal } from '@veltrane/desktop-core';
import type { FeedOperations } from '../../bridge/operations/feeds.ts';
import { frame } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

const NONE = {
  available: false,
  reason: 'the subscriptions table could not be opened',
  running: false,
  feeds: 0,
  list: [],
};

/** The one service without which the program still starts. */
function subscriptions(): NonNullable<typeof frame.subscriptions> {
  if (frame.subscriptions) return frame.subscriptions;
  throw new Refusal('ERROR', 'Calendar subscriptions are not available in this build.');
}

export const feedHandlers: HandlersOf<FeedOperations> = {
  feeds: () => frame.subscriptions?.status() ?? NONE,
  subscribe: (feed) => subscriptions().subscribe(feed),
  unsubscribe: (id) => subscriptions().remove(id),
  renameFeed: (id, name) => subscriptions().rename(id, name),
  feedRefreshEvery: (id, milliseconds) => subscriptions().setRefresh(id, milliseconds),
  refreshFeed: (id) => subscriptions().refresh(id),
};
