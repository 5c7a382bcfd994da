import { ImapError, refused } from '../../sync/refusals.ts';
import type { KeyRenewal, SignInGrant } from '../sign-in/browser-signin.ts';
import { configOf, requireAccount, secretScope } from './config.ts';
import type { Mailbox } from './index.ts';
import { OneAtATime } from './one-at-a-time.ts';

export interface GoogleSignIn {
  signIn(ask: { loginHint: string }): Promise<SignInGrant>;
  renew(ask: { refreshToken: string }): Promise<KeyRenewal>;
  /** Hands a refresh token back. Never fails. */
  revoke(ask: { token: string }): Promise<boolean>;
}

export interface MicrosoftSignIn {
  /** `work`: a company's account instead of a personal one. */
  signIn(ask: { loginHint: string; work?: boolean }): Promise<SignInGrant>;
  /** `tenant`: the company's own directory. */
  renew(ask: { refreshToken: string; tenant?: string }): Promise<KeyRenewal>;
}

export type ProviderName = 'google' | 'microsoft';

/** The one credential of a mailbox, by how it signs in, and what a person calls it. */
const CREDENTIALS = {
  password: { name: 'imap_password', kind: 'password' },
  google: { name: 'g_refresh', kind: 'Google sign-in' },
  microsoft: { name: 'ms_refresh', kind: 'Microsoft sign-in' },
} as const;

type Credential = keyof typeof CREDENTIALS;

/** Null when there is none, or none that opens on this computer. */
export function credentialOf(mailbox: Mailbox, accountId: number, credential: Credential): string | null {
  // Newer than what is sealed: it could not be put in its place.
  const unsealed = mailbox.sessionOnly.get(accountId);
  if (unsealed !== undefined) return unsealed;
  try {
    return mailbox.secrets.get(secretScope(accountId), CREDENTIALS[credential].name) || null;
  } catch {
    // A computer without a keyring.
    return null;
  }
}

export function holdsCredential(mailbox: Mailbox, accountId: number, credential: Credential): boolean {
  return (
    mailbox.secrets.usable(secretScope(accountId), CREDENTIALS[credential].name) || mailbox.sessionOnly.has(accountId)
  );
}

/** Seals it; where this computer cannot, holds it for this run. Refused for a mailbox that was removed meanwhile. */
export function keepCredential(
  mailbox: Mailbox,
  accountId: number,
  credential: Credential,
  value: string,
): { sealed: boolean; why: string } {
  requireAccount(mailbox, accountId);
  const { name, kind } = CREDENTIALS[credential];
  try {
    mailbox.secrets.put(secretScope(accountId), name, value, kind);
    mailbox.sessionOnly.delete(accountId);
    return { sealed: true, why: '' };
  } catch (failure) {
    // Any other fault must not quietly turn every mailbox into one that is held for a run only.
    if (!(failure instanceof Error && Reflect.get(failure, 'code') === 'SECRET_STORE_UNAVAILABLE')) throw failure;
    mailbox.sessionOnly.set(accountId, value);
    mailbox.log(`[mail] ${accountId}: ${kind} held for this session only — ${failure.message}`);
    return { sealed: false, why: failure.message };
  }
}

export interface HeldKey {
  accessToken: string;
  expiresAt: number;
}

const RENEW_EARLY_MS = 5 * 60_000;

/** The hour-long access keys of one provider's mailboxes. In memory only; one renewal a mailbox at a time. */
export class AccessKeys {
  readonly #held = new Map<number, HeldKey>();
  readonly #renewals = new OneAtATime<string>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  hold(accountId: number, { accessToken, expiresAt }: HeldKey): void {
    this.#held.set(accountId, { accessToken, expiresAt });
  }

  /** Forgets the mailbox's key. With the key that was refused: unless another one has been fetched since. */
  drop(accountId: number, refused?: string): void {
    if (refused === undefined || this.#held.get(accountId)?.accessToken === refused) this.#held.delete(accountId);
  }

  async keyFor(accountId: number, renew: () => Promise<HeldKey>): Promise<string> {
    const held = this.#held.get(accountId);
    if (held && held.expiresAt - this.#now() > RENEW_EARLY_MS) return held.accessToken;
    return this.#renewals.run(accountId, async () => {
      const key = await renew();
      this.hold(accountId, key);
      return key.accessToken;
    });
  }
}

export const keysOf = (mailbox: Mailbox, provider: ProviderName): AccessKeys =>
  provider === 'google' ? mailbox.googleKeys : mailbox.microsoftKeys;

export const NOT_READY = {
  google: {
    code: 'G_NOT_READY',
    message: 'This mailbox signs in with Google, which this copy of Mail cannot do yet.',
  },
  microsoft: {
    code: 'MS_NOT_READY',
    message: 'This mailbox signs in with Microsoft, which this copy of Mail cannot do yet.',
  },
};

/** A key that opens the mailbox, renewed first when it is about to end. */
export function accessToken(mailbox: Mailbox, accountId: number, provider: ProviderName): Promise<string> {
  return keysOf(mailbox, provider).keyFor(accountId, async () => {
    const refreshToken = credentialOf(mailbox, accountId, provider);
    if (refreshToken === null) {
      const { kind } = CREDENTIALS[provider];
      throw refused('NO_PASSWORD', `Mail cannot read this mailbox's ${kind} on this computer. Sign in again.`);
    }
    const renewed = await renewal(mailbox, accountId, provider, refreshToken).catch((failure) => {
      throw asImapError(failure);
    });
    requireAccount(mailbox, accountId);
    // Whoever signed in again meanwhile has left a newer one.
    const isCurrent = credentialOf(mailbox, accountId, provider) === refreshToken;
    if (isCurrent && renewed.refreshToken !== '' && renewed.refreshToken !== refreshToken) {
      keepCredential(mailbox, accountId, provider, renewed.refreshToken);
    }
    return renewed;
  });
}

async function renewal(mailbox: Mailbox, accountId: number, provider: ProviderName, refreshToken: string) {
  const signIn = mailbox[provider];
  if (!signIn) throw new ImapError(NOT_READY[provider]);
  const tenant = configOf(mailbox, accountId).msTenant;
  return signIn.renew({ refreshToken, ...(tenant && { tenant }) });
}

/** A fetch replaces every other failure by a general one, and the page must hear that a sign-in has ended. */
function asImapError(failure: unknown): unknown {
  if (failure instanceof ImapError || !(failure instanceof Error)) return failure;
  const code = Reflect.get(failure, 'code');
  return new ImapError({ code: typeof code === 'string' ? code : 'ERROR', message: failure.message }, failure);
}
