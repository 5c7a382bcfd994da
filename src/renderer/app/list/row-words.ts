import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { make } from '../../kit/elements.ts';
import { displayName, hueFor } from '../../kit/words.ts';
import { accounts, addressOfMailbox, type Row } from '../state.ts';

const HOUR = 60 * 60 * 1000;
const DAY = 24 * HOUR;

/** Who the conversation is with. */
export function whoWith({ outbound, from, to }: Pick<Row, 'outbound' | 'from' | 'to'>): string {
  const [first, ...others] = outbound ? VTR_ADDRESSES.splitAddresses(to) : [];
  if (!first) return displayName(from) || 'unknown sender';
  return `To ${displayName(first)}${others.length > 0 ? ` +${others.length}` : ''}`;
}

export function waitingLabel(ms: number): string {
  const days = Math.floor(ms / DAY);
  if (days >= 14) return `${Math.floor(days / 7)} weeks`;
  if (days >= 1) return days === 1 ? '1 day' : `${days} days`;
  return ms >= HOUR ? `${Math.floor(ms / HOUR)}h` : 'just now';
}

/** They ought to have answered by now. */
export const isOverdue = (ms: number): boolean => ms > 7 * DAY;

const partsOf = (email: string): [local: string, domain: string] => {
  const [local = '', domain = ''] = email.toLowerCase().split('@');
  return [local, domain];
};

/** The shortest name that tells the mailbox from the others. */
export function mailboxTag(id: number): string {
  const mailbox = accounts.find((each) => each.id === id);
  if (!mailbox) return 'mailbox';
  const [local, domain] = partsOf(mailbox.email);
  const alone = local !== '' && !accounts.some((other) => other.id !== id && partsOf(other.email)[0] === local);
  return (alone ? local : domain || local) || 'mailbox';
}

export function mailboxChip(id: number): HTMLElement {
  const email = addressOfMailbox(id);
  const chip = make('span', 'msg-box', mailboxTag(id));
  chip.title = email;
  chip.style.setProperty('--box-hue', String(hueFor(email.toLowerCase() || String(id))));
  return chip;
}
