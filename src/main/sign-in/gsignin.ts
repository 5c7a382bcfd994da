/*
 * Signs a person in to Google through their browser, renews the access key later and hands the
 * refresh token back. A sign-in waits for the browser's answer, exchanges it at the token
 * endpoint, and returns a grant only when the mail scope, the id token and the refresh token all
 * check out. Renewal needs no browser, just the stored refresh token. Both report failures as a
 * SignInError worded from one table, while revocation answers with a boolean. All sign-ins share
 * one waiting slot, so a newer one stops the older.
 */
import { pageFailed, WaitingSignIn } from './browser-page.ts';
import {
  type KeyRenewal,
  type Provider,
  type RenewalAsk,
  type Said,
  type SignInAsk,
  SignInError,
  type SignInGrant,
} from './browser-signin.ts';
import { addressIn, askToken, claimsFor, keyFrom, postForm, textIn } from './token-endpoint.ts';

/**
 * The default addresses; each call can name others, which is how the tests reach their own server.
 */
export const AUTH_URL = 'https://accounts.google.com/o/oauth2/v2/auth';
export const TOKEN_URL = 'https://oauth2.googleapis.com/token';
export const REVOKE_URL = 'https://oauth2.googleapis.com/revoke';
/**
 * The issuer may stand in the id token with or without its scheme, and pickedAddress accepts
 * exactly these two spellings.
 */
export const ISSUERS: readonly string[] = ['https://accounts.google.com', 'accounts.google.com'];
/** The one scope that Google's mail servers accept; no narrower one opens a mailbox. */
export const MAIL_SCOPE = 'https://mail.google.com/';
/**
 * "openid" brings the id token and "email" the address claims in it; signIn cannot finish without
 * both.
 */
const SIGN_IN_SCOPES = ['openid', 'email', MAIL_SCOPE].join(' ');

/**
 * The codes are what callers can tell endings apart by; the messages are for the person. In
 * REFUSED_MAIL, "<name>" is a placeholder that token-endpoint.ts replaces with Google's error
 * name, cut down to letters and underscores, so it has to stay in the text.
 */
export const SAY = {
  NOT_READY: { code: 'G_NOT_READY', message: 'Sign in with Google is not switched on in this copy of Mail yet.' },
  CANCELLED: { code: 'G_CANCELLED', message: 'Signing in to Google was stopped. Nothing was saved.' },
  TIMED_OUT: {
    code: 'G_TIMED_OUT',
    message:
      "Google's sign-in page was not finished within five minutes, so Mail stopped waiting. Nothing was saved — press Sign in with Google to try again.",
  },
  DECLINED: {
    code: 'G_DECLINED',
    message: "You chose not to let Mail into this mailbox on Google's page. Nothing was saved.",
  },
  MAIL_UNTICKED: {
    code: 'G_MAIL_UNTICKED',
    message:
      "Google's page asks whether Mail may read and send your Gmail, and that box was not ticked — without it Mail cannot open the mailbox. Press Sign in with Google again and tick it. Nothing was saved.",
  },
  NO_BROWSER: {
    code: 'G_NO_BROWSER',
    message: "Mail could not open your web browser for Google's sign-in page. Nothing was saved.",
  },
  OFFLINE: {
    code: 'G_OFFLINE',
    message: 'Mail could not reach Google. Check the internet connection and try again.',
  },
  SIGN_IN_AGAIN: {
    code: 'G_SIGN_IN_AGAIN',
    message:
      "Google has ended Mail's sign-in for this mailbox — it does that when your Google password changes, when Mail is removed from your Google account, or after six months unused. Sign in again; your messages stay where they are.",
  },
  TRY_LATER: { code: 'G_TRY_LATER', message: "Google's sign-in is busy for a moment. Mail will try again." },
  BAD_ANSWER: {
    code: 'G_BAD_ANSWER',
    message: "Google's answer did not check out, so Mail did not keep it. Nothing was saved.",
  },
  ADMIN_BLOCKED: {
    code: 'G_ADMIN_BLOCKED',
    message:
      "Your company's Google admin has blocked Veltrane Mail. Ask whoever looks after your Google Workspace to allow it: Admin console › Security › Access and data control › API controls › Manage third-party app access. Nothing was saved.",
  },
  REFUSED_MAIL: {
    code: 'G_REFUSED_MAIL',
    message: "Google refused Mail's request (<name>). This is a fault in Mail, not in your account.",
  },
} satisfies Record<string, Said>;

/**
 * Sorts the error names of the token endpoint. The first set needs the person again and is checked
 * first; the second means try later whatever the status, so a 400 with "temporarily_unavailable"
 * still counts as passing. Other names fall back on the status.
 */
const GOOGLE: Provider = {
  name: 'Google',
  say: SAY,
  signInAgainErrors: new Set(['invalid_grant']),
  passingErrors: new Set(['temporarily_unavailable', 'server_error', 'internal_failure']),
};

/**
 * One for the whole module: this is how cancel() finds the sign-in that waits, and how a second
 * signIn ends the first with G_CANCELLED.
 */
const waiting = new WaitingSignIn(SAY.CANCELLED);

/** Google asks for the secret even of a desktop program, where it cannot be one. */
export interface GoogleClient {
  clientId: string;
  clientSecret: string;
}

interface GoogleSignInAsk extends GoogleClient, SignInAsk {
  authUrl?: string;
  tokenUrl?: string;
}

/**
 * The steps build on each other: the browser step yields the form fields and the nonce, the fields
 * buy the token answer, and the nonce then ties the id token in that answer to this very sign-in.
 * Nothing is returned until every check has passed.
 */
