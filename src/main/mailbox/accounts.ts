/*
 * Lists the saved mailboxes and adds or changes them. Adding one, replacing its password and
 * changing its servers share one order: the input becomes a config, a connection built from it has
 * to pass the server's test, and the store is written after that, so a refused attempt leaves the
 * saved state alone. configFrom leaves out a user name that equals the address, and imapServer
 * puts it back. Mailboxes with config.auth set use an access token in place of a password, and
 * updateServers holds them to their provider's servers.
 */
import type {
  CredentialChanged,
  MailboxAdded,
  MailboxRecord,
  NewMailbox,
  SavedServers,
} from '../../bridge/operations/mailboxes.ts';
import { guessSmtp, SmtpClient } from '../../send/smtp.ts';
import { refused } from '../../sync/refusals.ts';
import { type Account, configOf, type PlainConfig, requireAccount, saveConfig } from './config.ts';
import { asPrinted, proveInbox, secureFor, TLS_PORT } from './connect.ts';
import type { Mailbox } from './index.ts';
import { accessToken, credentialOf, holdsCredential, keepCredential, type ProviderName } from './keys.ts';
import { signInMended } from './mended.ts';
import { guessSettings, KEY_HOSTS, serversFor } from './providers.ts';

export type { CredentialChanged, MailboxAdded, MailboxRecord, NewMailbox, SavedServers };

/** An absent field keeps what is saved; an empty one goes back to its default. */
export interface ServerSettings {
  /**
   * In updateServers null counts as absent too, because the merge uses ??. An empty string or a
   * port of 0 survives that merge, and configFrom then drops it or puts the default in its place.
   */
  host?: string | null;
  port?: number | null;
  user?: string | null;
  smtpHost?: string | null;
  smtpPort?: number | null;
  tls?: string | null;
}

export function list(mailbox: Mailbox): MailboxRecord[] {
  // Checks of the running program keep made-up mailboxes under this name.
  const accounts = mailbox.store
    .sql("SELECT id, email FROM accounts WHERE email NOT LIKE '%@localhost' ORDER BY id")
    .all() as Account[];
  return accounts.map((account) => recordOf(mailbox, account));
}

function recordOf(mailbox: Mailbox, { id, email }: Account): MailboxRecord {
  const config = configOf(mailbox, id);
  const guessed = guessSmtp(config.host ?? '');
  // The || turns an empty string or a port of 0 into null or the default, which ?? would let
  // through.
  return {
    id,
    email,
    host: config.host || null,
    port: config.port || TLS_PORT,
    user: config.user || null,
    smtpHost: config.smtpHost || null,
    smtpPort: config.smtpPort || null,
    guessedSmtpHost: guessed.host || null,
    guessedSmtpPort: guessed.port,
    hasPassword: holdsCredential(mailbox, id, config.auth ?? 'password'),
    signIn: config.auth ?? null,
    passwordSessionOnly: mailbox.sessionOnly.has(id),
    messages: Number(mailbox.store.sql('SELECT COUNT(*) FROM messages WHERE account_id = ?').pluck().get(id)),
    lastFetch: mailbox.lastFetches.get(id) ?? null,
    identities: mailbox.identities(id),
  };
}

/** Writes nothing until the server has signed the person in and opened the inbox. */
export async function add(mailbox: Mailbox, details: NewMailbox): Promise<MailboxAdded> {
  const email = details.email.trim();
  // The password is compared untrimmed, so one made of spaces counts as entered, while an email of
  // spaces does not.
  if (email === '' || details.password === '') throw refused('MISSING', 'Please enter your email and password.');
  const host = details.host?.trim() || guessSettings(email).host;
  if (host === '') {
    throw refused('NO_HOST', 'We could not work out your mail server from that address. Please enter it.');
  }
  const config = configFrom(email, { ...details, host });
  // Needs the host, so it comes after the guess. The same converted value is tested and kept;
  // keeping details.password instead could store something that the server was never asked about.
  const password = asPrinted(details.password, host);
  await proveInbox(mailbox.connect({ ...imapServer(config, email), pass: password }));
  const id = addAccount(mailbox, email, config);
  // The credential is filed under the id of the new row, so it can only be kept once addAccount
  // has returned.
  return { id, email, host, ...keepCredential(mailbox, id, 'password', password) };
}

/** Called once the mailbox has been proved. Its row never stands without its servers, or nobody could mend it. */
export function addAccount(mailbox: Mailbox, email: string, config: PlainConfig): number {
  return mailbox.store.transaction(() => {
    const id = mailbox.store.addAccount(email);
    saveConfig(mailbox, id, config);
    return id;
  });
}

/** What is worth keeping of a form: nothing that could be worked out again. */
function configFrom(email: string, form: ServerSettings): PlainConfig & { host: string; port: number } {
  const user = form.user?.trim();
  const smtpHost = form.smtpHost?.trim();
  // Number(null) is 0 and Number(undefined) is NaN. Neither is greater than 0, so a missing port
  // is left out, and a port without an SMTP host is left out as well.
  const smtpPort = Number(form.smtpPort);
  return {
    host: form.host?.trim() ?? '',
    port: Number(form.port) || TLS_PORT,
    ...(user && user !== email && { user }),
    ...(smtpHost && { smtpHost, ...(smtpPort > 0 && { smtpPort }) }),
    ...((form.tls === 'tls' || form.tls === 'starttls') && { tls: form.tls }),
  };
}

/**
 * Fills in what a saved config may lack: the default port, and the address as user name. Whether
 * the connection is secure is decided from the final port together with the tls choice.
 */
function imapServer(config: PlainConfig & { host: string }, email: string) {
  const port = config.port || TLS_PORT;
  return { host: config.host, port, secure: secureFor(port, config.tls), user: config.user || email };
}

