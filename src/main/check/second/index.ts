import type { Group } from '../tools.ts';
import { addressBook } from './address-book.ts';
import { subscriptions } from './subscriptions.ts';

/** The calendar and what else is not mail. In this order, and after the first pass. */
export const secondPass: readonly Group[] = [
  // The calendar's views, events, reminders, guests and search.
  subscriptions,
  // The list of all requests in Settings.
  addressBook,
];
