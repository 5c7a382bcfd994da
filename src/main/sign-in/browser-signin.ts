import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Refusal } from '@veltrane/desktop-core';

// Signing a mailbox in on its provider's own page, in the person's own browser: the authorization-code flow for native
// apps (RFC 8252) with PKCE (RFC 7636). What comes back to this computer is a code that lives for minutes and is
// worthless without the verifier, which only this process holds. Nothing here is kept, stored or logged.

/** What a completed sign-in in the browser brought. */
export interface SignInGrant extends KeyRenewal {
  /** The account the person picked, in lower case. Empty when Microsoft did not say. */
  address: string;
  /** The Microsoft directory that signed the account in. */
  tenant?: string;
}

export interface KeyRenewal {
  accessToken: string;
  /** On a renewal the new one when the provider sent one, else the one that was used. */
  refreshToken: string;
  expiresAt: number;
}

export interface Said {
  code: string;
  message: string;
}

export class SignInError extends Refusal {
  override readonly name = 'SignInError';
  /** Only the code of the failure underneath: the failure itself could carry a token. */
  readonly causeCode?: string;

  constructor({ code, message }: Said, underlying?: unknown) {
    super(code, message);
    const causeCode = codeOf(underlying);
    if (causeCode !== null) this.causeCode = causeCode;
  }

  /** Everything else needs a person. */
  get retryable(): boolean {
    return /_(?:OFFLINE|TRY_LATER)$/.test(this.code);
  }
}

function codeOf(failure: unknown): string | null {
  if (!(failure instanceof Error)) return null;
  // A failed request says only "fetch failed"; what failed stands beneath.
  const code = Reflect.get(failure, 'code');
  return typeof code === 'string' ? code : codeOf(failure.cause);
}

export interface SignInAsk {
  clientId: string;
  /** Fills in the account on the provider's page. */
  loginHint?: string;
  /** Opens an address in the person's browser. */
  openPage: (address: string) => unknown;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  now?: () => number;
}

export interface RenewalAsk extends Pick<SignInAsk, 'clientId' | 'fetchImpl' | 'now'> {
  refreshToken: string;
}

/** What differs between the providers once a page or an endpoint has answered. */
export interface Provider {
  name: 'Google' | 'Microsoft';
  say: Record<
    'CANCELLED' | 'NO_BROWSER' | 'OFFLINE' | 'SIGN_IN_AGAIN' | 'TRY_LATER' | 'BAD_ANSWER' | 'REFUSED_MAIL',
    Said
  > & { ADMIN_BLOCKED?: Said };
  /** Errors of the token endpoint that only a person signing in again can mend. */
  signInAgainErrors: ReadonlySet<string>;
  passingErrors: ReadonlySet<string>;
}

export const WAIT_MS = 5 * 60_000;
/** From asking an endpoint until its answer has been read. */
const ASK_MS = 20_000;
const SHORTEST_KEY_S = 60;
const USUAL_KEY_S = 3600;
/** For a clock that is a little out. */
const CLOCK_SLACK_MS = 5 * 60_000;

const randomText = (bytes: number): string => randomBytes(bytes).toString('base64url');

