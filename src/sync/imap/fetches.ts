import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow';
import { type Fetched, type FetchedMessage, normalise } from '../normalise.ts';
import { refused, textOf } from '../refusals.ts';
import { distinctUids, MOST_UIDS_AT_ONCE } from '../uids.ts';
import type { Connection, Wording } from './connection.ts';

export interface FetchOptions {
  /** The numbering the UIDs belong to. */
  uidvalidity?: number;
  /**
   * Takes what has come so far whenever it weighs much, so that large messages never pile up in memory. The answer then
   * holds the rest. What was taken is whole, even when the request fails later. The server waits meanwhile.
   */
  takeEarly?: (messages: FetchedMessage[]) => Promise<void>;
}

/** Raw bytes that may wait for the rest of an answer. */
const HEAVY_BYTES = 4 * 1024 * 1024;

/** Enough to keep every reader busy. */
const MOST_BEING_READ = 8;

const WHOLE_MESSAGE = { uid: true, envelope: true, flags: true, internalDate: true, source: true };
const WITHOUT_ENVELOPE = { ...WHOLE_MESSAGE, envelope: false };
const WITHOUT_SOURCE = { ...WHOLE_MESSAGE, source: false };

/** Stands in for a message that Courier cannot find while another connection marks it. */
const STAND_IN = Buffer.from('From: System Administrator <root@localhost>\r\nSubject: message unavailable\r\n\r\n');

const LATER = 'Nothing was lost — the app will pick up where it left off.';

export async function fetchRange(
  connection: Connection,
  folder: string,
  lo: number,
  hi: number,
  options: FetchOptions,
): Promise<FetchedMessage[]> {
  await connection.openToRead(folder, options.uidvalidity);
  const message = `The server stopped part-way through sending messages ${lo}-${hi}. ${LATER}`;
  return fetchWhole(connection, `${lo}:${hi}`, ['FETCH_FAILED', message], options);
}

export async function fetchUids(
  connection: Connection,
  folder: string,
  uids: Iterable<unknown>,
  options: FetchOptions,
): Promise<FetchedMessage[]> {
  await connection.openToRead(folder, options.uidvalidity);
  const wanted = distinctUids(uids).sort((a, b) => a - b);
  if (wanted.length === 0) return [];
  if (wanted.length > MOST_UIDS_AT_ONCE) {
    throw refused(
      'TOO_MANY_UIDS',
      `Asked for ${wanted.length} messages at once, which is more than one request should carry. This is a bug in the caller rather than anything wrong with the mailbox.`,
    );
  }
  const message = `The server stopped part-way through sending some messages. ${LATER}`;
  return fetchWhole(connection, wanted.join(','), ['FETCH_FAILED', message], options);
}

async function fetchWhole(
  connection: Connection,
  set: string,
  failed: Wording,
  options: FetchOptions,
): Promise<FetchedMessage[]> {
  const basket = new Basket(options.takeEarly);
  const { complaints } = connection;
  await connection.ask(failed, async (library) => {
    const refusal = await collect(library, set, WHOLE_MESSAGE, basket);
    // With nothing given at all, it is no single message that troubles the server.
    if (refusal !== null && basket.uids.size === 0) throw refusal;
    if (refusal !== null || basket.standIns > 0 || connection.complaints > complaints) {
      await fetchLeftOut(library, set, basket);
    }
  });
  return basket.emptied();
}

/**
 * Reads the answer to its end whatever happens: a loop that is left early, or that asks anything else, never returns.
 * Answers the server's no, or null.
 */
async function collect(
  library: ImapFlow,
  set: string,
  query: FetchQueryObject,
  basket: Basket,
): Promise<unknown | null> {
  try {
    for await (const record of library.fetch(set, query, { uid: true })) {
      if (isStandIn(record)) basket.standIns += 1;
      else if (isAnswer(record)) await basket.add(record);
    }
    return null;
  } catch (failure) {
    if (/^(?:NO|BAD)$/.test(textOf(failure, 'responseStatus'))) return failure;
    throw failure;
  }
}

/** Servers also mention flags that changed elsewhere, in the same form as an answer. */
function isAnswer(record: FetchMessageObject): boolean {
  return record.uid > 0 && ('source' in record || 'envelope' in record || 'internalDate' in record);
}

function isStandIn({ source, envelope }: FetchMessageObject): boolean {
  if (source) return source.subarray(0, STAND_IN.length).equals(STAND_IN);
  return envelope?.subject === 'message unavailable' && envelope.from?.[0]?.address === 'root@localhost';
}

/**
 * The library drops an answer that it cannot read, most often for a malformed envelope, and goes on as if the message
 * did not exist. And some servers say no to a whole request for one message that they cannot read themselves. What is
 * missing is asked for again, alone: without its envelope, which the message itself tells as well, then without the
 * message.
 */
async function fetchLeftOut(library: ImapFlow, set: string, basket: Basket): Promise<void> {
  const present = await library.fetchAll(set, { uid: true }, { uid: true });
  for (const { uid } of present) {
    for (const query of [WITHOUT_ENVELOPE, WITHOUT_SOURCE]) {
      if (uid > 0 && !basket.uids.has(uid)) await collect(library, `${uid}`, query, basket);
    }
    // Kept as a message without a body, to be asked for again on a later run.
    if (uid > 0 && !basket.uids.has(uid)) await basket.add({ uid });
  }
}

/** What has come of an answer, in its order: messages being read, then those waiting to be taken. */
class Basket {
  readonly uids = new Set<number>();
  standIns = 0;
  readonly #takeEarly: FetchOptions['takeEarly'];
  readonly #reading: Promise<FetchedMessage>[] = [];
  #readingBytes = 0;
  #messages: FetchedMessage[] = [];
  #bytes = 0;
  #failure: unknown = null;

  constructor(takeEarly: FetchOptions['takeEarly']) {
    this.#takeEarly = takeEarly;
  }

  /** Waits while much is being read, and with it the server. Never rejects: that would end the loop. */
  async add(record: Fetched): Promise<void> {
    this.uids.add(record.uid);
    this.#reading.push(normalise(record));
    this.#readingBytes += record.source?.length ?? 0;
    while (this.#reading.length > MOST_BEING_READ || this.#readingBytes > HEAVY_BYTES) await this.#keepNext();
  }

  async emptied(): Promise<FetchedMessage[]> {
    while (this.#reading.length > 0) await this.#keepNext();
    if (this.#failure !== null) throw this.#failure;
    return this.#messages;
  }

  async #keepNext(): Promise<void> {
    const message = await this.#reading.shift();
    if (!message) return;
    const size = message.source?.length ?? 0;
    this.#readingBytes -= size;
    this.#messages.push(message);
    this.#bytes += size;
    if (this.#takeEarly && this.#bytes >= HEAVY_BYTES) await this.#handOver(this.#takeEarly);
  }

  async #handOver(take: NonNullable<FetchOptions['takeEarly']>): Promise<void> {
    const messages = this.#messages;
    this.#messages = [];
    this.#bytes = 0;
    try {
      if (this.#failure === null) await take(messages);
    } catch (failure) {
      this.#failure = failure;
    }
  }
}