/** Replaces one secret, after it has signed in. The old one stays in force until then. */
export async function changePassword(mailbox: Mailbox, accountId: number, typed: string): Promise<CredentialChanged> {
  const { email } = requireAccount(mailbox, accountId);
  const config = configOf(mailbox, accountId);
  // Comes before any connection: a mailbox with a provider sign-in has no use for a typed
  // password.
  if (config.auth) throw SIGNS_IN_ELSEWHERE[config.auth]();
  if (typed === '') throw refused('MISSING', 'Please enter the password.');
  // Unlike add, this makes no guess from the address. The password is tried against the saved
  // server, with the saved port, tls choice and user name.
  const host = config.host?.trim();
  if (!host) {
    throw refused(
      'NO_HOST',
      'This mailbox has no incoming server saved, so we cannot test a password against it. Check the server settings first.',
    );
  }
  const password = asPrinted(typed, host);
  await proveInbox(mailbox.connect({ ...imapServer({ ...config, host }, email), pass: password }));
  const kept = keepCredential(mailbox, accountId, 'password', password);
  signInMended(mailbox, accountId);
  return { id: accountId, email, ...kept };
}

/**
 * Functions, so that each refusal is created at the moment it is thrown.
 */
const SIGNS_IN_ELSEWHERE = {
  google: () =>
    refused('G_USE_SIGN_IN', 'This mailbox signs in with Google, not with a password. Press Sign in again.'),
  microsoft: () =>
    refused('MS_USE_SIGN_IN', 'This mailbox signs in with Microsoft, not with a password. Press Sign in again.'),
};

/** Saves nothing unless both servers let the mailbox in. */
export async function updateServers(
  mailbox: Mailbox,
  accountId: number,
  settings: ServerSettings,
): Promise<SavedServers> {
  const { email } = requireAccount(mailbox, accountId);
  const saved = configOf(mailbox, accountId);
  // Taken with the saved config before the form is looked at, so a mailbox without a password is
  // refused first.
  const credential = await currentCredential(mailbox, accountId, saved);
  const config = configFrom(email, {
    host: settings.host ?? saved.host,
    port: settings.port ?? saved.port,
    user: settings.user ?? saved.user,
    smtpHost: settings.smtpHost ?? saved.smtpHost,
    smtpPort: settings.smtpPort ?? saved.smtpPort,
    tls: settings.tls ?? saved.tls,
  });
  if (config.host === '') throw refused('NO_HOST', 'Please enter the address of your incoming mail server.');
  // Has to stay ahead of both connections, since they carry the access token.
  if (saved.auth) refuseOtherServers(saved.auth, Boolean(saved.msTenant), [config.host, config.smtpHost]);
  await proveInbox(mailbox.connect({ ...imapServer(config, email), ...credential }));
  // A config without an SMTP host skips this test. The spread also brings the incoming port along,
  // but proveSmtp reads smtpPort alone.
  if (config.smtpHost) await proveSmtp(mailbox, accountId, { ...config, host: config.smtpHost, email, credential });
  // What no form can say.
  const { auth, msTenant } = configOf(mailbox, accountId);
  // configFrom returns neither field, and without auth the mailbox would be saved as one that uses
  // a password. Both were read again after the server tests, so a sign-in that changed meanwhile
  // is not overwritten by the older one.
  saveConfig(mailbox, accountId, { ...config, ...(auth && { auth }), ...(msTenant && { msTenant }) });
  signInMended(mailbox, accountId);
  return {
    id: accountId,
    email,
    host: config.host,
    port: config.port,
    user: config.user ?? null,
    smtpHost: config.smtpHost ?? null,
    smtpPort: config.smtpPort ?? null,
  };
}

function refuseOtherServers(provider: ProviderName, work: boolean, hosts: (string | undefined)[]): void {
  // Finds the first named host that does not match the provider's pattern. Empty and undefined
  // hosts are passed over, so a missing SMTP host is no reason to refuse.
  const other = hosts.find((host) => host && !KEY_HOSTS[provider].test(host));
  if (!other) return;
  const { host, smtpHost } = serversFor(provider, work);
  const name = provider === 'google' ? 'Google' : 'Microsoft';
  throw refused(
    'OTHER_SERVER',
    `This mailbox signs in with ${name}, so its key goes to no other server, and ${other} is not ${name}'s. Use ${host} and ${smtpHost}.`,
  );
}

/**
 * Spread as it is into the connection details of either server, so the field names must be those
 * that the IMAP and SMTP clients take.
 */
type InHand = { pass: string } | { accessToken: string };

async function currentCredential(mailbox: Mailbox, accountId: number, { auth }: PlainConfig): Promise<InHand> {
  if (auth) return { accessToken: await accessToken(mailbox, accountId, auth) };
  const pass = credentialOf(mailbox, accountId, 'password');
  if (pass !== null) return { pass };
  throw refused(
    'NO_PASSWORD',
    'We do not have a saved password for this mailbox, so we cannot test these settings. Add the password first.',
  );
}

async function proveSmtp(
  mailbox: Mailbox,
  accountId: number,
  to: { host: string; smtpPort?: number; user?: string; email: string; credential: InHand },
): Promise<void> {
  const { host, smtpPort: port, user, email, credential } = to;
  // connectSmtp is optional and may answer nothing; in both cases a client is built from the
  // settings under test.
  const client =
    (await mailbox.connectSmtp?.(accountId)) ?? new SmtpClient({ host, port, user: user || email, ...credential });
  try {
    await client.verify();
  } finally {
    // Runs after a failed verify too, and the failure still reaches updateServers before it saves.
    client.close();
  }
}
