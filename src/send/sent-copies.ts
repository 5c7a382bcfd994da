import { type Ms, messageOf, type SentCopy, type Store } from '@veltrane/desktop-core';
import { ImapError, isGoogle, isMicrosoft } from '../sync/refusals.ts';

/** What sending needs of an IMAP connection. */
export interface SentFolder {
  readonly host: string;
  findSent(): Promise<string | null>;
  findOrCreateSent(): Promise<{ folder: string; created: boolean }>;
  /** Fails when the server would not search: an empty answer means that the message is not there. */
  searchByMessageId(folder: string, messageId: string): Promise<number[]>;
  appendMessage(folder: string, raw: Uint8Array): Promise<true>;
  close(): Promise<void>;
}

export type OpenImap = (accountId: number) => Promise<SentFolder>;

export interface Looking {
  store: Store;
  /** Null: there is no server to ask. */
  openImap: (() => Promise<SentFolder>) | null;
  log: (line: string) => void;
  /** Told when the mailbox had no Sent folder before. */
  onSentCreated: ((folder: string) => void) | null;
  now: Ms;
}

/** Messages whose copy is in Sent now. */
export interface Filed {
  folder: string;
  messageIds: string[];
}

export interface Settled {
  confirmed: number;
  unknown: number;
}

/** Google and Microsoft file what they send by themselves, but not at once. */
const COPY_MAY_TAKE_MS = 60_000;
/** Each wait is twice as long as the one before: this many are an hour. */
const TRIES_IN_AN_HOUR = 6;

/**
 * Looks for messages that were handed over without an answer. One that is in Sent went. Absence proves nothing, for not
 * every server files a copy by itself: then the person has to say.
 */
export async function settleDoubts(looking: Looking, inDoubt: SentCopy[]): Promise<Settled> {
  const { store, log, now } = looking;
  const settled: Settled = { confirmed: 0, unknown: 0 };
  const giveUp = (copy: SentCopy) => {
    store.markSendUnknown(copy);
    settled.unknown += 1;
  };
  await eachOverOneConnection(looking, inDoubt, {
    async work(imap, copy) {
      const folder = await imap.findSent();
      if (folder !== null && (await isIn(imap, folder, copy))) {
        store.markSent(copy);
        store.noteFiled({ id: copy.id, folder });
        settled.confirmed += 1;
      } else if (!mayStillCome(imap, copy, now)) giveUp(copy);
    },
    failed(copy, failure) {
      log(`could not look for message ${copy.id} in Sent: ${messageOf(failure)}`);
      const wouldNotSearch = failure instanceof ImapError && failure.code === 'SEARCH_REFUSED';
      if (wouldNotSearch || copy.tries >= TRIES_IN_AN_HOUR) giveUp(copy);
      else store.postponeSentCopy({ id: copy.id, now });
    },
  });
  return settled;
}

/** Every message that went leaves one copy in Sent: the one its server filed, else one that is filed here. */
export async function fileCopies(looking: Looking, copies: SentCopy[]): Promise<Filed | null> {
  const { store, log, onSentCreated, now } = looking;
  let filed: Filed | null = null;
  await eachOverOneConnection(looking, copies, {
    async work(imap, copy) {
      const { folder, created } = await imap.findOrCreateSent();
      if (created) onSentCreated?.(folder);
      if (!(await isIn(imap, folder, copy))) {
        if (mayStillCome(imap, copy, now)) return;
        const raw = store.rawOf(copy.id);
        if (raw) await imap.appendMessage(folder, raw);
      }
      store.noteFiled({ id: copy.id, folder });
      filed ??= { folder, messageIds: [] };
      filed.messageIds.push(copy.message_id);
    },
    failed(copy, failure) {
      log(`could not file in Sent: ${messageOf(failure)}`);
      store.postponeSentCopy({ id: copy.id, now });
    },
  });
  return filed;
}

const isIn = async (imap: SentFolder, folder: string, { message_id }: SentCopy): Promise<boolean> =>
  (await imap.searchByMessageId(folder, message_id)).length > 0;

/** It is then looked for again by the next flush. */
const mayStillCome = (imap: SentFolder, { handed_at }: SentCopy, now: Ms): boolean =>
  (isGoogle(imap.host) || isMicrosoft(imap.host)) && now - (handed_at ?? 0) < COPY_MAY_TAKE_MS;

interface Deed {
  work: (imap: SentFolder, copy: SentCopy) => Promise<void>;
  failed: (copy: SentCopy, failure: unknown) => void;
}

async function eachOverOneConnection({ openImap }: Looking, copies: SentCopy[], { work, failed }: Deed): Promise<void> {
  if (copies.length === 0 || !openImap) return;
  let imap: SentFolder;
  try {
    imap = await openImap();
  } catch (failure) {
    for (const copy of copies) failed(copy, failure);
    return;
  }
  for (const copy of copies) await work(imap, copy).catch((failure) => failed(copy, failure));
  // What was asked is settled by now, and a failed goodbye changes none of it.
  await imap.close().catch(() => {});
}
