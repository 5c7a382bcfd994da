import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { codeOf } from '@veltrane/desktop-core';
import { type Provider, type Said, type SignInAsk, SignInError } from './browser-signin.ts';

const WAIT_MS = 5 * 60_000;

const randomText = (bytes: number): string => randomBytes(bytes).toString('base64url');

export function newPkce(): { verifier: string; challenge: string } {
  const verifier = randomText(32);
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

interface DoorOptions {
  state: string;
  timeoutMs?: number;
  provider: Provider;
  /** What the provider is told to send the browser to; "localhost" may lead to either loopback address. */
  hostName: '127.0.0.1' | 'localhost';
  timedOut: Said;
  /** Turns an error that the provider's page sent along into a sentence. */
  pageError: (error: string, description: string) => Said;
}

/** Where the browser brings the answer: a listener on this computer that takes one. */
class SignInDoor {
  readonly redirectUri: string;
  readonly answer: Promise<string>;
  readonly #options: DoorOptions;
  readonly #servers: Server[];
  readonly #timer: NodeJS.Timeout;
  readonly #settle: { resolve: (code: string) => void; reject: (failure: SignInError) => void };
  #open = true;

  constructor(servers: Server[], port: number, options: DoorOptions) {
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    // The outcome may come before anybody waits for it.
    promise.catch(() => {});
    this.answer = promise;
    this.#settle = { resolve, reject };
    this.#options = options;
    this.#servers = servers;
    this.redirectUri = `http://${options.hostName}:${port}`;
    this.#timer = setTimeout(() => this.stop(options.timedOut), options.timeoutMs ?? WAIT_MS).unref();
    for (const server of servers) server.on('request', (request, response) => this.#meet(request, response));
  }

  /** Does nothing once the door has its answer. */
  stop(why: Said, underlying?: unknown): void {
    if (!this.#finish()) return;
    this.#settle.reject(new SignInError(why, underlying));
    this.#hangUp();
  }

  #finish(): boolean {
    if (!this.#open) return false;
    this.#open = false;
    clearTimeout(this.#timer);
    for (const server of this.#servers) server.close();
    return true;
  }

  #hangUp(): void {
    for (const server of this.#servers) server.closeAllConnections();
  }

  #meet(request: IncomingMessage, response: ServerResponse): void {
    const { provider, state, pageError } = this.#options;
    const url = URL.parse(request.url ?? '', this.redirectUri);
    if (!this.#open || request.method !== 'GET' || url?.pathname !== '/') {
      response.writeHead(404, PAGE_HEADERS).end();
      return;
    }
    const query = url.searchParams;
    // Anything on this computer can knock here: only the state tells the real answer.
    if (query.get('state') !== state) {
      const line = 'This is not the sign-in Mail is waiting for. You can close this tab.';
      response.writeHead(400, PAGE_HEADERS).end(closingPage(false, line));
      return;
    }
    this.#finish();
    response.once('close', () => this.#hangUp());
    const error = query.get('error');
    const code = query.get('code');
    if (error) {
      const said = pageError(error, query.get('error_description') ?? '');
      response.writeHead(200, PAGE_HEADERS).end(closingPage(false, `${said.message} You can close this tab.`));
      this.#settle.reject(new SignInError(said));
    } else if (!code) {
      const line = `${provider.name} sent no answer. You can close this tab.`;
      response.writeHead(400, PAGE_HEADERS).end(closingPage(false, line));
      this.#settle.reject(new SignInError(provider.say.BAD_ANSWER));
    } else {
      const line = 'You can close this tab and go back to Mail.';
      response.writeHead(200, PAGE_HEADERS).end(closingPage(true, line));
      this.#settle.resolve(code);
    }
  }
}

const PORT_TRIES = 5;

async function openDoor(options: DoorOptions): Promise<SignInDoor> {
  const { say } = options.provider;
  for (let attempt = 1; attempt <= PORT_TRIES; attempt += 1) {
    const server = await listen('127.0.0.1', 0).catch((failure) => {
      throw new SignInError(say.NO_BROWSER, failure);
    });
    const { port } = server.address() as AddressInfo;
    if (options.hostName === '127.0.0.1') return new SignInDoor([server], port, options);
    try {
      return new SignInDoor([server, await listen('::1', port)], port, options);
    } catch (failure) {
      // Windows says "no access" when another program keeps the port to itself.
      const isTaken = ['EADDRINUSE', 'EACCES'].includes(codeOf(failure) ?? '');
      // Else this computer has no second loopback address.
      if (!isTaken) return new SignInDoor([server], port, options);
      // The browser might knock at somebody else's door: try another port.
      server.close();
    }
  }
  throw new SignInError(say.NO_BROWSER);
}

async function listen(host: string, port: number): Promise<Server> {
  // A computer short of sockets announces it here. Unheard, that would end the program.
  const server = createServer()
    .on('error', () => {})
    .listen(port, host);
  await once(server, 'listening');
  return server;
}

const PAGE_HEADERS = {
  'Content-Type': 'text/html; charset=utf-8',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  Connection: 'close',
};

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** What the browser shows at the end. `line` is always text: some of it comes from an address anybody could type. */
export function closingPage(ok: boolean, line: string): string {
  const [heading, colour] = ok ? ['Mail is signed in.', '#047857'] : ['Mail was not signed in.', '#b91c1c'];
  const text = line.replace(/[&<>"']/g, (character) => ENTITIES[character] ?? '');
  return `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Mail</title>
<style>body{max-width:26rem;margin:4rem auto;padding:0 1rem;font-family:system-ui,sans-serif;line-height:1.5}
h1{font-size:1.25rem;font-weight:700;color:${colour}}</style></head>
<body><h1>${heading}</h1><p>${text}</p></body>
</html>
`;
}

interface PageAsk extends Omit<DoorOptions, 'state'>, Pick<SignInAsk, 'clientId' | 'loginHint' | 'openPage'> {
  /** Where the provider's page stands. */
  page: string;
  /** What this provider wants in its address beside what belongs to every sign-in. */
  query: Record<string, string>;
}

/** What came back, as the token endpoint wants to be asked about it. */
interface PageAnswer {
  fields: Record<string, string>;
  nonce: string;
}

/** The one sign-in at a provider that waits for the browser. A newer one stops it. */
export class WaitingSignIn {
  #door: SignInDoor | null = null;
  readonly #cancelled: Said;

  constructor(cancelled: Said) {
    this.#cancelled = cancelled;
  }

  /** False when none was waiting. */
  cancel(): boolean {
    const waiting = this.#door !== null;
    this.#door?.stop(this.#cancelled);
    this.#door = null;
    return waiting;
  }

  async askInBrowser({ clientId, loginHint, openPage, page, query, ...options }: PageAsk): Promise<PageAnswer> {
    const { verifier, challenge } = newPkce();
    const state = randomText(16);
    const nonce = randomText(16);
    const door = await openDoor({ ...options, state });
    this.cancel();
    this.#door = door;
    const { redirectUri } = door;
    const asked = new URLSearchParams({
      client_id: clientId,
      redirect_uri: redirectUri,
      response_type: 'code',
      state,
      nonce,
      code_challenge: challenge,
      code_challenge_method: 'S256',
      ...(loginHint && { login_hint: loginHint }),
      ...query,
    });
    // Not waited for: some desktops answer only once the browser has been closed.
    Promise.resolve(`${page}?${asked}`)
      .then(openPage)
      .catch((failure) => door.stop(options.provider.say.NO_BROWSER, failure));
    try {
      const code = await door.answer;
      const grant = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier };
      return { fields: { client_id: clientId, ...grant }, nonce };
    } finally {
      if (this.#door === door) this.#door = null;
    }
  }
}

const LONGEST_REASON = 160;

/** What the provider's page said went wrong. Its words come in an address that anybody could type. */
export function pageFailed({ name }: Provider, code: string, description: string): Said {
  const [firstLine = ''] = description.split(/[\r\n]/);
  const [sentence = ''] = firstLine.split(/(?<=\.)\s/);
  const reason = sentence.trim().replace(/\.+$/, '').slice(0, LONGEST_REASON);
  return {
    code,
    message: `${name} did not finish the sign-in${reason && ` (${reason})`}. Nothing was saved.`,
  };
}
