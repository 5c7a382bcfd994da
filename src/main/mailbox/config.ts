import type { Store } from '@veltrane/desktop-core';
import { refused } from '../../sync/refusals.ts';
import type { Mailbox } from './index.ts';
import { readPlain, writePlain } from './unsealed.ts';

/** What a mailbox remembers beside its credential. Not sealed: a computer that cannot seal must still know the server. */
export interface PlainConfig {
  host?: string;
  port?: number;
  /** Absent: the mailbox's address. */
  user?: string;
  /** Absent: guessed from `host`, or the provider's own. */
  smtpHost?: string;
  smtpPort?: number;
  /** Absent: the port decides. */
  tls?: 'tls' | 'starttls';
  /** Absent: a password. */
  auth?: 'google' | 'microsoft';
  /** The directory of a company on Microsoft 365, which every key renewal is asked of. */
  msTenant?: string;
}

export interface Account {
  id: number;
  email: string;
}

export const secretScope = (accountId: number): string => `mail:${accountId}`;
const CONFIG = 'config_plain';

export function accountOf(mailbox: { store: Store }, accountId: number): Account | null {
  const row = mailbox.store.sql('SELECT id, email FROM accounts WHERE id = ?').get(accountId) as Account | undefined;
  return row ?? null;
}

export function requireAccount(mailbox: { store: Store }, accountId: number): Account {
  const account = accountOf(mailbox, accountId);
  if (!account) throw refused('NO_ACCOUNT', 'That mailbox is not set up.');
  return account;
}

/** Empty when there is none or it cannot be read. */
export function configOf({ store }: Mailbox, accountId: number): PlainConfig {
  try {
    const config: unknown = JSON.parse(readPlain(store, secretScope(accountId), CONFIG) ?? '{}');
    return typeof config === 'object' && config !== null ? config : {};
  } catch {
    return {};
  }
}

/** Writes the whole record. Refused for a mailbox that was removed meanwhile. */
export function saveConfig(mailbox: Mailbox, accountId: number, config: PlainConfig): void {
  requireAccount(mailbox, accountId);
  writePlain(mailbox.store, secretScope(accountId), CONFIG, JSON.stringify(config));
}
