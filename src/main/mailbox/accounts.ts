import type { Identity } from './identities.ts';
import type { Mailbox } from './index.ts';

/** One mailbox as everything else sees it: never with a secret. */
export interface MailboxRecord {
  id: number;
  email: string;
  host: string | null;
  port: number;
  user: string | null;
  /** What the person chose; a guess never stands here. */
  smtpHost: string | null;
  smtpPort: number | null;
  guessedSmtpHost: string | null;
  guessedSmtpPort: number | null;
  /** Its credential is held and opens: it can be fetched now. */
  hasPassword: boolean;
  signIn: 'google' | 'microsoft' | null;
  /** The credential goes when the program closes. */
  passwordSessionOnly: boolean;
  messages: number;
  identities: Identity[];
}

export interface NewMailbox {
  email: string;
  password: string;
  host?: string;
  port?: number;
  user?: string;
  smtpHost?: string;
  smtpPort?: number;
  /** Empty: the port decides. */
  tls?: string;
}

export interface CredentialChanged {
  id: number;
  email: string;
  /** False: this computer cannot seal, and the credential is held for this run only. */
  sealed: boolean;
  why: string;
}

export interface MailboxAdded extends CredentialChanged {
  host: string;
}

/** An absent field keeps what is saved; an empty one goes back to its default. */
export interface ServerSettings {
  host?: string | null;
  port?: number | null;
  user?: string | null;
  smtpHost?: string | null;
  smtpPort?: number | null;
  tls?: string | null;
}

export interface SavedServers {
  id: number;
  email: string;
  host: string;
  port: number;
  user: string | null;
  smtpHost: string | null;
  smtpPort: number | null;
}

export function list(_mailbox: Mailbox): MailboxRecord[] {
  throw new Error('not built yet');
}

export async function add(_mailbox: Mailbox, _details: NewMailbox): Promise<MailboxAdded> {
  throw new Error('not built yet');
}

export async function changePassword(
  _mailbox: Mailbox,
  _accountId: number,
  _password: string,
): Promise<CredentialChanged> {
  throw new Error('not built yet');
}

export async function updateServers(
  _mailbox: Mailbox,
  _accountId: number,
  _settings: ServerSettings,
): Promise<SavedServers> {
  throw new Error('not built yet');
}
