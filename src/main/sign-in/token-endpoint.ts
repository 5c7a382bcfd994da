import { type KeyRenewal, type Provider, type Said, SignInError } from './browser-signin.ts';

/** From asking an endpoint until its answer has been read. */
const ASK_MS = 20_000;
const SHORTEST_KEY_S = 60;
const USUAL_KEY_S = 3600;
/** For a clock that is a little out. */
const CLOCK_SLACK_MS = 5 * 60_000;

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
