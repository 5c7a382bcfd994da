import type { DraftOperations } from '../../bridge/operations/drafts.ts';
import * as attach from '../files/attach.ts';
import { built } from '../frame.ts';
import { askForFiles } from '../windows/file-dialogs.ts';
import type { HandlersOf } from './handlers.ts';

export const draftHandlers: HandlersOf<DraftOperations> = {
  beginDraft: (accountId, opened, page) => built('drafts').begin({ accountId, page: page.id, ...opened }),
  saveDraft: (accountId, snapshot, token) => built('drafts').save({ accountId, token, snapshot }),
  // A page without a token may close its own composer, never one in another window.
  closeDraft: (token, isThrownAway, page) =>
    built('drafts').close(token === null ? { page: page.id } : { token }, isThrownAway),
  drafts: (accountId) => built('drafts').list({ accountId }),
  draftCounts: (accountId) => built('drafts').counts({ accountId }),
  recoveredDrafts: (accountId) => built('drafts').recovered({ accountId }),
  keepDrafts: (accountId, ids) => built('drafts').keep({ accountId, ids }),
  discardDraft: (accountId, id, isMoved, page) => built('drafts').discard({ accountId, id, isMoved, page: page.id }),
  restoreDraft: (accountId, page) => built('drafts').restore({ accountId, page: page.id }),

  async pickAttachments() {
    const picked = await askForFiles({
      title: 'Attach files',
      buttonLabel: 'Attach',
      properties: ['openFile', 'multiSelections', 'dontAddToRecent'],
    });
    return { files: attach.adopt(picked), picked: picked.length, room: attach.room() };
  },
  attachDropped: (paths) => ({ files: attach.adopt(paths) }),
  attachPasted: (items) => ({ files: items.map(attach.adoptBytes) }),
  dropAttachment: (id) => ({ dropped: attach.drop(id), room: attach.room() }),
  attachmentRoom: (ids) => attach.room(ids),
};
