import type { FetchedWindow } from './fetching.ts';
import type { Identity } from './identities.ts';
import { number, numberOr, record, type Shape, type ShapesOf, text, trimmedText, wordOf } from './shapes.ts';

/** One mailbox, never with a secret. */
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
  /** How mail was last fetched in this run, by whomever; null when it was not yet. */
  lastFetch: (FetchedWindow & { at: number }) | null;
  identities: Identity[];
}

/** Which server an address most likely needs, and what to say and offer beside it. */
export interface ProviderGuess {
  host: string;
  port: number;
  label: string;
  note: string;
  /** No password can work and nothing can be added now. */
  blocked: boolean;
  /** Blocked only until this copy can sign in with Google. */
  soon?: boolean;
  microsoft?: true;
  google?: true;
  guessed: true;
  steps?: { text: string; link?: string; button?: string }[] | null;
  /** The shape of the provider's app passwords: sixteen letters, or four groups joined by hyphens. */
  shape?: 'letters16' | 'apple' | null;
}

export interface NewMailbox {
  email: string;
  password: string;
  host?: string;
  /** 0 or nothing: the usual one. */
  port?: number;
  user?: string;
  /** Nothing: the port decides. */
  tls?: 'tls' | 'starttls' | '';
  smtpHost?: string;
  smtpPort?: number;
}

export interface ServerSettings {
  host: string;
  port: number;
  user: string;
  smtpHost: string;
  smtpPort: number;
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

export interface MailboxOperations {
  mailboxes(): MailboxRecord[];
  guessSettings(email: string): ProviderGuess;
  addMailbox(details: NewMailbox): MailboxAdded;
  updateServers(accountId: number, settings: ServerSettings): SavedServers;
  changePassword(accountId: number, password: string): CredentialChanged;
  addMicrosoftMailbox(email: string): MailboxAdded;
  signInAgainWithMicrosoft(accountId: number): CredentialChanged;
  /** Whether a sign-in was waiting. */
  stopMicrosoftSignIn(): boolean;
  addGoogleMailbox(email: string): MailboxAdded;
  signInAgainWithGoogle(accountId: number): CredentialChanged;
  stopGoogleSignIn(): boolean;
  forgetMailbox(accountId: number): { draftsRemoved: number };
}

const IMAP_PORT = 993;

const servers = {
  host: trimmedText,
  port: numberOr(IMAP_PORT),
  user: trimmedText,
  smtpHost: trimmedText,
  smtpPort: numberOr(0),
};

const tls: Shape<'tls' | 'starttls' | ''> = wordOf(['tls', 'starttls'], '');
export const mailboxOperations: ShapesOf<MailboxOperations> = {
  mailboxes: [],
  guessSettings: [text],
  addMailbox: [record({ ...servers, email: trimmedText, password: text, tls })],
  updateServers: [number, record(servers)],
  changePassword: [number, text],
  addMicrosoftMailbox: [trimmedText],
  signInAgainWithMicrosoft: [number],
  stopMicrosoftSignIn: [],
  addGoogleMailbox: [trimmedText],
  signInAgainWithGoogle: [number],
  stopGoogleSignIn: [],
  forgetMailbox: [number],
};
