/*
 * Adds a mailbox through a provider's sign-in page, or signs an existing one in again. Both ways
 * run through the same steps: signInAt opens the page and checks the grant, prove opens the inbox
 * with the new access token, and keepGrant stores the refresh token and holds the key. Only what
 * surrounds these steps differs: adding creates the account in between, while signing in again
 * updates its directory if that changed.
 */
import { ImapError, refused } from '../../sync/refusals.ts';
import type { SignInGrant } from '../sign-in/browser-signin.ts';
import { SAY } from '../sign-in/mssignin.ts';
import { addAccount, type CredentialChanged, type MailboxAdded } from './accounts.ts';
import { configOf, requireAccount, saveConfig } from './config.ts';
import { connectWithKey, proveInbox, providerServer } from './connect.ts';
import type { Mailbox } from './index.ts';
import { keepCredential, keysOf, NOT_READY, type ProviderName } from './keys.ts';
import { signInMended } from './mended.ts';
import { PERSONAL_MICROSOFT, serversFor } from './providers.ts';

// Adding and mending mailboxes that sign in on Google's or Microsoft's own page. Nothing is stored before the new key
// has opened the inbox.

export function addGoogle(mailbox: Mailbox, { email }: { email: string }): Promise<MailboxAdded> {
  return addSignedIn(mailbox, 'google', email.trim());
}

export function addMicrosoft(mailbox: Mailbox, { email }: { email: string }): Promise<MailboxAdded> {
  return addSignedIn(mailbox, 'microsoft', email.trim());
}

async function addSignedIn(mailbox: Mailbox, provider: ProviderName, email: string): Promise<MailboxAdded> {
  if (email === '') throw refused('MISSING', 'Please enter your email address.');
  // Throws for an address that is here already, before anybody is sent to a page.
  mailbox.store.refuseHeldAccount(email);
  const work = provider === 'microsoft' && isCompany(email);
  const servers = serversFor(provider, work);
  const grant = await signInAt(mailbox, provider, { email, work });
  await prove(mailbox, provider, grant, { host: servers.host, port: servers.port, user: email, email, work });
  // Spreading false adds nothing, so a Google or personal Microsoft mailbox gets no msTenant at
  // all.
  const id = addAccount(mailbox, email, { ...servers, auth: provider, ...(work && { msTenant: grant.tenant }) });
  return { id, email, host: servers.host, ...keepGrant(mailbox, id, provider, grant) };
}

/** Replaces the credential and nothing else: mail and settings stay. */
export async function signInAgain(mailbox: Mailbox, accountId: number): Promise<CredentialChanged> {
  const { email } = requireAccount(mailbox, accountId);
  const config = configOf(mailbox, accountId);
  const provider = config.auth;
  if (!provider) throw refused('NOT_MICROSOFT', 'This mailbox signs in with a password, not with Microsoft.');
  // A stored directory counts too, so a mailbox added as a company's stays one whatever its
  // address looks like.
  const work = provider === 'microsoft' && (Boolean(config.msTenant) || isCompany(email));
  const grant = await signInAt(mailbox, provider, { email, work });
  const server = providerServer(provider, config);
  await prove(mailbox, provider, grant, { ...server, user: config.user || email, email, work });
  if (work && grant.tenant !== config.msTenant) {
    // Read again: the settings may have been changed while the page was open.
    saveConfig(mailbox, accountId, { ...configOf(mailbox, accountId), msTenant: grant.tenant });
  }
  const kept = keepGrant(mailbox, accountId, provider, grant);
  signInMended(mailbox, accountId);
  return { id: accountId, email, ...kept };
}

const isCompany = (email: string): boolean => !PERSONAL_MICROSOFT.test(email);

async function signInAt(
  mailbox: Mailbox,
  provider: ProviderName,
  { email, work }: { email: string; work: boolean },
): Promise<SignInGrant> {
  const signIn = mailbox[provider];
  if (!signIn) throw new ImapError(NOT_READY[provider]);
  const grant = await signIn.signIn({ loginHint: email, ...(work && { work }) });
  // Google's answer is compared at once. A different Microsoft address is let through here, and
  // matters only if the inbox then refuses to open.
  if (provider === 'google' && isOther(grant.address, email)) {
    throw wrongAccount('G_WRONG_ACCOUNT', 'Google', grant.address, email.toLowerCase());
  }
  // A company's directory is saved with the account and sent along with renewals, so a grant
  // without one is turned down before the inbox is tried.
  if (work && !grant.tenant) throw new ImapError(SAY.BAD_ANSWER);
  return grant;
}

async function prove(
  mailbox: Mailbox,
  provider: ProviderName,
  { accessToken, address }: SignInGrant,
  { email, ...to }: { host: string; port: number; user: string; email: string; work: boolean },
): Promise<void> {
  try {
    await proveInbox(connectWithKey(mailbox, provider, { ...to, accessToken }));
  } catch (failure) {
    // Any other failure, such as a lost connection, has no code in the list below and is passed on
    // as it came.
    const code = failure instanceof ImapError ? failure.code : '';
    // Else the person would be sent to mend an account that was never the trouble.
    if (isOther(address, email) && ['AUTH_MICROSOFT_REFUSED', 'MS_NOT_CONNECTED'].includes(code)) {
      throw wrongAccount('MS_WRONG_ACCOUNT', 'Microsoft', address, email, failure);
    }
    throw failure;
  }
}

const isOther = (picked: string, typed: string): boolean =>
  picked.trim() !== '' && picked.trim().toLowerCase() !== typed.trim().toLowerCase();

function wrongAccount(code: string, provider: string, address: string, typed: string, failure?: unknown): ImapError {
  const picked = address.trim().toLowerCase();
  const message = `${provider} signed you in as ${picked}, not ${typed}. Add ${picked} instead, or sign in again and pick ${typed}.`;
  return new ImapError({ code, message }, failure);
}

function keepGrant(mailbox: Mailbox, accountId: number, provider: ProviderName, grant: SignInGrant) {
  const kept = keepCredential(mailbox, accountId, provider, grant.refreshToken);
  // Holding the whole grant lets the next connection use the key just proved, without a renewal.
  // After signing in again it also takes the place of the older key.
  keysOf(mailbox, provider).hold(accountId, grant);
  return kept;
}
