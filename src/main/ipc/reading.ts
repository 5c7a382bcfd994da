/*
 * Answers a page's requests to read mail, mostly by handing them to the mailbox service, which is
 * looked up again on each call. The search help and the sanitised HTML are the two answers that do
 * not come from that service.
 */
import { QUERY_HELP, sanitiseHtml } from '@veltrane/desktop-core';
import type { ReadingOperations } from '../../bridge/operations/reading.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const readingHandlers: HandlersOf<ReadingOperations> = {
  // `view` is spread last, so a field it shares with the three above it wins. For 'later', `state`
  // is null and `snoozed` is true.
  inbox: (accountId, list, view) =>
    built('mailbox').inbox(accountId, {
      state: list === 'yours' || list === 'theirs' || list === 'none' ? list : null,
      snoozed: list === 'later',
      starred: list === 'starred',
      ...view,
    }),
  folders: (accountId) => built('mailbox').folders(accountId),
  foldersToFileInto: (accountId) => built('mailbox').foldersToFileInto(accountId),
  conversation: (accountId, threadId) => built('mailbox').conversation(accountId, threadId),
  recentlyDone: (accountId) => built('mailbox').recentlyDone(accountId),
  searchMail: (accountId, query) => built('mailbox').search(accountId, query),
  // A copy, so that nobody who gets the answer can change the shared list.
  searchHelp: () => [...QUERY_HELP],
  openMessage: (accountId, message) => built('mailbox').open(accountId, message),
  markRead: (accountId, message) => built('mailbox').markRead(accountId, message),
  inlineImage: (accountId, threadId, cid) => built('mailbox').inlineImage(accountId, threadId, cid),
  loadImage: (accountId, picture) => built('mailbox').image(accountId, picture),
  sanitiseHtml(html) {
    const { nodes, images, blocked } = sanitiseHtml(html);
    return { nodes, images, blocked };
  },
  space: () => built('mailbox').spaceAside(),
};
