import type { AwayChoice, AwaySettings } from '../../bridge/operations/new-mail.ts';
import type { ProgramPreference } from '../../bridge/operations/preferences.ts';
import type { Mailbox } from './index.ts';
import { newestArrival } from './new-mail.ts';
import type { AccountPref } from './prefs.ts';
import { accountPref, pref, setAccountPref } from './prefs.ts';

export interface AutoSettings {
  ooo: Arrived & { message: string; from: string; to: string; perSenderMs: number };
  forward: Arrived & { to: string };
}

interface Arrived {
  enabled: boolean;
  /** The newest arrival when it was switched on, or before the first day away: what came until then gets nothing. */
  since: number;
  maxPerHour: number;
}

export type { AwayChoice, AwaySettings };

export interface AwayWindow {
  open: boolean;
  reason: AwaySettings['why'];
}

/** How long a sender who was answered is not answered again. */
const PER_SENDER_MS = 4 * 86_400_000;
const REPLIES_PER_HOUR = 20;
const FORWARDS_PER_HOUR = 60;
const LONGEST_MESSAGE = 2000;
const USUAL_MESSAGE = 'I am away and will reply when I am back.';

/**
 * A mailbox without a choice of its own follows the one that all mailboxes once shared. Shared forwarding counts for
 * the first mailbox only: it must never send on every mailbox's mail.
 */
export function autoSettings(mailbox: Mailbox, accountId: number): AutoSettings {
  const own = (name: AccountPref) => accountPref(mailbox, accountId, name) ?? '';
  const shared = (name: ProgramPreference) => pref(mailbox, name) ?? '';
  const forwardShared = (name: ProgramPreference) => (isFirst(mailbox, accountId) ? shared(name) : '');
  return {
    ooo: {
      enabled: (own('oooEnabled') || shared('ooo_enabled')) === '1',
      message: own('oooMessage') || shared('ooo_message') || USUAL_MESSAGE,
      from: own('oooFrom'),
      to: own('oooTo'),
      since: Math.max(Number(own('oooSince')), startOf(own('oooFrom'))),
      perSenderMs: PER_SENDER_MS,
      maxPerHour: REPLIES_PER_HOUR,
    },
    forward: {
      enabled: (own('fwdEnabled') || forwardShared('fwd_enabled')) === '1',
      to: own('fwdTo') || forwardShared('fwd_to'),
      since: Number(own('fwdSince')),
      maxPerHour: FORWARDS_PER_HOUR,
    },
  };
}

function isFirst({ store }: Mailbox, accountId: number): boolean {
  return store.sql('SELECT MIN(id) FROM accounts').pluck().get() === accountId;
}

export function awaySettings(mailbox: Mailbox, accountId: number): AwaySettings {
  const { ooo, forward } = mailbox.autoSettings(accountId);
  const { enabled, message, from, to } = ooo;
  const { open, reason } = oooOpen(ooo, Date.now());
  return {
    enabled,
    message,
    from,
    to,
    answering: enabled && open,
    why: reason,
    forwarding: { enabled: forward.enabled, to: forward.to },
  };
}

export function setAwaySettings(mailbox: Mailbox, accountId: number, settings: AwayChoice): AwaySettings {
  const [from, to] = [settings.from, settings.to].map((day) => (/^\d{4}-\d{2}-\d{2}$/.test(day) ? day : ''));
  if (from && to && to < from) throw new Error('The date you come back is before the date you go away.');
  const save = (name: AccountPref, value: string) => setAccountPref(mailbox, accountId, name, value);
  // Never blank: that would be no choice, and the shared one could switch it on again.
  const word = (on: boolean) => (on ? '1' : '0');
  const before = mailbox.autoSettings(accountId);
  const newest = String(newestArrival(mailbox, accountId, 0) ?? 0);
  if (settings.enabled && !before.ooo.enabled) save('oooSince', newest);
  if (settings.forwarding?.enabled && !before.forward.enabled) save('fwdSince', newest);

  save('oooEnabled', word(settings.enabled));
  save('oooMessage', settings.message.slice(0, LONGEST_MESSAGE).trim());
  save('oooFrom', from ?? '');
  save('oooTo', to ?? '');
  if (settings.forwarding) {
    save('fwdEnabled', word(settings.forwarding.enabled));
    save('fwdTo', settings.forwarding.to.trim());
  }
  return awaySettings(mailbox, accountId);
}

/** Both days are days away. Dates written this way are in order as texts, whatever the time zone. */
export function oooOpen({ from, to }: { from: string; to: string }, now: number): AwayWindow {
  const today = dayOf(new Date(now));
  if (from && today < from) return { open: false, reason: 'not-yet' };
  if (to && today > to) return { open: false, reason: 'over' };
  return { open: true, reason: 'away' };
}

/** The moment before the day begins here; 0 without a day. */
const startOf = (day: string): number => (day === '' ? 0 : new Date(`${day}T00:00`).getTime() - 1 || 0);

function dayOf(date: Date): string {
  const two = (number: number) => String(number).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}
