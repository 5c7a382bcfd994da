import type { Rule, RuleProposal } from '@veltrane/desktop-core/records';
import type { Identity } from './identities.ts';
import {
  exactlyTrue,
  number,
  numberOr,
  record,
  type Shape,
  type ShapesOf,
  text,
  textUpTo,
  trimmedText,
  wordOf,
} from './shapes.ts';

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

interface AfterFetch {
  /** Conversations that rules moved. */
  filed: number;
  /** 1 when moves that rules asked for are still to be made. */
  stillOwed: 0 | 1;
}

/** Without `skipped` unless the mailbox was busy. What describes a window describes the inbox's. */
export type SyncOutcome = AfterFetch &
  (
    | { skipped: true; reason: string; fetched?: undefined }
    | {
        skipped?: undefined;
        ok: true;
        fetched: number;
        /** Nothing is missing in the window; older mail may be. */
        complete: boolean;
        window: number;
        /** There is mail below the window. */
        older: boolean;
        /** Messages without a body, those included that are no longer asked for. */
        refillLeft: number;
        refillGivenUp: number;
        rulesApplied: number;
        rulesByRule: Record<string, number>;
      }
  );

export interface ServerSearchResult {
  fetched: number;
  /** Matches on the server that were not held here, in the folders searched. */
  matched: number;
  /** More matches exist than were fetched, or folders were left unsearched. */
  capped: boolean;
  limit: number;
}

export interface AwayChoice {
  enabled: boolean;
  message: string;
  /** "YYYY-MM-DD", or empty for no edge on that side. */
  from: string;
  to: string;
  /** Nothing leaves forwarding as it is. */
  forwarding?: { enabled: boolean; to: string } | null;
}

export interface AwaySettings extends AwayChoice {
  answering: boolean;
  why: 'not-yet' | 'over' | 'away';
  forwarding: { enabled: boolean; to: string };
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

  /** The inbox alone. The page that asks hears `vtr:sync-progress`. */
  syncNow(accountId: number): SyncOutcome;
  /** The inbox, then every chosen folder. */
  syncDeep(accountId: number): SyncOutcome;
  /** Looks further down the inbox, now and from now on. */
  fetchOlder(accountId: number): SyncOutcome;
  /** Brings what the server finds and this computer lacks. The local search then shows it. */
  searchServer(accountId: number, query: string): ServerSearchResult;
  /** How often mail is fetched, in minutes, and the paces offered. 0 is "only when asked". */
  checkMinutes(): { minutes: number; choices: number[] };
  setCheckMinutes(minutes: number): { minutes: number };

  /** Those of every mailbox, in the order they run. */
  rules(): { rules: Rule[] };
  /** Replaces every rule by this list of `Rule`. Each is rebuilt before it is kept, whatever it holds. */
  setRules(rules: unknown): { count: number };
  /** Drawn from what the person does. They are off and not saved. */
  suggestions(accountId: number): { suggestions: RuleProposal[] };
  away(accountId: number): AwaySettings;
  setAway(accountId: number, settings: AwayChoice): AwaySettings;
  /** Muting also files the conversation Done. */
  setMuted(accountId: number, threadId: string, on: boolean): { muted: boolean };
  isMuted(accountId: number, threadId: string): boolean;
  /** A preference of the whole program. Null when it was never set. */
  pref(name: string): { value: string | null };
  setPref(name: string, value: string): { name: string; value: string };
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
const forwarding = record({ enabled: Boolean, to: text });
const asIs: Shape<unknown> = (value) => value;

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
  syncNow: [number],
  syncDeep: [number],
  fetchOlder: [number],
  searchServer: [number, textUpTo(500)],
  checkMinutes: [],
  setCheckMinutes: [number],
  rules: [],
  setRules: [asIs],
  suggestions: [number],
  away: [number],
  setAway: [
    number,
    record({
      enabled: Boolean,
      message: text,
      from: text,
      to: text,
      forwarding: (value) => (typeof value === 'object' && value !== null ? forwarding(value) : null),
    }),
  ],
  setMuted: [number, text, exactlyTrue],
  isMuted: [number, text],
  pref: [text],
  setPref: [text, text],
};
