import { MICROSOFT_AUTHORITY, MICROSOFT_LOGIN, MICROSOFT_WORK_AUTHORITY } from '../config.ts';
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
import { addressIn, askToken, claimsFor, keyFrom, textIn } from './token-endpoint.ts';

export const LOGIN = MICROSOFT_LOGIN;
/** The directory that every personal account signs in to. */
export const PERSONAL_TENANT = '9188040d-6c67-4c5b-b112-36a304b66dad';
export const ISSUER = `${LOGIN}/${PERSONAL_TENANT}/v2.0`;
/** Microsoft's own blank page, where a company's IT lands after approving the program. */
const APPROVED_PAGE = `${LOGIN}/common/oauth2/nativeclient`;

const MAIL_SCOPES = 'https://outlook.office.com/IMAP.AccessAsUser.All https://outlook.office.com/SMTP.Send';
/** Without "offline_access" there is no refresh token. */
const RENEW_SCOPES = `offline_access ${MAIL_SCOPES}`;
const SIGN_IN_SCOPES = `openid profile email ${RENEW_SCOPES}`;

/** Nothing else is ever built into an address. */
const TENANT_ID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;

export const SAY = {
  NOT_READY: {
    code: 'MS_NOT_READY',
    message:
      'Sign in with Microsoft is not switched on in this copy of Mail yet, and Hotmail and Outlook.com cannot be opened any other way.',
  },
  CANCELLED: { code: 'MS_CANCELLED', message: 'Signing in to Microsoft was stopped. Nothing was saved.' },
  TIMED_OUT: {
    code: 'MS_TIMED_OUT',
    message:
      "Microsoft's sign-in page was not finished within five minutes, so Mail stopped waiting. Nothing was saved — press Sign in with Microsoft to try again.",
  },
  TIMED_OUT_WORK: {
    code: 'MS_TIMED_OUT',
    message:
      "Microsoft's sign-in page was not finished within five minutes, so Mail stopped waiting. If it said your company has to approve Mail first, send whoever looks after your IT the approval link. Nothing was saved.",
  },
  DECLINED: {
    code: 'MS_DECLINED',
    message: "You chose not to let Mail into this mailbox on Microsoft's page. Nothing was saved.",
  },
  DECLINED_WORK: {
    code: 'MS_DECLINED',
    message:
      'Microsoft did not let Mail into this mailbox. If its page said your company has to approve Mail first, send whoever looks after your IT the approval link. Nothing was saved.',
  },
  NEEDS_ADMIN: {
    code: 'MS_NEEDS_ADMIN',
    message:
      'Your company has to approve Veltrane Mail before anyone there can use it, and only its IT can do that. Send whoever looks after your IT the approval link — they sign in with their admin account and approve it for everyone. Then press Sign in with Microsoft again. Nothing was saved.',
  },
  NO_BROWSER: {
    code: 'MS_NO_BROWSER',
    message: "Mail could not open your web browser for Microsoft's sign-in page. Nothing was saved.",
  },
  OFFLINE: {
    code: 'MS_OFFLINE',
    message: 'Mail could not reach Microsoft. Check the internet connection and try again.',
  },
  SIGN_IN_AGAIN: {
    code: 'MS_SIGN_IN_AGAIN',
    message:
      "Microsoft has ended Mail's sign-in for this mailbox — it does that when the Microsoft password changes, or when Mail is removed from the account. Sign in again; your messages stay where they are.",
  },
  TRY_LATER: { code: 'MS_TRY_LATER', message: "Microsoft's sign-in is busy for a moment. Mail will try again." },
  BAD_ANSWER: {
    code: 'MS_BAD_ANSWER',
    message: "Microsoft's answer did not check out, so Mail did not keep it. Nothing was saved.",
  },
  REFUSED_MAIL: {
    code: 'MS_REFUSED_MAIL',
    message: "Microsoft refused Mail's request (<name>). This is a fault in Mail, not in your account.",
  },
} satisfies Record<string, Said>;

const MICROSOFT: Provider = {
  name: 'Microsoft',
  say: SAY,
  signInAgainErrors: new Set(['invalid_grant', 'interaction_required', 'consent_required']),
  passingErrors: new Set(['temporarily_unavailable', 'server_error']),
};

const waiting = new WaitingSignIn(SAY.CANCELLED);

interface MicrosoftSignInAsk extends SignInAsk {
  authority?: string;
  /** A company's account instead of a personal one. */
  work?: boolean;
}

