import type { Group } from '../tools.ts';
import { addressBook } from './address-book.ts';
import { crowded } from './crowded.ts';
import { native } from './native.ts';
import { newMailRules } from './new-mail-rules.ts';
import { notFetching } from './not-fetching.ts';
import { ownReply } from './own-reply.ts';
import { readerOff } from './reader-off.ts';
import { requests } from './requests.ts';
import { sizes } from './sizes.ts';
import { subscriptions } from './subscriptions.ts';
import { views } from './views.ts';
import { windows } from './windows.ts';

/** The calendar and what else is not mail. In this order, and after the first pass. */
export const secondPass: readonly Group[] = [
  native,
  views,
  // The calendar's views, events, reminders, guests and search.
  subscriptions,
  requests,
  addressBook,
  sizes,
  windows,
  crowded,
  ownReply,
  readerOff,
  notFetching,
  newMailRules,
];
