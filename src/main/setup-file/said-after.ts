/*
 * Puts the counts of a finished restore, and those of a file that is not whole, into sentences for
 * a person. Both functions drop the zero counts before joining the rest.
 */
import type { SetupDone } from '../../bridge/operations/setup.ts';
import { fieldsOf } from './format.ts';

/**
 * Only adds an "s", which is why saidAfter spells out "mailboxes" itself.
 */
const counted = (count: number, one: string): string => `${count} ${one}${count === 1 ? '' : 's'}`;

/** What came back, for the person. What to do next stands on a line of its own. */
export function saidAfter({ mailboxes, rules, contacts, events, keptOff, settings, missing }: SetupDone): string {
  const parts = [
    mailboxes.length > 0 && `settings for ${mailboxes.length} ${mailboxes.length === 1 ? 'mailbox' : 'mailboxes'}`,
    rules > 0 && counted(rules, 'rule'),
    contacts > 0 && counted(contacts, 'contact'),
    events > 0 && counted(events, 'event'),
  ].filter((part) => part !== false);
  // With every count at zero the join is empty, and the sentence reads "Brought back your
  // settings."
  const sentences = [`Brought back ${parts.join(', ') || 'your settings'}.`];
  if (keptOff) sentences.push('Auto-reply and forwarding stay off until you turn them on.');
  if (settings > 0) sentences.push('Your layout shows the next time Mail starts.');
  if (missing.length === 0) return sentences.join(' ');
  const whose = missing.length === 1 ? 'its' : 'their';
  return `${sentences.join(' ')}\nAdd ${missing.join(', ')}, then bring it back again for ${whose} settings.`;
}

/** Of a file that is not whole. Empty for any other. */
export function saidOfUnreadable(unreadable: unknown): string {
  // A missing or malformed value has no fields here; Number(undefined) is NaN, which is not above
  // 0, so the answer is empty.
  const { contacts, events } = fieldsOf(unreadable);
  const parts = [
    Number(contacts) > 0 && counted(Number(contacts), 'contact'),
    Number(events) > 0 && counted(Number(events), 'event'),
  ].filter((part) => part !== false);
  return parts.length > 0 ? `\nNot in the file, because they could not be read: ${parts.join(' and ')}.` : '';
}