export async function signIn(ask: MicrosoftSignInAsk): Promise<SignInGrant> {
  const { clientId, loginHint, openPage, work = false, fetchImpl = fetch, now = Date.now } = ask;
  const authority = ask.authority || (work ? MICROSOFT_WORK_AUTHORITY : MICROSOFT_AUTHORITY);
  if (clientId === '') throw new SignInError(SAY.NOT_READY);
  const { fields, nonce } = await waiting.askInBrowser({
    provider: MICROSOFT,
    // Microsoft ignores the port of this name alone, so one registered address fits every sign-in.
    hostName: 'localhost',
    timeoutMs: ask.timeoutMs,
    timedOut: work ? withApprovalLink(SAY.TIMED_OUT_WORK, clientId) : SAY.TIMED_OUT,
    pageError: (error, description) => pageError(error, description, { work, clientId }),
    clientId,
    loginHint,
    openPage,
    page: `${authority}/oauth2/v2.0/authorize`,
    // Without the prompt, a browser that is signed in to another account would sign that one in without asking.
    query: { scope: SIGN_IN_SCOPES, response_mode: 'query', prompt: 'select_account' },
  });
  const answer = await askToken(MICROSOFT, {
    url: `${authority}/oauth2/v2.0/token`,
    fetchImpl,
    fields: { ...fields, scope: SIGN_IN_SCOPES },
  });
  const key = keyFrom(answer, now(), '');
  const account = pickedAccount(textIn(answer, 'id_token'), { clientId, nonce, now: now() }, work);
  if (key.refreshToken === '' || !account) throw new SignInError(SAY.BAD_ANSWER);
  return { ...key, ...account };
}

/** False when no sign-in was waiting. */
export const cancel = (): boolean => waiting.cancel();

/** Microsoft's words for a company that has to approve the program first. */
const NEEDS_APPROVAL = /AADSTS(?:90094|90093|900941|900981)(?!\d)/;

export function pageError(error: string, description: string, { work, clientId }: { work: boolean; clientId: string }) {
  if (work && NEEDS_APPROVAL.test(description)) return withApprovalLink(SAY.NEEDS_ADMIN, clientId);
  // A person who said no and one who asked their IT and went back look alike.
  if (error === 'access_denied') return work ? withApprovalLink(SAY.DECLINED_WORK, clientId) : SAY.DECLINED;
  return pageFailed(MICROSOFT, 'MS_PAGE_FAILED', description);
}

function withApprovalLink({ code, message }: Said, clientId: string): Said {
  const link = adminConsentUrl(clientId);
  return { code, message: link === '' ? message : `${message} The approval link: ${link}` };
}

/** Where a company's IT approves the program for everyone there; empty in a copy that Microsoft does not know. */
export function adminConsentUrl(clientId: string): string {
  if (clientId === '') return '';
  const query = new URLSearchParams({ client_id: clientId, scope: SIGN_IN_SCOPES, redirect_uri: APPROVED_PAGE });
  return `${MICROSOFT_WORK_AUTHORITY}/v2.0/adminconsent?${query}`;
}

/** Null when the account is not of the kind that was asked for. */
function pickedAccount(idToken: string, meant: Parameters<typeof claimsFor>[0], work: boolean) {
  const claims = claimsFor(meant, idToken);
  if (!claims) return null;
  const tenant = textIn(claims, 'tid');
  const isPersonal = tenant === PERSONAL_TENANT;
  const isWork = TENANT_ID.test(tenant) && tenant.toLowerCase() !== PERSONAL_TENANT;
  if (!(work ? isWork : isPersonal) || claims.get('iss') !== `${LOGIN}/${tenant}/v2.0`) return null;
  return {
    address: addressIn(textIn(claims, 'email') || textIn(claims, 'preferred_username')),
    tenant: tenant.toLowerCase(),
  };
}

export async function renew(ask: RenewalAsk & { authority?: string }): Promise<KeyRenewal> {
  const { clientId, authority = MICROSOFT_AUTHORITY, refreshToken, fetchImpl = fetch, now = Date.now } = ask;
  if (clientId === '') throw new SignInError(SAY.NOT_READY);
  if (refreshToken === '') throw new SignInError(SAY.SIGN_IN_AGAIN);
  const answer = await askToken(MICROSOFT, {
    url: `${authority}/oauth2/v2.0/token`,
    fetchImpl,
    fields: {
      client_id: clientId,
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      scope: RENEW_SCOPES,
    },
  });
  return keyFrom(answer, now(), refreshToken);
}

/** A company's keys are renewed at its own directory. */
export function tenantAuthority(tenant: string, login: string = LOGIN): string {
  if (!TENANT_ID.test(tenant)) throw new SignInError(SAY.SIGN_IN_AGAIN);
  return `${login}/${tenant}`;
}
