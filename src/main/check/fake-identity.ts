import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { GoogleSignIn } from '../mailbox/keys.ts';
import * as gsignin from '../sign-in/gsignin.ts';

interface Page {
  /** The one path that redeems its code: beside the page. */
  tokenPath: string;
  redirectUri: string;
  state: string;
  nonce: string;
  challenge: string;
  query: URLSearchParams;
}

/**
 * An identity provider on loopback, with the person and their browser: `openPage` takes the address of the sign-in page
 * and brings the answer back. A code is redeemed once, beside the page that gave it, and only with the verifier whose
 * hash that page was shown.
 */
export class FakeIdentity implements AsyncDisposable {
  /** The one program that it knows. */
  clientId = 'client';
  /** Every question to an endpoint. */
  readonly asked: { path: string; fields: Record<string, string> }[] = [];
  /** The newest page that was opened. */
  page: Page | null = null;
  /** What the id token says besides whom it is for. */
  claims: Record<string, unknown> = {};
  /** Laid over the next answers of the token endpoint. */
  answer: Record<string, unknown> = {};
  /** Refuses every question with this. */
  refusal: { status: number; body: string } | null = null;
  /** What the person does on the page; by default they say yes. */
  visit: () => unknown = () => this.comeBack({ code: [...this.#codes].at(-1) ?? '' });
  readonly #refreshTokens = new Set<string>();
  /** Those that nobody has redeemed yet. */
  readonly #codes = new Set<string>();
  readonly #server: Server;
  #count = 0;

  private constructor() {
    this.#server = createServer(async (request, response) => {
      const body = (await request.toArray()).join('');
      const fields = Object.fromEntries(new URLSearchParams(body));
      const path = request.url ?? '';
      this.asked.push({ path, fields });
      const { status, body: text } = this.refusal ?? this.#reply(path, fields);
      response.writeHead(status, { 'Content-Type': 'application/json', Location: '/elsewhere' }).end(text);
    });
  }

  static async start(): Promise<FakeIdentity> {
    const fake = new FakeIdentity();
    fake.#server.listen(0, '127.0.0.1');
    await once(fake.#server, 'listening');
    return fake;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  readonly openPage = (address: string): void => {
    const { pathname, searchParams: query } = new URL(address);
    const field = (name: string) => query.get(name) ?? '';
    this.page = {
      tokenPath: pathname.replace(/[^/]*$/, 'token'),
      redirectUri: field('redirect_uri'),
      state: field('state'),
      nonce: field('nonce'),
      challenge: field('code_challenge'),
      query,
    };
    this.#codes.add(`code-${++this.#count}`);
    this.visit();
  };

  /** Sends the browser back to the program, with the right state unless another is given. */
  async comeBack(query: Record<string, string>, path = '/'): Promise<{ status: number; text: string }> {
    if (!this.page) throw new Error('No sign-in page was opened.');
    const { redirectUri, state } = this.page;
    const response = await fetch(`${redirectUri}${path}?${new URLSearchParams({ state, ...query })}`);
    return { status: response.status, text: await response.text() };
  }

  holds(refreshToken: string): boolean {
    return this.#refreshTokens.has(refreshToken);
  }

  #reply(path: string, fields: Record<string, string>): { status: number; body: string } {
    if (path.endsWith('/revoke')) {
      const known = this.#refreshTokens.delete(fields.token ?? '');
      return { status: known ? 200 : 400, body: '{}' };
    }
    const isKnown = fields.client_id === this.clientId;
    const isGranted = fields.grant_type === 'refresh_token' ? this.#isHeld(fields) : this.#redeems(path, fields);
    if (!isKnown || !isGranted) return { status: 400, body: JSON.stringify({ error: 'invalid_grant' }) };
    return { status: 200, body: JSON.stringify({ ...this.#grant(fields), ...this.answer }) };
  }

  #isHeld({ refresh_token = '' }: Record<string, string>): boolean {
    return this.#refreshTokens.has(refresh_token);
  }

  #redeems(path: string, { code = '', redirect_uri, code_verifier = '' }: Record<string, string>): boolean {
    const challenge = createHash('sha256').update(code_verifier).digest('base64url');
    const isMeant = path === this.page?.tokenPath && redirect_uri === this.page.redirectUri;
    return isMeant && challenge === this.page?.challenge && this.#codes.delete(code);
  }

  #grant(fields: Record<string, string>): Record<string, unknown> {
    const number = ++this.#count;
    const key = { access_token: `key-${number}`, expires_in: 3600 };
    if (fields.grant_type === 'refresh_token') return key;
    const refreshToken = `refresh-${number}`;
    this.#refreshTokens.add(refreshToken);
    const claims = { aud: this.clientId, nonce: this.page?.nonce, ...this.claims };
    const idToken = ['e30', Buffer.from(JSON.stringify(claims)).toString('base64url'), 'unsigned'].join('.');
    return { ...key, refresh_token: refreshToken, id_token: idToken, scope: this.page?.query.get('scope') };
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.close();
    this.#server.closeAllConnections();
    await once(this.#server, 'close');
  }
}

/** Google's sign-in as the program uses it, at a provider on loopback where this person has an account. */
export function googleAt(fake: FakeIdentity, email: string): GoogleSignIn {
  const client = { clientId: fake.clientId, clientSecret: 'secret', tokenUrl: `${fake.url}/token` };
  fake.claims = { iss: gsignin.ISSUERS[0], email, email_verified: true };
  return {
    signIn: (ask) => gsignin.signIn({ ...client, ...ask, authUrl: `${fake.url}/auth`, openPage: fake.openPage }),
    renew: (ask) => gsignin.renew({ ...client, ...ask }),
    revoke: (ask) => gsignin.revoke({ ...ask, revokeUrl: `${fake.url}/revoke` }),
  };
}
