import type { PreferenceName } from '../../bridge/operations/preferences.ts';
import { accountOf } from './config.ts';
import type { Mailbox } from './index.ts';
import { withMuted } from './mutes.ts';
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
    muted: `muted:${accountId}`,
  } as const;
}

export type AccountPref = keyof ReturnType<typeof accountPrefs>;
export type MailboxSettings = Partial<Record<AccountPref, string>>;

export interface SettingsApplied {
  applied: number;
  /** Switches that the file asked to turn on and that stayed as they were. */
  keptOff: AccountPref[];
}

/** A send-as address's own sign-off. Blank: it signs off with nothing. Never written: it uses the mailbox's. */
export const aliasSignatureKey = (accountId: number, aliasId: number | '*') =>
  `signature:${accountId}:${aliasId}` as const;

/** Marks of how far this computer has looked: on another one they would make it skip mail. */
const SETUP_SKIPS: ReadonlySet<AccountPref> = new Set(['autoSeen', 'rulesSeen', 'oooSince', 'fwdSince']);
/** They make the program send mail by itself, so no file ever turns them on. */
const OFF_ON_ARRIVAL: ReadonlySet<AccountPref> = new Set(['oooEnabled', 'fwdEnabled']);

export const pref = ({ store }: Mailbox, name: PreferenceName): string | null => readPreference(store, name);

export function setPref(mailbox: Mailbox, name: PreferenceName, value: string): { name: string; value: string } {
  writePreference(mailbox.store, name, value);
  return { name, value };
}

export function accountPref(mailbox: Mailbox, accountId: number, name: AccountPref): string | null {
  return mailbox.pref(accountPrefs(accountId)[name]);
}

export function setAccountPref(mailbox: Mailbox, accountId: number, name: AccountPref, value: string): void {
  // A fetch that outlives its mailbox must leave nothing of it behind.
  if (accountOf(mailbox, accountId)) setPref(mailbox, accountPrefs(accountId)[name], value);
}

/** What a setup file carries of a mailbox. */
export function mailboxSettings(mailbox: Mailbox, accountId: number): MailboxSettings {
  const settings: MailboxSettings = {};
  for (const name of carriedPrefs(accountId)) {
    const value = accountPref(mailbox, accountId, name);
    if (value !== null) settings[name] = value;
  }
  return settings;
}

export function applyMailboxSettings(mailbox: Mailbox, accountId: number, values: unknown): SettingsApplied {
  const given = new Map(typeof values === 'object' && values !== null ? Object.entries(values) : []);
  const inUse = prefsInUse(mailbox, accountId);
  const answer: SettingsApplied = { applied: 0, keptOff: [] };
  for (const name of carriedPrefs(accountId)) {
    const value: unknown = given.get(name);
    if (typeof value !== 'string' || inUse.has(name)) continue;
    if (OFF_ON_ARRIVAL.has(name)) {
      if (/^(?:1|true|on)$/i.test(value)) answer.keptOff.push(name);
      continue;
    }
    setAccountPref(mailbox, accountId, name, name === 'muted' ? withMuted(mailbox, accountId, value) : value);
    answer.applied += 1;
  }
  return answer;
}

function carriedPrefs(accountId: number): AccountPref[] {
  return namesOf(accountPrefs(accountId)).filter((name) => !SETUP_SKIPS.has(name));
}

/** While the program answers or forwards by itself, a file must not say with which words or to whom. */
function prefsInUse(mailbox: Mailbox, accountId: number): Set<AccountPref> {
  const { ooo, forward } = mailbox.autoSettings(accountId);
  return new Set<AccountPref>([
    ...(ooo.enabled ? (['oooMessage', 'oooFrom', 'oooTo'] as const) : []),
    ...(forward.enabled ? (['fwdTo'] as const) : []),
  ]);
}

const namesOf = <Name extends string>(record: Record<Name, string>): Name[] => Object.keys(record) as Name[];
