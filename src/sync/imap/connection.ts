import { setTimeout as pause } from 'node:timers/promises';
import { ImapFlow, type MailboxObject, type NamespaceObject } from 'imapflow';
import { type Namespaces, ONE_NAMESPACE } from '../folder-names.ts';
import { explain, ImapError, looksLikeAppPassword, refused, type SignInHints, toSafeInt } from '../refusals.ts';

export interface ConnectDetails {
  host: string;
  port?: number;
  /** True or absent: TLS from the first byte. False: the connection must be upgraded before the sign-in. */
  secure?: boolean;
  user: string;
  pass?: string;
  /** A Google or Microsoft access key; the password is then ignored. */
  accessToken?: string;
  /** A company mailbox on Microsoft 365: its refusals are worded for its IT. */
  msWork?: boolean;
  /** How long the socket may be silent. */
  timeoutMs?: number;
}

export interface OpenedFolder {
  uidvalidity: number;
  /** As the server gave it. Some report it too low. */
  uidnext: number;
  /** How many messages it holds. */
  exists: number;
  /** Rises with every change, on servers that count them (RFC 7162). */
  modseq: string | null;
}

/** What the library's connection has open. */
interface CurrentFolder {
  name: string;
  writable: boolean;
  uidvalidity: number | null;
}

/** A failure's code and sentence. */
export type Wording = [code: string, message: string];

const TLS_PORT = 993;
const SILENCE_MS = 60_000;
const GREETING_MS = 15_000;
const CONNECTION_MS = 20_000;
/** Nobody waits longer for a server to say goodbye. */
const GOODBYE_MS = 5_000;
const SIGN_OF_LIFE_MS = 5_000;

/** The signed-in connection and the folder it has open. The credential lives in the library's connection alone. */
export class Connection {
  readonly host: string;
  readonly user: string;
  readonly port: number;
  readonly secure: boolean;
  connected = false;
  /** Known once connected. */
  namespaces: Namespaces = ONE_NAMESPACE;
  current: CurrentFolder | null = null;
  lastSocketError: string | null = null;
  /** How often the library complained: it drops answers that it cannot read and says so nowhere else. */
  complaints = 0;
  /** The server names no next number, and numbers new mail only when a folder is opened for change. */
  #numbersOnChange = false;
  #ownNamespace: NamespaceObject = { prefix: '', delimiter: null };
  readonly #hints: SignInHints;
  readonly #library: ImapFlow;
  #signingIn: Promise<void> | null = null;

