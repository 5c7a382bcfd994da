import type { Readable, Writable } from 'node:stream';
import type { Answer, Report } from './devtools.ts';

/** One conversation with the engine: with the browser itself or with one page. */
export interface Session {
  /** Rejects when the engine refuses, and when the page or the engine is gone. */
  send<Method extends string>(method: Method, params?: object): Promise<Answer<Method>>;
  /** The same for what nobody waits for: a page that is gone is no failure, any other refusal is logged. */
  tell(method: string, params?: object): void;
  on<Method extends string>(method: Method, listener: (report: Report<Method>) => void): void;
}

/** What a command gets that can no longer be answered: the page or the whole engine has ended. */
export class EngineGone extends Error {
  readonly code = 'ENGINE_GONE';
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Waiting {
  session: Channel;
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The pipe to the engine: JSON texts, each ended by a zero byte, shared by the browser and all its pages. */
export class Connection {
  readonly browser: Channel;
  #output: Writable;
  #waiting = new Map<number, Waiting>();
  #channels = new Map<string, Channel>();
  #lastId = 0;
  #open = true;

  constructor(input: Readable, output: Writable, ended: () => void) {
    this.#output = output;
    this.browser = new Channel(this, undefined);
    // Pieces are joined once per message: joining on every chunk takes seconds for a text of 35 MB.
    let pieces: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
        pieces.push(chunk.subarray(start, end));
        this.#receive(JSON.parse(Buffer.concat(pieces).toString('utf8')));
        pieces = [];
        start = end + 1;
      }
      if (start < chunk.length) pieces.push(chunk.subarray(start));
    });
    const close = () => {
      if (!this.#open) return;
      this.#open = false;
      ended();
      for (const channel of [...this.#channels.values(), this.browser]) this.#close(channel);
    };
    input.on('close', close);
    input.on('error', close);
    output.on('error', close);
  }

  send(channel: Channel, method: string, params: object): Promise<unknown> {
    if (!this.#open || channel.closed) return Promise.reject(new EngineGone(`${method}: the page is gone.`));
    const id = ++this.#lastId;
    this.#output.write(`${JSON.stringify({ id, sessionId: channel.id, method, params })}\0`);
    return new Promise((resolve, reject) => this.#waiting.set(id, { session: channel, method, resolve, reject }));
  }

  /** The conversation with a page or frame that was reported as attached. */
  channel(id: string): Channel {
    const known = this.#channels.get(id) ?? new Channel(this, id);
    this.#channels.set(id, known);
    return known;
  }

  #close(channel: Channel): void {
    channel.closed = true;
    if (channel.id) this.#channels.delete(channel.id);
    for (const [id, waiting] of this.#waiting) {
      if (waiting.session !== channel) continue;
      this.#waiting.delete(id);
      waiting.reject(new EngineGone(`${waiting.method}: the page is gone.`));
    }
    channel.report('closed', undefined);
  }

  #detached(report: unknown): void {
    const { sessionId } = report as { sessionId: string };
    const channel = this.#channels.get(sessionId);
    if (channel) this.#close(channel);
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      if (message.method === 'Target.detachedFromTarget') this.#detached(message.params);
      const channel = message.sessionId ? this.#channels.get(message.sessionId) : this.browser;
      if (message.method) channel?.report(message.method, message.params);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    if (!waiting) return;
    this.#waiting.delete(message.id);
    if (message.error) waiting.reject(refusalOf(waiting.method, message.error.message));
    else waiting.resolve(message.result);
  }
}

const refusalOf = (method: string, reason: string): Error =>
  new (reason === 'Target crashed' ? EngineGone : Error)(`${method}: ${reason}`);

/** One conversation over the pipe. It also reports 'closed', once, when its page or the engine has ended. */
export class Channel implements Session {
  readonly id: string | undefined;
  closed = false;
  #connection: Connection;
  #listeners = new Map<string, ((report: never) => void)[]>();

  constructor(connection: Connection, id: string | undefined) {
    this.#connection = connection;
    this.id = id;
  }

  send<Method extends string>(method: Method, params: object = {}): Promise<Answer<Method>> {
    return this.#connection.send(this, method, params) as Promise<Answer<Method>>;
  }

  tell(method: string, params: object = {}): void {
    this.send(method, params).catch(logUnlessGone);
  }

  on<Method extends string>(method: Method, listener: (report: Report<Method>) => void): void {
    const listeners = this.#listeners.get(method);
    if (listeners) listeners.push(listener);
    else this.#listeners.set(method, [listener]);
  }

  /** A frame of this page that was reported as attached. */
  frame(id: string): Channel {
    return this.#connection.channel(id);
  }

  report(method: string, params: unknown): void {
    for (const listener of this.#listeners.get(method) ?? []) (listener as (report: unknown) => void)(params);
  }
}

/** What arrives from a page may be anything once a stranger has got hold of it, and must not end the program. */
export function heed(work: () => unknown): void {
  const heeded = async (): Promise<unknown> => work();
  heeded().catch((error) => {
    console.error('[shell] A page said something unfit:', error instanceof Error ? error.message : error);
  });
}

export function logUnlessGone(error: unknown): void {
  if (!(error instanceof EngineGone)) console.error('[shell]', error instanceof Error ? error.message : error);
}
