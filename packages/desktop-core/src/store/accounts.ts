import type { Store } from './index.ts';

export interface AccountRow {
  id: number;
  email: string;
}

export interface StoredIdentity {
  key: string; // "<accountId>", or "<accountId>:<aliasId>"
  accountId: number;
  aliasId: number | null; // null = the mailbox's own address
  address: string;
  own: boolean;
  name: string | null;
}

export function addAccount(store: Store, email: string): number {
  throw new Error('addAccount: not built yet');
}

export function identities(store: Store, a: { accountId: number }): StoredIdentity[] {
  throw new Error('identities: not built yet');
}

export function addAlias(
  store: Store,
  a: { accountId: number; address: string; name: string },
): { ok: true; id: number } | { ok: false; why: string } {
  throw new Error('addAlias: not built yet');
}

export function renameAlias(store: Store, a: { accountId: number; aliasId: number; name: string }): { ok: boolean } {
  throw new Error('renameAlias: not built yet');
}

export function removeAlias(store: Store, a: { accountId: number; aliasId: number }): { ok: boolean } {
  throw new Error('removeAlias: not built yet');
}
