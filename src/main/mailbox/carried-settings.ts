import type { Mailbox } from './index.ts';
import { withMuted } from './mutes.ts';
import { type AccountPref, accountPref, setAccountPref } from './prefs.ts';

// What a set-up file takes of one mailbox to another computer.

export type MailboxSettings = Partial<Record<AccountPref, string>>;

export interface SettingsApplied {
  applied: number;
  /** Switches that the file asked to turn on and that stayed as they were. */
  keptOff: AccountPref[];
}

/** The person's choices. All else marks how far this computer has looked, or what it learnt from its server. */
const CARRIED: readonly AccountPref[] = [
  'signature',
  'displayName',
  'syncedFolders',
  'oooEnabled',
  'oooMessage',
  'oooFrom',
  'oooTo',
  'fwdEnabled',
  'fwdTo',
  'depth',
  'junkFolder',
  'trashFolder',
  'muted',
];
/** They make the program send mail by itself, so no file ever turns them on. */
const OFF_ON_ARRIVAL: ReadonlySet<AccountPref> = new Set(['oooEnabled', 'fwdEnabled']);

/** What a setup file carries of a mailbox. */
export function mailboxSettings(mailbox: Mailbox, accountId: number): MailboxSettings {
  const settings: MailboxSettings = {};
  for (const name of CARRIED) {
    const value = accountPref(mailbox, accountId, name);
    if (value !== null) settings[name] = value;
  }
  return settings;
}

export function applyMailboxSettings(mailbox: Mailbox, accountId: number, values: unknown): SettingsApplied {
  const given = new Map(typeof values === 'object' && values !== null ? Object.entries(values) : []);
  const inUse = prefsInUse(mailbox, accountId);
  const answer: SettingsApplied = { applied: 0, keptOff: [] };
  for (const name of CARRIED) {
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

/** While the program answers or forwards by itself, a file must not say with which words or to whom. */
function prefsInUse(mailbox: Mailbox, accountId: number): Set<AccountPref> {
  const { ooo, forward } = mailbox.autoSettings(accountId);
  return new Set<AccountPref>([
    ...(ooo.enabled ? (['oooMessage', 'oooFrom', 'oooTo'] as const) : []),
    ...(forward.enabled ? (['fwdTo'] as const) : []),
  ]);
}
