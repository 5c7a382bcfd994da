import type { ConnectDetails, ImapSession } from '../../sync/imap.ts';
import { ImapError, looksLikeAppPassword, refused } from '../../sync/refusals.ts';
import { configOf, type PlainConfig, requireAccount } from './config.ts';
import type { Mailbox } from './index.ts';
import { accessToken, credentialOf, keysOf, type ProviderName } from './keys.ts';
import { serversFor } from './providers.ts';

export const TLS_PORT = 993;

/** TLS from the first byte; else the connection must be upgraded before anybody signs in. */
export function secureFor(port: number, tls: string | null | undefined): boolean {
  if (tls === 'tls') return true;
  if (tls === 'starttls') return false;
  return port === TLS_PORT;
}

/**
 * Google and Yahoo print an app password as four groups of four letters, and it works without the spaces only. An
 * ordinary password never works there in a mail program, so none can be spoilt by this.
 */
export function asPrinted(password: string, host: string): string {
  const isPrinted = /google|gmail|yahoo/i.test(host) && looksLikeAppPassword(password);
  return isPrinted ? password.replace(/\s/g, '') : password;
}

/** Always a new connection. */
export async function connectReal(details: ConnectDetails): Promise<ImapSession> {
  // Loaded with the first connection: the window is then on the screen.
  const { ImapClient } = await import('../../sync/imap.ts');
  const client = new ImapClient({ ...details, secure: details.secure ?? details.port === TLS_PORT });
  await client.connect();
  return client;
}

/** Proof that a credential or a server setting works: it signs in and opens the inbox. */
export async function proveInbox(connecting: Promise<ImapSession>): Promise<void> {
  const client = await connecting;
  try {
    await client.openFolder('INBOX');
  } finally {
    await client.close().catch(() => {});
  }
}

/** A signed-in connection to a mailbox's own server. */
export function openImap(mailbox: Mailbox, accountId: number): Promise<ImapSession> {
  const { email } = requireAccount(mailbox, accountId);
  const config = configOf(mailbox, accountId);
  const user = config.user || email;
  if (config.auth) {
    const { host, port } = providerServer(config.auth, config);
    return connectWithKey(mailbox, config.auth, { accountId, host, port, user, work: Boolean(config.msTenant) });
  }
  const pass = credentialOf(mailbox, accountId, 'password');
  if (pass === null) {
    throw refused('NO_PASSWORD', 'We do not have a saved password for this mailbox. Please add it again.');
  }
  const port = config.port || TLS_PORT;
  return mailbox.connect({ host: config.host ?? '', port, secure: secureFor(port, config.tls), user, pass });
}

/** A connection of its own for long work, which no deed of the person waits for. Closed whatever becomes of it. */
export async function withImap<Answer>(
  mailbox: Mailbox,
  accountId: number,
  work: (client: ImapSession) => Promise<Answer>,
): Promise<Answer> {
  const client = await openImap(mailbox, accountId);
  try {
    return await work(client);
  } finally {
    await client.close().catch(() => {});
  }
}

/** Where a mailbox signed in with a provider is read: what is saved, else the provider's own server. */
export function providerServer(provider: ProviderName, { host, port }: PlainConfig): { host: string; port: number } {
  const own = serversFor(provider, false);
  return { host: host || own.host, port: port || own.port };
}

/** Connections in all while a provider refuses at random or its key has just ended. */
export const MS_TRIES = 5;
/** About six seconds over all tries. */
export const msPause = (attempt: number): Promise<void> => new Promise((done) => setTimeout(done, 600 * attempt));

interface KeyConnection {
  host: string;
  port: number;
  user: string;
  /** A company mailbox on Microsoft 365. */
  work: boolean;
}

/** Signs in with the mailbox's own key, or with one in hand from a sign-in just made. */
export async function connectWithKey(
  mailbox: Mailbox,
  provider: ProviderName,
  { host, port, user, work, ...by }: KeyConnection & ({ accountId: number } | { accessToken: string }),
): Promise<ImapSession> {
  const refusedKey = provider === 'google' ? 'AUTH_GOOGLE_REFUSED' : 'AUTH_MICROSOFT_REFUSED';
  let renewed = false;
  for (let attempt = 1; ; attempt += 1) {
    const key = 'accessToken' in by ? by.accessToken : await accessToken(mailbox, by.accountId, provider);
    try {
      return await mailbox.connect({ host, port, secure: true, user, accessToken: key, ...(work && { msWork: true }) });
    } catch (failure) {
      const code = failure instanceof ImapError ? failure.code : null;
      if (attempt === MS_TRIES) throw failure;
      if (code === refusedKey && 'accountId' in by && !renewed) {
        // A provider may end a key before its hour is up.
        renewed = true;
        keysOf(mailbox, provider).drop(by.accountId, key);
      } else if (code === 'MS_NOT_CONNECTED') {
        // Microsoft answers so at random, depending on which of its machines a connection lands.
        await mailbox.msWait(attempt);
      } else {
        throw failure;
      }
    }
  }
}