export function newPkce(): { verifier: string; challenge: string } {
  const verifier = randomText(32);
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

// The page in the browser

/** Where the browser brings the answer: a listener on this computer that takes one. */
interface DoorOptions {
  state: string;
  timeoutMs: number;
  provider: Provider;
  /** What the provider is told to send the browser to; "localhost" may lead to either loopback address. */
  hostName: '127.0.0.1' | 'localhost';
  timedOut: Said;
  /** Turns an error that the provider's page sent along into a sentence. */
  pageError: (error: string, description: string) => Said;
}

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
    this.#timer = setTimeout(() => this.stop(options.timedOut), options.timeoutMs).unref();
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

/** What the address of a provider's page carries of one sign-in. */
export interface SignInPage {
  clientId: string;
  loginHint: string;
  redirectUri: string;
  challenge: string;
  state: string;
  nonce: string;
}

interface PageAsk extends Omit<DoorOptions, 'state'> {
  openPage: (address: string) => unknown;
  addressOf: (page: Omit<SignInPage, 'clientId' | 'loginHint'>) => string;
}

export interface PageAnswer {
  code: string;
  redirectUri: string;
  verifier: string;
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

  async askInBrowser({ openPage, addressOf, ...options }: PageAsk): Promise<PageAnswer> {
    const { verifier, challenge } = newPkce();
    const state = randomText(16);
    const nonce = randomText(16);
    const door = await openDoor({ ...options, state });
    this.cancel();
    this.#door = door;
    const { redirectUri } = door;
    // Not waited for: some desktops answer only once the browser has been closed.
    Promise.resolve(addressOf({ redirectUri, challenge, state, nonce }))
      .then(openPage)
      .catch((failure) => door.stop(options.provider.say.NO_BROWSER, failure));
    try {
      return { code: await door.answer, redirectUri, verifier, nonce };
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

// The token endpoint

export interface TokenAsk {
  url: string;
  fields: Record<string, string>;
  fetchImpl: typeof fetch;
  timeoutMs?: number;
}

/** Redirects are refused: an endpoint that sends a credential elsewhere is not the provider's. */
export async function postForm({ url, fields, fetchImpl, timeoutMs = ASK_MS }: TokenAsk) {
  const response = await fetchImpl(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
    body: new URLSearchParams(fields).toString(),
    redirect: 'error',
    signal: AbortSignal.timeout(timeoutMs),
  });
  return { ok: response.ok, status: response.status, text: await response.text() };
}

/** A code or a refresh token against an access key. */
export async function askToken(provider: Provider, ask: TokenAsk): Promise<Map<string, unknown>> {
  const answer = await postForm(ask).catch((failure) => {
    throw new SignInError(provider.say.OFFLINE, failure);
  });
  const fields = fieldsOf(answer.text);
  if (answer.ok && textIn(fields, 'access_token') !== '') return fields;
  throw new SignInError(tokenRefusal(provider, answer.status, textIn(fields, 'error')));
}

function tokenRefusal({ say, signInAgainErrors, passingErrors }: Provider, status: number, error: string): Said {
  if (signInAgainErrors.has(error)) return say.SIGN_IN_AGAIN;
  if (say.ADMIN_BLOCKED && error === 'admin_policy_enforced') return say.ADMIN_BLOCKED;
  if (passingErrors.has(error) || status >= 500 || status === 429) return say.TRY_LATER;
  if (error === '') return say.BAD_ANSWER;
  const { code, message } = say.REFUSED_MAIL;
  return { code, message: message.replace('<name>', error.replace(/[^a-z_]/gi, '').slice(0, 40)) };
}

export function keyFrom(answer: Map<string, unknown>, now: number, refreshToken: string): KeyRenewal {
  const seconds = Number.parseFloat(String(answer.get('expires_in')));
  const lifetime = Math.max(Number.isFinite(seconds) ? seconds : USUAL_KEY_S, SHORTEST_KEY_S);
  return {
    accessToken: textIn(answer, 'access_token'),
    refreshToken: textIn(answer, 'refresh_token') || refreshToken,
    expiresAt: now + lifetime * 1000,
  };
}

export function textIn(fields: Map<string, unknown>, name: string): string {
  const value = fields.get(name);
  return typeof value === 'string' ? value : '';
}

function fieldsOf(json: string): Map<string, unknown> {
  try {
    const value: unknown = JSON.parse(json);
    return new Map(typeof value === 'object' && value !== null ? Object.entries(value) : []);
  } catch {
    return new Map();
  }
}

/**
 * What an id token says, once it is known to be meant for this sign-in; null when it is not. Its signature is not
 * verified: it came straight from the token endpoint over TLS (OpenID Connect Core 1.0, section 3.1.3.7, step 6).
 */
export function claimsFor(
  { clientId, nonce, now }: { clientId: string; nonce: string; now: number },
  idToken: string,
): Map<string, unknown> | null {
  const [, payload = ''] = idToken.split('.');
  const claims = fieldsOf(Buffer.from(payload, 'base64url').toString('utf8'));
  const expires = claims.get('exp');
  const isCurrent = typeof expires !== 'number' || expires * 1000 >= now - CLOCK_SLACK_MS;
  const isMeant = claims.get('aud') === clientId && nonce !== '' && claims.get('nonce') === nonce;
  return isMeant && isCurrent ? claims : null;
}

/** An address in lower case; empty for anything else. */
export function addressIn(text: string): string {
  const address = text.trim().toLowerCase();
  return /^[^\s@]+@[^\s@]+$/.test(address) ? address : '';
}