  constructor(details: ConnectDetails) {
    const { host, user, pass, accessToken } = details;
    this.host = host;
    this.user = user;
    this.port = Number(details.port) || TLS_PORT;
    this.secure = details.secure ?? true;
    const viaToken = Boolean(accessToken);
    const appShaped = !viaToken && looksLikeAppPassword(pass);
    this.#hints = { host, viaToken, appShaped, msWork: details.msWork === true };
    this.#library = new ImapFlow({
      host,
      port: this.port,
      secure: this.secure,
      ...(this.secure ? {} : { doSTARTTLS: true }),
      tls: { rejectUnauthorized: true },
      auth: viaToken ? { user, accessToken } : { user, pass },
      // The conversation carries the password: nothing of it is kept.
      logger: this.#deafLogger(),
      clientInfo: { name: 'Veltrane Mail', version: false, vendor: false, 'support-url': false },
      connectionTimeout: CONNECTION_MS,
      greetingTimeout: GREETING_MS,
      socketTimeout: details.timeoutMs ?? SILENCE_MS,
      disableAutoIdle: true,
      // Some servers answer every search with "nothing found" in this mode.
      disableIMAP4rev2: true,
    });
    // Trouble is also announced outside any request, even long after a refused sign-in. Unheard, it would end the
    // process; a request that was running fails by itself.
    this.#library.on('error', (failure: { code?: unknown }) => {
      this.lastSocketError = typeof failure.code === 'string' ? failure.code : 'ERROR';
    });
  }

  connect(): Promise<void> {
    this.#signingIn ??= this.#signIn();
    return this.#signingIn;
  }

  async close(): Promise<void> {
    if (!this.connected) return;
    this.connected = false;
    this.current = null;
    const goodbye = this.#library.logout().catch(() => {});
    await Promise.race([goodbye, pause(GOODBYE_MS, undefined, { ref: false })]);
    this.#library.close();
  }

  async revive({ asks }: { asks: boolean }): Promise<boolean> {
    this.current = null;
    const answers = async (): Promise<boolean> => {
      const answered = this.#library.noop().then(
        () => true,
        () => false,
      );
      return Promise.race([answered, pause(SIGN_OF_LIFE_MS, false, { ref: false })]);
    };
    if (asks && !(await answers())) return false;
    return this.connected && this.#library.usable;
  }

  /**
   * Many servers neither count, rename nor delete a folder rightly while it is open. Closing it could remove what another
   * program marked as deleted, so another one is opened in its place.
   */
  async leaveFolder(): Promise<void> {
    await this.connect();
    if (this.#library.mailbox) await this.openToRead('INBOX');
  }

  async openFolder(folder: string): Promise<OpenedFolder> {
    const sentence = `Could not open the folder "${folder}".`;
    let opened = await this.#open(folder, this.#numbersOnChange, sentence);
    if (opened.uidNext === undefined && !this.#numbersOnChange) {
      // Opened read-only, the newest messages have numbers that may belong to others tomorrow.
      this.#numbersOnChange = true;
      opened = await this.#open(folder, true, sentence);
    }
    const uidvalidity = toSafeInt(opened.uidValidity, 'UIDVALIDITY');
    const uidnext = toSafeInt(opened.uidNext ?? (await this.#nextNumber(folder, sentence)), 'UIDNEXT');
    this.current = { name: folder, writable: this.#numbersOnChange, uidvalidity };
    const modseq = opened.highestModseq && !opened.noModseq ? String(opened.highestModseq) : null;
    return { uidvalidity, uidnext, exists: toSafeInt(opened.exists, 'EXISTS'), modseq };
  }

  /** Answers how many messages the folder holds now. */
  async openForChange(folder: string, uidvalidity?: number | null): Promise<number> {
    if (this.current?.name !== folder || !this.current.writable || !this.#library.mailbox) {
      const opened = await this.#open(folder, true, `Could not open the folder "${folder}" to change it.`);
      this.current = {
        name: folder,
        writable: true,
        uidvalidity: opened.uidValidity === undefined ? null : toSafeInt(opened.uidValidity, 'UIDVALIDITY'),
      };
    }
    this.#expectNumbering(this.current, uidvalidity);
    return this.#library.mailbox ? (this.#library.mailbox.exists ?? 0) : 0;
  }

  /** Opens the folder unless it is open already. */
  async openToRead(folder: string, uidvalidity?: number | null): Promise<void> {
    if (this.current?.name !== folder) await this.openFolder(folder);
    if (this.current) this.#expectNumbering(this.current, uidvalidity);
  }

  /** The whole path of a folder whose bare name somebody gave: it is meant among the person's own folders. */
  ownPath(name: string): string {
    const { prefix, delimiter } = this.#ownNamespace;
    const isBare = !/^inbox$/i.test(name) && !(delimiter && name.includes(delimiter));
    return isBare ? `${prefix}${name}` : name;
  }

  /** One request. What the library throws becomes the operation's own failure. */
  async ask<Answer>([code, message]: Wording, request: (library: ImapFlow) => Promise<Answer>): Promise<Answer> {
    await this.connect();
    try {
      return await request(this.#library);
    } catch (failure) {
      throw failure instanceof ImapError ? failure : new ImapError({ code, message }, failure);
    }
  }

  /** One request that the server may decline. The library answers `false` for a no and for a lost connection alike. */
  async demand<Answer>(
    failed: Wording,
    declined: Wording,
    request: (library: ImapFlow) => Promise<Answer | false | undefined>,
  ): Promise<Answer> {
    const answer = await this.ask(failed, request);
    if (answer !== false && answer !== undefined) return answer;
    throw refused(...(this.#library.usable ? declined : failed));
  }

  async #signIn(): Promise<void> {
    try {
      await this.#library.connect();
      this.#learnNamespaces();
      this.connected = true;
    } catch (failure) {
      // A refused sign-in is an answer, not a hang-up: the socket would stay open.
      this.#library.close();
      throw new ImapError(explain(failure, this.#hints), failure);
    }
  }

  #learnNamespaces(): void {
    const { namespaces } = this.#library;
    if (!namespaces) return;
    const { personal, other, shared } = namespaces;
    const beginnings = (found: NamespaceObject[]) => found.map(({ prefix }) => prefix);
    this.namespaces = { own: beginnings(personal), others: beginnings([...(other || []), ...(shared || [])]) };
    this.#ownNamespace = personal[0] ?? this.#ownNamespace;
    // The library puts this before every path without it, also before those of other people's folders.
    this.#library.namespace = { ...this.#ownNamespace, prefix: '' };
  }

  async #open(folder: string, writable: boolean, sentence: string): Promise<Partial<MailboxObject>> {
    await this.connect();
    this.current = null;
    try {
      const opened = await this.#library.mailboxOpen(folder, { readOnly: !writable });
      if (opened) return opened;
    } catch (failure) {
      const message = `${sentence} ${ownWords(failure)}`.trimEnd();
      throw new ImapError({ code: 'FOLDER_OPEN_FAILED', message }, failure);
    }
    throw refused('FOLDER_OPEN_FAILED', sentence);
  }

  async #nextNumber(folder: string, sentence: string): Promise<number | undefined> {
    const failed: Wording = ['FOLDER_OPEN_FAILED', sentence];
    const { uidNext } = await this.demand(failed, failed, (library) => library.status(folder, { uidNext: true }));
    return uidNext;
  }

  #expectNumbering(current: CurrentFolder, uidvalidity: number | null | undefined): void {
    if (uidvalidity === undefined || uidvalidity === null || uidvalidity === current.uidvalidity) return;
    throw refused(
      'STALE_FOLDER',
      `${current.name} has changed on your mail server since it was fetched. Get mail, then try again.`,
    );
  }

  #deafLogger() {
    const ignore = () => {};
    const complain = () => {
      this.complaints += 1;
    };
    const isLevelEnabled = (level: string) => level === 'warn' || level === 'error';
    return { debug: ignore, info: ignore, warn: complain, error: complain, isLevelEnabled };
  }
}

/** "Command failed" is all the library says itself when the server gave its reason. */
function ownWords(failure: unknown): string {
  if (!(failure instanceof Error)) return '';
  const said = 'responseText' in failure ? failure.responseText : null;
  return typeof said === 'string' && said !== '' ? said : failure.message;
}