export async function signIn(ask: GoogleSignInAsk): Promise<SignInGrant> {
  const { clientId, clientSecret, loginHint, openPage, fetchImpl = fetch, now = Date.now } = ask;
  // Checked before the browser opens, so nobody fills in a page whose answer could not be used.
  if (clientId === '' || clientSecret === '') throw new SignInError(SAY.NOT_READY);
  const { fields, nonce } = await waiting.askInBrowser({
    provider: GOOGLE,
    hostName: '127.0.0.1',
    timeoutMs: ask.timeoutMs,
    timedOut: SAY.TIMED_OUT,
    pageError,
    clientId,
    loginHint,
    openPage,
    page: ask.authUrl ?? AUTH_URL,
    // Offline access and consent are both needed for a refresh token: without consent, signing in again brings none.
    query: { scope: SIGN_IN_SCOPES, access_type: 'offline', prompt: 'consent select_account' },
  });
  // The browser step supplies the other fields of the exchange; the secret joins them here and is
  // not passed to the page step.
  const answer = await askToken(GOOGLE, {
    url: ask.tokenUrl ?? TOKEN_URL,
    fetchImpl,
    fields: { ...fields, client_secret: clientSecret },
  });
  // Comes before the other checks so that an unticked box gets its own advice instead of a general
  // bad answer. An answer with no scope at all ends here too, because textIn gives '' for it.
  if (!grantsMail(textIn(answer, 'scope'))) throw new SignInError(SAY.MAIL_UNTICKED);
  // There is no older refresh token to fall back on, so '' is passed and a missing one stays
  // visible to the check below.
  const key = keyFrom(answer, now(), '');
  const address = pickedAddress(textIn(answer, 'id_token'), { clientId, nonce, now: now() });
  if (key.refreshToken === '' || address === '') throw new SignInError(SAY.BAD_ANSWER);
  return { ...key, address };
}

/** False when no sign-in was waiting. */
export const cancel = (): boolean => waiting.cancel();

/**
 * Covers errors the page sends back, not those of the token endpoint. Two get words of their own;
 * any other is told with the page's description under G_PAGE_FAILED.
 */
function pageError(error: string, description: string): Said {
  if (error === 'access_denied') return SAY.DECLINED;
  if (error === 'admin_policy_enforced') return SAY.ADMIN_BLOCKED;
  return pageFailed(GOOGLE, 'G_PAGE_FAILED', description);
}

/** The person can leave the mail box unticked on Google's page. */
const grantsMail = (scopes: string): boolean => scopes.split(/\s+/).includes(MAIL_SCOPE);

/**
 * Gives '' for every doubt: a token not meant for this sign-in or expired, a foreign issuer, an
 * unverified or malformed address. signIn turns that into G_BAD_ANSWER.
 */
function pickedAddress(idToken: string, meant: Parameters<typeof claimsFor>[0]): string {
  const claims = claimsFor(meant, idToken);
  if (!claims || !ISSUERS.includes(textIn(claims, 'iss'))) return '';
  // The claim may come as a boolean or as the text 'true'; anything else, a missing claim
  // included, counts as unverified.
  const verified = claims.get('email_verified');
  return verified === true || verified === 'true' ? addressIn(textIn(claims, 'email')) : '';
}

interface GoogleRenewalAsk extends GoogleClient, RenewalAsk {
  tokenUrl?: string;
}

/**
 * Trades the stored refresh token for a new access key. The caller has to keep the refresh token
 * from the result, since it is a new one whenever Google sends one.
 */
export async function renew(ask: GoogleRenewalAsk): Promise<KeyRenewal> {
  const { clientId, clientSecret, refreshToken, fetchImpl = fetch, now = Date.now, tokenUrl = TOKEN_URL } = ask;
  if (clientId === '' || clientSecret === '') throw new SignInError(SAY.NOT_READY);
  // With no token to send, asking is pointless; only a new sign-in helps.
  if (refreshToken === '') throw new SignInError(SAY.SIGN_IN_AGAIN);
  const answer = await askToken(GOOGLE, {
    url: tokenUrl,
    fetchImpl,
    fields: {
      client_id: clientId,
      client_secret: clientSecret,
      refresh_token: refreshToken,
      grant_type: 'refresh_token',
    },
  });
  // Softer than in signIn: a renewal that names no scope is accepted, and only a list that lacks
  // the mail scope sends the person back to sign in.
  const scopes = textIn(answer, 'scope');
  if (scopes !== '' && !grantsMail(scopes)) throw new SignInError(SAY.SIGN_IN_AGAIN);
  return keyFrom(answer, now(), refreshToken);
}

/** Hands a refresh token back. Answers whether Google took it and never fails: a removal does not wait for Google. */
export async function revoke(ask: {
  token: string;
  fetchImpl?: typeof fetch;
  timeoutMs?: number;
  revokeUrl?: string;
}): Promise<boolean> {
  const { token, fetchImpl = fetch, timeoutMs, revokeUrl = REVOKE_URL } = ask;
  // An empty token makes no request and counts as not taken.
  if (token === '') return false;
  try {
    // An undefined timeoutMs falls back to postForm's own 20 seconds. A refusal by status arrives
    // here as ok = false, while a lost connection, a timeout or a redirect throws and is caught
    // below.
    const { ok } = await postForm({ url: revokeUrl, fields: { token }, fetchImpl, timeoutMs });
    return ok;
  } catch {
    return false;
  }
}
