import { once } from 'node:events';
import { parentPort, Worker } from 'node:worker_threads';

/** A message that takes longer is kept unread. */
const PATIENCE_MS = 30_000;
/** A thread that has had nothing to do for so long gives its memory back. */
const IDLE_MS = 10_000;
const MOST_MEMORY_MB = 256;

interface ThreadOptions {
  count: number;
  /** For young objects. More reads large HTML faster; little suits mail by the thousand, which leaves much behind. */
  youngMb: number;
}

/** A thread that answers one question after the other. */
class ReadingThread<Question, Answer> {
  /** Questions it has been given and not yet answered. */
  load = 0;
  readonly #script: URL;
  readonly #youngMb: number;
  #thread: Worker | null = null;
  #last: Promise<unknown> = Promise.resolve();
  #idle: NodeJS.Timeout | undefined;

  constructor(script: URL, youngMb: number) {
    this.#script = script;
    this.#youngMb = youngMb;
  }

  ask(question: Question): Promise<Answer | null> {
    this.load += 1;
    const answer = this.#last.then(() => this.#askNow(question));
    this.#last = answer;
    return answer;
  }

  async #askNow(question: Question): Promise<Answer | null> {
    clearTimeout(this.#idle);
    try {
      const thread = this.#running();
      thread.ref();
      thread.postMessage(question);
      const [answer] = await once(thread, 'message', { signal: AbortSignal.timeout(PATIENCE_MS) });
      return answer;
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
    const thread = new Worker(this.#script, {
      resourceLimits: { maxOldGenerationSizeMb: MOST_MEMORY_MB, maxYoungGenerationSizeMb: this.#youngMb },
    });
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

/**
 * Threads that read what strangers wrote, which can take longer than the program's windows can wait. `script` calls
 * `answerEach`. A question that cannot be answered gets null; none rejects.
 */
export class ReadingThreads<Question, Answer> {
  readonly #threads: ReadingThread<Question, Answer>[];

  constructor(script: URL, { count, youngMb }: ThreadOptions) {
    this.#threads = Array.from({ length: count }, () => new ReadingThread(script, youngMb));
  }

  ask(question: Question): Promise<Answer | null> {
    return this.#threads.reduce((best, thread) => (thread.load < best.load ? thread : best)).ask(question);
  }
}

/** The other end: what such a thread does with each question. */
export function answerEach<Question, Answer>(answer: (question: Question) => Promise<Answer>): void {
  parentPort?.on('message', async (question: Question) => {
    parentPort?.postMessage(await answer(question).catch(() => null));
  });
}

/** Bytes arrive from another thread without the methods of a Buffer. */
export const asBuffer = (bytes: Uint8Array): Buffer => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
