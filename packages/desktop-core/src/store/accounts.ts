/*
 * Keeps the mailboxes and the further addresses each one sends from. Addresses are stored trimmed
 * but otherwise as typed, and compared in their bare form, so checks for duplicates read the rows
 * and compare them in code. A mailbox that is already held is refused by throwing, while alias
 * changes report failure in their result. Adding an alias also marks mail already sent from it as
 * outbound.
 */
import { bareAddress, looksLikeAddress } from '../addresses.ts';
import type { StoredIdentity } from '../records.ts';
import { Refusal } from '../refusal.ts';
import type { Store } from './index.ts';

export type { StoredIdentity };

export interface AccountRow {
  id: number;
  email: string;
}

export function addAccount(store: Store, email: string): number {
  refuseHeld(store, email);
  return Number(store.sql('INSERT INTO accounts (email) VALUES (?)').run(email.trim()).lastInsertRowid);
}

/**
 * Compares only the main addresses of mailboxes, not their aliases. Throws on a match and
 * otherwise returns nothing, so `addAccount` calls it before its insert.
 */
export function refuseHeld(store: Store, email: string): void {
  const held = store.sql('SELECT email FROM accounts').pluck().all() as string[];
  if (held.some((other) => bareAddress(other) === bareAddress(email))) {
    throw new Refusal('ALREADY_HERE', 'That mailbox is already in Mail.');
  }
}

/**
 * The mailbox's own address comes first with no name, then its aliases in order of id. For account
 * 3 with alias 7 the keys are `3` and `3:7`. An unknown account gives an empty list.
 */
export function identities(store: Store, a: { accountId: number }): StoredIdentity[] {
  const account = accountRow(store, a.accountId);
  if (!account) return [];
  const aliases = store
    .sql('SELECT id, address, name FROM account_aliases WHERE account_id = ? ORDER BY id')
    .all(a.accountId) as { id: number; address: string; name: string }[];
  const own = { key: `${account.id}`, accountId: account.id, aliasId: null, address: account.email, own: true };
  return [
    { ...own, name: null },
    ...aliases.map(({ id, address, name }) => ({
      key: `${account.id}:${id}`,
      accountId: account.id,
      aliasId: id,
      address,
      own: false,
      name,
    })),
  ];
}

export function addAlias(
  store: Store,
  a: { accountId: number; address: string; name: string },
): { ok: true; id: number } | { ok: false; why: string } {
  if (!looksLikeAddress(a.address)) return { ok: false, why: 'That is not an email address.' };
  // This set includes the main address, so a mailbox cannot take its own address as an alias.
  const own = ownAddresses(store, a.accountId);
  if (!own) return { ok: false, why: 'That mailbox is not set up.' };
  const address = a.address.trim();
  if (own.has(bareAddress(address))) return { ok: false, why: 'That address is already on this mailbox.' };
  // The new alias and the marks on its earlier mail are written in one atomic step, so neither is
  // meant to stand without the other.
  return store.atomic(() => {
    const added = store
      .sql('INSERT INTO account_aliases (account_id, address, name) VALUES (?, ?, ?)')
      .run(a.accountId, address, a.name.trim());
    markSentBy(store, a.accountId, bareAddress(address));
    return { ok: true, id: Number(added.lastInsertRowid) };
  });
}

/**
 * Both ids must fit: an alias of another mailbox is left alone and gives `ok: false`. SQLite
 * counts a matched row as changed even when the name stays the same.
 */
export function renameAlias(store: Store, a: { accountId: number; aliasId: number; name: string }): { ok: boolean } {
  const renamed = store
    .sql('UPDATE account_aliases SET name = ? WHERE account_id = ? AND id = ?')
    .run(a.name.trim(), a.accountId, a.aliasId);
  return { ok: renamed.changes > 0 };
}

/**
 * Deletes only the alias row; the outbound marks that `addAlias` set are not taken back here.
 */
export function removeAlias(store: Store, a: { accountId: number; aliasId: number }): { ok: boolean } {
  const removed = store.sql('DELETE FROM account_aliases WHERE account_id = ? AND id = ?').run(a.accountId, a.aliasId);
  return { ok: removed.changes > 0 };
}

export function accountRow(store: Store, accountId: number): AccountRow | undefined {
  return store.sql('SELECT id, email FROM accounts WHERE id = ?').get(accountId) as AccountRow | undefined;
}

/** The bare addresses the mailbox sends from; undefined when there is no such mailbox. */
export function ownAddresses(store: Store, accountId: number): Set<string> | undefined {
  const account = accountRow(store, accountId);
  if (!account) return undefined;
  const aliases = store.sql('SELECT address FROM account_aliases WHERE account_id = ?').pluck().all(accountId);
  return new Set([account.email, ...(aliases as string[])].map(bareAddress));
}

/** Mail already sent from an address that joins the mailbox waits on the others, not on the person. */
function markSentBy(store: Store, accountId: number, address: string): void {
  const candidates = store
    .sql(
      'SELECT rowid, from_addr FROM messages WHERE account_id = ? AND outbound = 0 AND instr(lower(from_addr), ?) > 0',
    )
    .all(accountId, address) as { rowid: number; from_addr: string }[];
  const mark = store.sql('UPDATE messages SET outbound = 1 WHERE rowid = ?');
  for (const { rowid, from_addr } of candidates) if (bareAddress(from_addr) === address) mark.run(rowid);
}
