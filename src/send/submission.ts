import { isAscii } from 'node:buffer';
import { Readable } from 'node:stream';
import { domainToASCII } from 'node:url';
import SMTPConnection, { type CustomAuthenticationContext } from 'nodemailer/lib/smtp-connection';

export interface Server {
  host: string;
  port: number;
  secure: boolean;
  timeoutMs: number;
}

export type Credential = { user: string; pass: string } | { user: string; accessToken: string };

export interface Receipt {
  accepted: string[];
  rejected: string[];
  /** The server's last words. */
  response: string;
}

/** RFC 5321 section 4.5.3.2.6. Whoever gives up earlier cannot know whether the message went. */
const ANSWER_TAKES_MS = 600_000;

/** The message goes out in pieces, so that the hand-over is noted when the end is near and not long before. */
const PIECE_BYTES = 64 * 1024;

/** A name of our own: under "XOAUTH2" the library would rather use whatever else the server offers. */
const KEY_SIGN_IN = 'KEY';

/** A signed-in session with a submission server: the library's callbacks as promises. */
export class Submission {
  readonly #connection: SMTPConnection;
  readonly #timeoutMs: number;

  private constructor(connection: SMTPConnection, timeoutMs: number) {
    this.#connection = connection;
    this.#timeoutMs = timeoutMs;
  }

  static async open({ host, port, secure, timeoutMs }: Server, credential: Credential): Promise<Submission> {
    const connection = new SMTPConnection({
      host,
      port,
      secure,
      requireTLS: !secure,
      connectionTimeout: timeoutMs,
      greetingTimeout: timeoutMs,
      socketTimeout: timeoutMs,
      // The conversation carries the password: nothing of it is kept.
      logger: false,
      customAuth: { [KEY_SIGN_IN]: signInWithKey },
    });
    // Trouble is also announced between two messages. Unheard, it would end the process.
    connection.on('error', () => {});
    try {
      await answerOf<void>(connection, (done) => connection.connect(done));
      // A server that offers no sign-in, such as one inside an office, takes mail without.
      if (connection.allowsAuth) {
        const method = 'accessToken' in credential ? KEY_SIGN_IN : undefined;
        await answerOf(connection, (done) => connection.login({ ...credential, method }, done));
      }
      return new Submission(connection, timeoutMs);
    } catch (failure) {
      connection.close();
      throw failure;
    }
  }

  /** False once the server has ended the session. */
  get isOpen(): boolean {
    return !this.#connection.destroyed;
  }

  async send(from: string, to: string[], raw: Buffer, onHandOver: () => void): Promise<Receipt> {
    // Somebody who stands in To and in Cc gets one copy.
    const written = new Map(to.map((address) => [onTheWire(address), address]));
    const envelope = {
      from: onTheWire(from),
      to: [...written.keys()],
      size: raw.length,
      use8BitMime: !isAscii(raw),
    };
    const atTheEnd = () => {
      onHandOver();
      this.#mayBeSilentFor(ANSWER_TAKES_MS);
    };
    const message = Readable.from(piecesOf(raw, atTheEnd), { objectMode: false, highWaterMark: PIECE_BYTES });
    const { accepted, rejected, response } = await answerOf<Receipt>(this.#connection, (done) =>
      this.#connection.send(envelope, message, done),
    );
    this.#mayBeSilentFor(this.#timeoutMs);
    const asGiven = (addresses: string[]) => addresses.map((address) => written.get(address) ?? address);
    return { accepted: asGiven(accepted), rejected: asGiven(rejected), response };
  }

  close(): void {
    this.#connection.close();
  }

  #mayBeSilentFor(milliseconds: number): void {
    const { _socket: socket } = this.#connection;
    if (socket) socket.setTimeout(milliseconds);
  }
}

/** The library ends a message only after this has ended, so nothing is complete before the hand-over is noted. */
function* piecesOf(raw: Buffer, onHandOver: () => void): Generator<Buffer> {
  for (let at = 0; at < raw.length; at += PIECE_BYTES) yield raw.subarray(at, at + PIECE_BYTES);
  onHandOver();
}

/** Most servers know a domain with accents by its ASCII spelling alone. */
function onTheWire(address: string): string {
  const at = address.lastIndexOf('@') + 1;
  return address.slice(0, at) + (domainToASCII(address.slice(at)) || address.slice(at));
}

type Done<Answer> = (failure?: Error | null, answer?: Answer) => void;

/** One question to the server. The library never answers it when the connection ends first: then it only says so. */
function answerOf<Answer>(connection: SMTPConnection, ask: (done: Done<Answer>) => void): Promise<Answer> {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>();
  // Not at once: the reason may follow the end of the connection.
  const onEnd = () => setImmediate(reject, Object.assign(new Error('The connection ended.'), { code: 'ECONNECTION' }));
  connection.once('error', reject).once('end', onEnd);
  ask((failure, answer) => (failure ? reject(failure) : resolve(answer as Answer)));
  return promise.finally(() => connection.off('error', reject).off('end', onEnd));
}

/** The library's own way asks for a new key when one is refused, and so loses the provider's reason. */
async function signInWithKey({ auth, sendCommand }: CustomAuthenticationContext): Promise<void> {
  const key = Buffer.from(`user=${auth.user}\x01auth=Bearer ${auth.accessToken}\x01\x01`).toString('base64');
  let reply = await sendCommand(`AUTH XOAUTH2 ${key}`);
  // The reason comes after an empty answer to the first no.
  if (reply.status === 334) reply = await sendCommand('');
  if (reply.status !== 235) throw new Error('The key was refused.');
}
