import { once } from 'node:events';
import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { type MessageBody, readBody } from './body.ts';

/** Up to this size a message is read within a few milliseconds, sooner than another thread would answer. */
const SHORT_BYTES = 32 * 1024;
const THREADS = 2;
/** A message that takes longer is kept unread. */
const PATIENCE_MS = 30_000;
/** A thread that has had nothing to do for so long gives its memory back. */
const IDLE_MS = 10_000;
/** Young memory is kept small: what a message leaves behind is large and soon of no use. */
const LIMITS = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 8 };

/** The built program holds this file's thread beside itself, as JavaScript. */
const THREAD = new URL(`./body-thread${extname(import.meta.url)}`, import.meta.url);

/** A thread that reads one message after the other. */
class Reader {
  /** Messages it has been given and not yet answered. */
  load = 0;
  #thread: Worker | null = null;
  #last: Promise<unknown> = Promise.resolve();
  #idle: NodeJS.Timeout | undefined;

  read(source: Buffer): Promise<MessageBody | null> {
    this.load += 1;
    const body = this.#last.then(() => this.#readNow(source));
    this.#last = body;
    return body;
  }

  async #readNow(source: Buffer): Promise<MessageBody | null> {
    clearTimeout(this.#idle);
    try {
      const thread = this.#running();
      thread.ref();
      thread.postMessage(source);
      const [body] = await once(thread, 'message', { signal: AbortSignal.timeout(PATIENCE_MS) });
      return body;
    } catch {
      // The message was too much for it.
      this.#end();
      return null;
    } finally {
      this.load -= 1;
      this.#thread?.unref();
      this.#idle = setTimeout(() => this.#end(), IDLE_MS).unref();
    }
  }

  #running(): Worker {
    if (this.#thread) return this.#thread;
    const thread = new Worker(THREAD, { resourceLimits: LIMITS });
    // A thread can also break down between two messages. Unheard, that would end the program.
    thread.on('error', () => {});
    thread.once('exit', () => {
      if (this.#thread === thread) this.#thread = null;
    });
    this.#thread = thread;
    return thread;
  }

  #end(): void {
    this.#thread?.terminate();
    this.#thread = null;
  }
}

const readers = Array.from({ length: THREADS }, () => new Reader());

/**
 * What a message's own bytes tell; null when they cannot be read. Never rejects. Long ones are read in threads of their
 * own: a newsletter or a film takes longer than the program's windows can wait.
 */
export function readAside(source: Buffer): Promise<MessageBody | null> {
  if (source.length <= SHORT_BYTES) return readBody(source).catch(() => null);
  const free = readers.reduce((best, reader) => (reader.load < best.load ? reader : best));
  return free.read(source);
}
