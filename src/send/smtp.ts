import { looksLikeAppPassword, textOf } from '../sync/refusals.ts';
import { type Explained, explain, SmtpError } from './refusals.ts';
import { type Receipt, Submission } from './submission.ts';

export { explain, SmtpError } from './refusals.ts';
export type { Receipt as SmtpReceipt } from './submission.ts';

export const DEFAULT_TIMEOUT_MS = 60_000;

const SUBMISSION_PORT = 587;
const TLS_PORT = 465;

export interface SmtpDetails {
  host: string;
  port?: number | null;
  /** True: TLS from the first byte. False: the connection must be upgraded before the sign-in. Null: the port decides. */
  secure?: boolean | null;
  user: string;
  pass?: string;
  /** A Google or Microsoft access key; the password is then ignored. */
  accessToken?: string;
  /** Told when the provider refuses the key, so that its holder drops it. */
  onRefused?: (() => void) | null;
  timeoutMs?: number;
}

export interface Outgoing {
  /** The envelope's sender. */
  from: string;
  /** The envelope's recipients: they alone decide who gets the message. */
  to: string[];
  /** Handed over exactly as they are. */
  raw: Uint8Array;
  /** Called just before the last bytes go out: from then on the message may have arrived. */
  onHandOver?: () => void;
}

/**
 * Hands messages to one submission server, one at a time, over one connection that opens with the first.
 * The password lives in the function that signs in and on no field. Every failure is an `SmtpError`.
 */
export class SmtpClient {
  readonly host: string;
  readonly port: number;
  readonly secure: boolean;
  readonly appShaped: boolean;
  readonly viaToken: boolean;
  readonly onRefused: (() => void) | null;
  readonly #signIn: () => Promise<Submission>;
  #submission: Submission | null = null;

  constructor(details: SmtpDetails) {
    const { host, user, pass = '', accessToken = '', timeoutMs = DEFAULT_TIMEOUT_MS } = details;
    this.host = host;
    this.port = Number(details.port) || SUBMISSION_PORT;
    this.secure = details.secure ?? this.port === TLS_PORT;
    this.viaToken = accessToken !== '';
    this.appShaped = !this.viaToken && looksLikeAppPassword(pass);
    this.onRefused = details.onRefused ?? null;
    const server = { host, port: this.port, secure: this.secure, timeoutMs };
    this.#signIn = () => Submission.open(server, this.viaToken ? { user, accessToken } : { user, pass });
  }

  /** Connects, signs in and leaves. */
  async verify(): Promise<true> {
    try {
      (await this.#signIn()).close();
      return true;
    } catch (failure) {
      const { withoutMessage, message, ...explained } = this.#explain(failure);
      throw new SmtpError({ ...explained, message: withoutMessage ?? message }, failure);
    }
  }

  /** Succeeds when the server took at least one recipient; the receipt lists those it refused. */
  async sendRaw({ from, to, raw, onHandOver }: Outgoing): Promise<Receipt> {
    let handedOver = false;
    try {
      if (!this.#submission?.isOpen) this.#submission = await this.#signIn();
      return await this.#submission.send(from, to, Buffer.from(raw), () => {
        onHandOver?.();
        handedOver = true;
      });
    } catch (failure) {
      // Never used again: the server may still be waiting for the rest of a message.
      this.close();
      const byServer = isAnswer(failure);
      throw new SmtpError({ ...this.#explain(failure), byServer, unanswered: handedOver && !byServer }, failure);
    }
  }

  close(): void {
    this.#submission?.close();
    this.#submission = null;
  }

  #explain(failure: unknown): Explained {
    const explained = explain(failure, this);
    if (explained.code === 'AUTH_MICROSOFT_REFUSED' || explained.code === 'AUTH_GOOGLE_REFUSED') {
      try {
        this.onRefused?.();
      } catch {
        // The refusal is what the person must hear of.
      }
    }
    return explained;
  }
}

/** A server that says no has not taken the message. Silence, or words that are no reply, prove nothing. */
const isAnswer = (failure: unknown): boolean => /^[45]\d\d/.test(textOf(failure, 'response'));

export interface SmtpServer {
  host: string;
  port: number;
  secure: boolean | null;
}

/** Providers whose submission server is not simply the IMAP server's name with another beginning. */
const SUBMISSION_SERVERS = new Map<string, SmtpServer>([
  ['imap.gmail.com', { host: 'smtp.gmail.com', port: TLS_PORT, secure: true }],
  ['outlook.office365.com', { host: 'smtp.office365.com', port: SUBMISSION_PORT, secure: false }],
  ['imap.mail.yahoo.com', { host: 'smtp.mail.yahoo.com', port: TLS_PORT, secure: true }],
  ['imap.mail.me.com', { host: 'smtp.mail.me.com', port: SUBMISSION_PORT, secure: false }],
]);

/** The submission server that most likely goes with an IMAP server, so that nobody is asked twice. */
export function guessSmtp(imapHost: string): SmtpServer {
  const host = imapHost.trim().toLowerCase();
  if (host === '') return { host, port: SUBMISSION_PORT, secure: null };
  const known = SUBMISSION_SERVERS.get(host);
  return known ? { ...known } : { host: host.replace(/^imap\./, 'smtp.'), port: SUBMISSION_PORT, secure: false };
}
