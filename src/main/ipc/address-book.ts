import type { AddressBookOperations } from '../../bridge/operations/address-book.ts';
import type { WebContents } from '../../shell/index.ts';
import { readPicked } from '../files/read-picked.ts';
import { writeWhole } from '../files/write-whole.ts';
import { built } from '../frame.ts';
import { isSetAside } from '../mailbox/folder-use.ts';
import { askForFiles, askWhereToSave } from '../windows/file-dialogs.ts';
import { answerTo } from '../windows/push.ts';
import type { HandlersOf } from './handlers.ts';

const progressTo = (asker: WebContents) => (share: number) => answerTo(asker, 'vtr:book-progress', share);

export const addressBookHandlers: HandlersOf<AddressBookOperations> = {
  contactBooks: () => built('contacts').books(),
  findContacts: (words, bookId, order) => built('contacts').find(words, bookId, order),
  contact: (id) => built('contacts').get(id),
  saveContact: (contact) => built('contacts').save(contact),
  removeContact: (id) => built('contacts').remove(id),
  contactGroups: (bookId) => built('contacts').groups(bookId),
  groupMembers: (groupId) => built('contacts').groupMembers(groupId),
  saveGroup: (group) => built('contacts').saveGroup(group),
  removeGroup: (groupId) => built('contacts').removeGroup(groupId),
  addToGroup: (groupId, contactId) => built('contacts').addToGroup(groupId, contactId),
  removeFromGroup: (groupId, contactId) => built('contacts').removeFromGroup(groupId, contactId),
  duplicateContacts: (bookId) => built('contacts').duplicates(bookId),
  mergeContacts: (keepId, otherIds) => built('contacts').mergePeople(keepId, otherIds),
  seedContacts: (accountId, bookId, asker) =>
    built('contacts').seedFromMail(accountId, bookId, {
      isSetAside: isSetAside(built('mailbox'), accountId),
      onProgress: progressTo(asker),
    }),

  async importContacts(bookId, asker) {
    const [file] = await askForFiles({
      title: 'Import contacts',
      filters: [{ name: 'Contacts', extensions: ['vcf', 'vcard'] }],
      properties: ['openFile', 'dontAddToRecent'],
    });
    if (!file) return { cancelled: true };
    return built('contacts').importText(bookId, await readPicked(file), progressTo(asker));
  },
  async exportContacts(bookId, asker) {
    // The list was drawn before, so it is known by now. Only its name can say it: such a file has room for people alone.
    const whole = built('contacts').unreadable() === 0;
    const path = await askWhereToSave({
      title: 'Export contacts',
      defaultPath: whole ? 'contacts.vcf' : 'contacts (not all).vcf',
    });
    if (!path) return { cancelled: true };
    const text = await built('contacts').exportText(bookId, progressTo(asker));
    await writeWhole(path, text);
    const unreadable = built('contacts').unreadable();
    const cards = text.match(/^BEGIN:VCARD/gm)?.length ?? 0;
    return { saved: true, path, cards, ...(unreadable > 0 && { unreadable }) };
  },
};
