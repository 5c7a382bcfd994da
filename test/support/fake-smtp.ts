import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { SMTPServer, type SMTPServerSession } from 'smtp-server';
import { SERVER_CERTIFICATE } from './certificate.ts';

/** The points at which the server may be told to do something else than say yes. */
export type Moment =
  | { at: 'connection' }
  | { at: 'sign-in'; user: string; method: string }
  | { at: 'sender' | 'recipient'; address: string }
  /** The message has begun to arrive. */
  | { at: 'first bytes' }
  /** Its last byte is here and it is in `messages`; the answer is not out. */
  | { at: 'answer' };

/** Nothing: yes. "drop": the connection is cut there and then. Else the whole reply: "550 5.1.1 No such user". */
export type Reaction = string | undefined;

export interface Received {
  from: string;
  to: string[];
  raw: Buffer;
}

interface FakeSmtpOptions {
  /** TLS from the first byte; else STARTTLS. */
  secure?: boolean;
  /** Does not know STARTTLS. */
  plain?: boolean;
  size?: number;
}

/** A submission server on this computer. It takes every password and every key unless `react` says otherwise. */
export class FakeSmtp implements AsyncDisposable {
  /** Every line the clients sent, without the messages, in the order of arrival. Passwords are left out. */
  readonly commands: string[] = [];
  readonly messages: Received[] = [];
  connections = 0;
  /** Asked at every moment. A promise delays the server. */
  react: (moment: Moment) => Reaction | Promise<Reaction> = () => undefined;
  readonly #server: SMTPServer;

  private constructor({ secure = false, plain = false, size }: FakeSmtpOptions) {
    const record = (_about: unknown, direction: string, line: string) => {
      if (direction === 'C:') this.commands.push(line);
    };
    const ignore = () => {};
    this.#server = new SMTPServer({
      ...SERVER_CERTIFICATE,
      secure,
      size,
      disabledCommands: plain ? ['STARTTLS'] : [],
      authMethods: ['PLAIN', 'XOAUTH2'],
      disableReverseLookup: true,
      closeTimeout: 1,
      logger: { trace: ignore, debug: record, info: ignore, warn: ignore, error: ignore, fatal: ignore },
      onConnect: (session, done) => {
        this.connections += 1;
        this.#meet(session, { at: 'connection' }, done);
      },
      onAuth: ({ username = '', method }, session, done) =>
        this.#meet(session, { at: 'sign-in', user: username, method }, (no) => done(no, { user: username })),
      onMailFrom: ({ address }, session, done) => this.#meet(session, { at: 'sender', address }, done),
      onRcptTo: ({ address }, session, done) => this.#meet(session, { at: 'recipient', address }, done),
      onData: (stream, session, done) => {
        const { mailFrom, rcptTo } = session.envelope;
        const chunks: Buffer[] = [];
        stream.once('data', () => this.#meet(session, { at: 'first bytes' }, ignore));
        stream.on('data', (chunk: Buffer) => chunks.push(chunk));
        stream.on('end', () => {
          const from = mailFrom ? mailFrom.address : '';
          this.messages.push({ from, to: rcptTo.map(({ address }) => address), raw: Buffer.concat(chunks) });
          this.#meet(session, { at: 'answer' }, done);
        });
        // Cut off before its end: there is no message.
        stream.on('error', ignore);
      },
    });
    // Clients that hang up or distrust the certificate are part of the tests.
    this.#server.on('error', ignore);
  }

  static async start(options: FakeSmtpOptions = {}): Promise<FakeSmtp> {
    const fake = new FakeSmtp(options);
    fake.#server.listen(0, '127.0.0.1');
    await once(fake.#server.server, 'listening');
    return fake;
  }

  get port(): number {
    return (this.#server.server.address() as AddressInfo).port;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    for (const { id } of this.#server.connections) this.#drop(id);
    await new Promise<void>((closed) => this.#server.close(closed));
  }

  async #meet(session: SMTPServerSession, moment: Moment, done: (no?: Error | null) => void): Promise<void> {
    const reaction = await this.react(moment);
    if (reaction === undefined) return done();
    if (reaction === 'drop') return this.#drop(session.id);
    done(Object.assign(new Error(reaction.slice(4)), { responseCode: Number(reaction.slice(0, 3)) }));
  }

  #drop(id: string): void {
    for (const connection of this.#server.connections) if (connection.id === id) connection._socket.destroy();
  }
}
