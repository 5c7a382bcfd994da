import { type MailView, neighbours } from '../kit/neighbours.ts';

/** The mail view is on every page that has Settings. */
export function mail(): MailView {
  if (!neighbours.mail) throw new Error('There is no mail view on this page.');
  return neighbours.mail;
}

/** What a label calls the mailbox; empty when there is none. */
export const mailboxAddress = (mailbox: number | null): string =>
  mail()
    .mailboxes()
    .find(({ id }) => id === mailbox)?.email ?? '';
