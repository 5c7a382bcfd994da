import type { CredentialChanged, MailboxAdded } from './accounts.ts';
import type { Mailbox } from './index.ts';

export async function addMicrosoft(_mailbox: Mailbox, _details: { email: string }): Promise<MailboxAdded> {
  throw new Error('not built yet');
}

export async function addGoogle(_mailbox: Mailbox, _details: { email: string }): Promise<MailboxAdded> {
  throw new Error('not built yet');
}

export async function signInAgain(_mailbox: Mailbox, _accountId: number): Promise<CredentialChanged> {
  throw new Error('not built yet');
}
