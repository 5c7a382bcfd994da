import { addressList, bareAddress } from './addresses.ts';
import type { Ms } from './records.ts';

export interface AutoMessage {
  from: string | null;
  to: string | string[] | null;
  cc: string | string[] | null;
  subject: string | null;
  headers: Record<string, string>;
  /** Of the meeting it carries. */
  calendarMethod?: string | null;
}

export type AutoVerdict = { send: true } | { send: false; reason: string };

/** Mailboxes that no person reads. An answer to one is at best lost and at worst answered (RFC 3834, section 2). */
const UNREAD_MAILBOX =
  /^(?:mailer-daemon|postmaster|majordomo|listserv|bounces?|owner-.+|.+-(?:owner|request|bounces?)|(?:.+[-_.+])?(?:no|do[-_.]?not)[-_.]?reply.*)@/;

/** RFC 5321, section 4.5.3.1.3. */
const LONGEST_ADDRESS = 256;

export function shouldAutoReply(a: {
  message: AutoMessage;
  self: string[];
  now: Ms;
  settings: { enabled: boolean; message: string; from: string; to: string; perSenderMs: number; maxPerHour: number };
  ledger: { lastRepliedTo(address: string): { at: Ms } | null | undefined; sentInLastHour(): number };
}): AutoVerdict {
  const { message, settings, ledger } = a;
  const sender = bareAddress(message.from);
  const self = a.self.map(bareAddress);
  const recipients = [...addressList(message.to), ...addressList(message.cc)];

  if (!settings.enabled) return refuse('automatic replies are off');
  if (!sender.includes('@') || sender.length > LONGEST_ADDRESS) return refuse('no sender to answer');
  if (self.includes(sender)) return refuse('from this mailbox itself');
  if (UNREAD_MAILBOX.test(sender)) return refuse('nobody reads mail at that address');
  if (isAutomatic(message) || isBulk(message)) return refuse('sent automatically or to a list');
  if (message.calendarMethod === 'REPLY') return refuse('answers an invitation');
  if (!recipients.some((address) => self.includes(address))) return refuse('not addressed to this mailbox');
  const last = ledger.lastRepliedTo(sender);
  if (last && a.now - last.at < settings.perSenderMs) return refuse('answered already');
  if (ledger.sentInLastHour() >= settings.maxPerHour) return refuse('too many replies in the last hour');
  return { send: true };
}

export function shouldForward(a: {
  message: AutoMessage;
  self: string[];
  to: string;
  now: Ms;
  settings: { enabled: boolean; to: string; maxPerHour: number };
  ledger: { sentInLastHour(): number };
  ownAddresses: string[];
}): AutoVerdict {
  const to = bareAddress(a.to);
  if (!a.settings.enabled) return refuse('forwarding is off');
  if (to === '') return refuse('nowhere to forward to');
  if (a.ownAddresses.map(bareAddress).includes(to)) return refuse('would come back to this program');
  if (isAutomatic(a.message)) return refuse('sent automatically');
  if (a.ledger.sentInLastHour() >= a.settings.maxPerHour) return refuse('too many forwards in the last hour');
  return { send: true };
}

/** The marks by which other programs know not to answer (RFC 3834, section 5). */
export function autoHeaders(kind: 'reply' | 'forward'): Record<string, string> {
  return { 'Auto-Submitted': kind === 'reply' ? 'auto-replied' : 'auto-generated', Precedence: 'bulk' };
}

function refuse(reason: string): AutoVerdict {
  return { send: false, reason };
}

/** Its headers say that a program sent it (RFC 3834, section 5). */
export function isAutomatic({ headers }: Pick<AutoMessage, 'headers'>): boolean {
  return Object.entries(headers).some(([name, value]) => {
    if (name.toLowerCase() === 'return-path') return NO_RETURN.test(value);
    return name.toLowerCase() === 'auto-submitted' && !/^\s*no\s*(?:[;(]|$)/i.test(value);
  });
}

/**
 * A mail server reports that something was not delivered, often with no other mark (RFC 5321, section 4.5.5). Were the
 * report sent on, the next one would be about that, without end. Some servers write a name where there is no address.
 */
const NO_RETURN = /^\s*<\s*(?:mailer-daemon\b[^>]*)?>/i;

function isBulk({ headers }: AutoMessage): boolean {
  return Object.keys(headers).some((name) => /^(?:precedence$|list-)/i.test(name));
}
