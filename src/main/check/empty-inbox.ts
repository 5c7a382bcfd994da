import { ImapClient } from '../../sync/imap.ts';

/** A connection to a mail server whose one folder is empty. There is no such server, and nothing asks for one. */
export class EmptyInbox extends ImapClient {
  constructor() {
    super({ host: 'imap.invalid', user: '' });
  }
  override async connect() {}
  override async close() {}
  override async openFolder() {
    return { uidvalidity: 1, uidnext: 1, exists: 0, modseq: null };
  }
  override async flagsFrom() {
    return { messages: [], whole: true };
  }
  override async listing() {
    return { folders: [{ name: 'INBOX', specialUse: null, use: null, delimiter: '/' }], whole: true };
  }
}
