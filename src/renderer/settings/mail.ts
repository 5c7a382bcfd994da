import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';
import { type MailView, neighbours } from '../kit/neighbours.ts';

/** The mail view is on every page that has Settings. */
export function mail(): MailView {
  if (!neighbours.mail) throw new Error('There is no mail view on this page.');
  return neighbours.mail;
}

export const mailboxRecord = (mailbox: number | null): MailboxRecord | undefined =>
  mail()
    .mailboxes()
    .find(({ id }) => id === mailbox);

/** What a label calls the mailbox; empty when there is none. */
export const mailboxAddress = (mailbox: number | null): string => mailboxRecord(mailbox)?.email ?? '';
