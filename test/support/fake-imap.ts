import { EventEmitter, once } from 'node:events';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { serve } from './fake-imap/session.ts';

export interface FakeMessage {
  uid: number;
  raw: Buffer;
  flags: Set<string>;
  date: Date;
  /** The server still lists the message and no longer finds its body. */
  bodyLost?: boolean;
  /** The server cannot read it: whoever asks for its body gets the others, and then a no. */
  unreadable?: boolean;
  /** Its number is not fixed yet: see `numbersAtSelect`. */
  unfixed?: boolean;
  /** Held, and missing in whatever the server tells of the folder. */
  unmentioned?: boolean;
  /** Sent in place of the envelope made from the headers. */
  envelope?: string;
}

export interface FakeFolder {
  path: string;
  specialUse?: string;
  /** False: it only holds other folders. */
  selectable?: boolean;
  subscribed?: boolean;
  uidvalidity: number;
  uidnext: number;
  messages: FakeMessage[];
}

export type Fault =
  /** Answers NO with this text. */
  | { refuse: string }
  | { delayMs: number }
  /** Hangs up, after this many lines of the answer. */
  | { dropAfter: number };

export interface SignIn {
  mechanism: 'LOGIN' | 'PLAIN' | 'XOAUTH2';
  user: string;
  secret: string;
}

export interface FakeImapOptions {
  /** "starttls" by default. "none" offers no way to protect the connection. */
  protection?: 'tls' | 'starttls' | 'none';
  capabilities?: string[];
  /** True, or the words of the refusal. */
  accept?: (signIn: SignIn) => true | string;
  /** The answer to NAMESPACE: one's own, other people's, shared. */
  namespaces?: string;
  /**
   * As Courier does it: UIDNEXT is told by STATUS alone, and new mail gets its numbers when a folder is opened for change.
   * Opened read-only, it shows numbers that may belong to other messages later.
   */
  numbersAtSelect?: boolean;
}

const CAPABILITIES = ['UIDPLUS', 'MOVE', 'SPECIAL-USE', 'LIST-EXTENDED', 'ENABLE', 'NAMESPACE', 'ID', 'SASL-IR'];

/** An IMAP server on loopback. It holds folders, records every command, and fails where a test wants it to. */
export class FakeImap implements AsyncDisposable {
  /** Every command as it came, without its tag: "UID FETCH 1:50 (UID FLAGS)". Literals stand in quotes. */
  readonly commands: string[] = [];
  readonly folders: FakeFolder[] = [];
  readonly protection: 'tls' | 'starttls' | 'none';
  readonly capabilities: string[];
  readonly namespaces: string;
  readonly numbersAtSelect: boolean;
  accept: (signIn: SignIn) => true | string;
  readonly #faults: { on: RegExp; fault: Fault; times: number }[] = [];
  readonly #arrivals = new EventEmitter();
  readonly #sockets = new Set<Socket>();
  readonly #server: Server;

  private constructor(options: FakeImapOptions) {
    this.protection = options.protection ?? 'starttls';
    this.capabilities = options.capabilities ?? CAPABILITIES;
    this.namespaces = options.namespaces ?? '(("" "/")) NIL NIL';
    this.numbersAtSelect = options.numbersAtSelect ?? false;
    this.accept = options.accept ?? (() => true);
    this.#server = createServer((socket) => {
      this.#sockets.add(socket);
      socket.once('close', () => this.#sockets.delete(socket));
      serve(this, socket).catch(() => socket.destroy());
    });
    this.addFolder('INBOX');
  }

  static async start(options: FakeImapOptions = {}): Promise<FakeImap> {
    const imap = new FakeImap(options);
    imap.#server.listen(0, '127.0.0.1');
    await once(imap.#server, 'listening');
    return imap;
  }

  /** Where and how to connect. */
  get address(): { host: string; port: number; secure: boolean } {
    const { port } = this.#server.address() as AddressInfo;
    return { host: 'localhost', port, secure: this.protection === 'tls' };
  }

  addFolder(path: string, details: Partial<FakeFolder> = {}): FakeFolder {
    const folder = { path, uidvalidity: 1000 + this.folders.length, uidnext: 1, messages: [], ...details };
    this.folders.push(folder);
    return folder;
  }

  folder(path: string): FakeFolder {
    const found = this.folders.find((folder) => folder.path === path);
    if (!found) throw new Error(`The fake server has no folder ${path}.`);
    return found;
  }

  deliver(path: string, raw: string | Buffer, details: Partial<Omit<FakeMessage, 'raw'>> = {}): FakeMessage {
    const folder = this.folder(path);
    const message: FakeMessage = {
      uid: folder.uidnext,
      raw: Buffer.from(raw),
      flags: new Set<string>(),
      date: new Date(),
      unfixed: this.numbersAtSelect,
      ...details,
    };
    if (!message.unfixed) folder.uidnext = Math.max(folder.uidnext, message.uid + 1);
    folder.messages.push(message);
    return message;
  }

  /** As after a folder was made anew on the server: the same messages, counted from 1 under another UIDVALIDITY. */
  renumber(path: string): void {
    const folder = this.folder(path);
    folder.uidvalidity += 1000;
    folder.messages = folder.messages.map((message, index) => ({ ...message, uid: index + 1 }));
    folder.uidnext = folder.messages.length + 1;
  }

  /** Fails the next commands that match, always unless `times` is given. */
  when(on: RegExp, fault: Fault, times = Number.POSITIVE_INFINITY): void {
    this.#faults.push({ on, fault, times });
  }

  /** All is well again. */
  recover(): void {
    this.#faults.length = 0;
  }

  /** Waits until such a command has come. */
  async asked(on: RegExp): Promise<void> {
    while (!this.commands.some((command) => on.test(command))) await once(this.#arrivals, 'command');
  }

  /** For the session: notes a command and tells what is to go wrong with it. */
  received(command: string): Fault[] {
    this.commands.push(command);
    this.#arrivals.emit('command');
    const matching = this.#faults.filter(({ on, times }) => times > 0 && on.test(command));
    for (const each of matching) each.times -= 1;
    return matching.map(({ fault }) => fault);
  }

  /** Hangs up on everybody. */
  dropAll(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  async [Symbol.asyncDispose](): Promise<void> {
    const closed = once(this.#server, 'close');
    this.#server.close();
    this.dropAll();
    await closed;
  }
}
