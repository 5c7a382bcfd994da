import type { ActionOperations } from '../../bridge/operations/actions.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const actionHandlers: HandlersOf<ActionOperations> = {
  setDone: (accountId, threadId, done) => built('mailbox').setDone(accountId, threadId, done),
  snooze(accountId, threadId, until) {
    if (until !== null && !(Number.isFinite(until) && until > 0)) {
      throw new Error('That is not a time we can snooze until.');
    }
    return built('mailbox').snooze(accountId, threadId, until);
  },
  setStarred: (accountId, threadId, on, pressedAt) => built('mailbox').setStarred(accountId, threadId, on, pressedAt),
  markUnread: (accountId, threadId, pressedAt) => built('mailbox').markUnread(accountId, threadId, pressedAt),
  markThreadRead: (accountId, threadId, pressedAt) => built('mailbox').markThreadRead(accountId, threadId, pressedAt),
  deleteThread: (accountId, threadId, pressedAt) => built('mailbox').deleteThread(accountId, threadId, pressedAt),
  moveThread: (accountId, threadId, target, pressedAt) =>
    built('mailbox').moveThread(accountId, threadId, target, { pressedAt }),
  deleteForever: (accountId, threadId, pressedAt) => built('mailbox').deleteForever(accountId, threadId, pressedAt),
  junk: (accountId, threadId) => built('mailbox').junkThread(accountId, threadId),
  notJunk: (accountId, threadId) => built('mailbox').notJunkThread(accountId, threadId),
  leaveList: (accountId, message) => built('mailbox').leaveList(accountId, message),
  doneFromSender: (accountId, address) => built('mailbox').doneFromSender(accountId, address),

  emptyFolder: (accountId, folder) => built('mailbox').emptyFolder(accountId, folder),
  markFolderRead: (accountId, folder) => built('mailbox').markFolderRead(accountId, folder),
  serverFolders: (accountId) => built('mailbox').serverFolders(accountId),
  createFolder: (accountId, name) => built('mailbox').createFolder(accountId, name),
  renameFolder: (accountId, from, to) => built('mailbox').renameFolder(accountId, from, to),
  deleteFolder: (accountId, name) => built('mailbox').deleteFolder(accountId, name),
  syncedFolders: (accountId) => ({ folders: built('mailbox').syncedFolders(accountId) }),
  setSyncedFolders: (accountId, names) => built('mailbox').setSyncedFolders(accountId, names),
};
