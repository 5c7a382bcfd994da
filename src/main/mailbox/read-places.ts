import type { Ms } from '@veltrane/desktop-core';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import type { Mailbox } from './index.ts';

/** What a message on a page is known by, once it lies somewhere else. */
interface Known {
  threadId: string;
  messageId: string;
  date: Ms | null;
}

/** Opened messages that are remembered: more than any page shows. */
const MOST_KNOWN = 1000;

/**
 * A page names a message by the place where it was opened. While it is read there, another program may move it: this finds
 * it again, and nothing has to be drawn anew.
 */
export class ReadPlaces {
  readonly #known = new Map<string, Known>();
  readonly #mailbox: Mailbox;

  constructor(mailbox: Mailbox) {
    this.#mailbox = mailbox;
  }

  note(accountId: number, place: MessageRef, known: Known): void {
    const key = keyOf(accountId, place);
    this.#known.delete(key);
    this.#known.set(key, known);
    const [oldest] = this.#known.keys();
    if (this.#known.size > MOST_KNOWN && oldest !== undefined) this.#known.delete(oldest);
  }

  /** The same place when it lies there still, or nowhere that is known. */
  now(accountId: number, { folder, uidvalidity, uid }: MessageRef): MessageRef {
    const place = { folder, uidvalidity, uid };
    const known = this.#known.get(keyOf(accountId, place));
    const { store } = this.#mailbox;
    if (!known || store.getMessage({ ...place, accountId })) return place;
    const named = store
      .threadMessages({ accountId, threadId: known.threadId })
      .filter(({ message_id }) => message_id === known.messageId);
    // Some programs give several messages the same name.
    return (named.length > 1 ? named.find(({ date_utc }) => date_utc === known.date) : named[0]) ?? place;
  }
}

const keyOf = (accountId: number, { folder, uidvalidity, uid }: MessageRef): string =>
  [accountId, uidvalidity, uid, folder].join('/');
