import type { PreferenceName } from '../../bridge/operations/preferences.ts';
import { accountOf } from './config.ts';
import type { Mailbox } from './index.ts';
import { readPreference, writePreference } from './unsealed.ts';

/**
 * The names of every preference that belongs to one mailbox. They carry no account column: what is not named here would
 * stay behind when the mailbox is removed.
 */
export function accountPrefs(accountId: number) {
  return {
    signature: `signature:${accountId}`,
    displayName: `display_name:${accountId}`,
    syncedFolders: `synced_folders:${accountId}`,
    autoSeen: `auto_seen:${accountId}`,
    rulesSeen: `rules_seen:${accountId}`,
    oooEnabled: `ooo_enabled:${accountId}`,
    oooMessage: `ooo_message:${accountId}`,
    oooFrom: `ooo_from:${accountId}`,
    oooTo: `ooo_to:${accountId}`,
    fwdEnabled: `fwd_enabled:${accountId}`,
    fwdTo: `fwd_to:${accountId}`,
    oooSince: `ooo_since:${accountId}`,
    fwdSince: `fwd_since:${accountId}`,
    depth: `fetch_depth:${accountId}`,
    junkFolder: `junk_folder:${accountId}`,
    trashFolder: `trash_folder:${accountId}`,
    namespaces: `namespaces:${accountId}`,
    knownFolders: `known_folders:${accountId}`,
    muted: `muted:${accountId}`,
  } as const;
}

export type AccountPref = keyof ReturnType<typeof accountPrefs>;

/** A send-as address's own sign-off. Blank: it signs off with nothing. Never written: it uses the mailbox's. */
export const aliasSignatureKey = (accountId: number, aliasId: number | '*') =>
  `signature:${accountId}:${aliasId}` as const;

export const pref = ({ store }: Mailbox, name: PreferenceName): string | null => readPreference(store, name);

export function setPref(mailbox: Mailbox, name: PreferenceName, value: string): { name: string; value: string } {
  writePreference(mailbox.store, name, value);
  return { name, value };
}

export function accountPref(mailbox: Mailbox, accountId: number, name: AccountPref): string | null {
  return pref(mailbox, accountPrefs(accountId)[name]);
}

export function setAccountPref(mailbox: Mailbox, accountId: number, name: AccountPref, value: string): void {
  // A fetch that outlives its mailbox must leave nothing of it behind.
  if (accountOf(mailbox, accountId)) setPref(mailbox, accountPrefs(accountId)[name], value);
}
