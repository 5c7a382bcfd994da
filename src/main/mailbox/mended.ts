import { messageOf } from '../log.ts';
import type { Mailbox } from './index.ts';

/** A password, a sign-in or a server was proved and saved: nothing goes on with the old one or waits because of it. */
export function signInMended(mailbox: Mailbox, accountId: number): void {
  mailbox.deeds.hangUp(accountId);
  sendHeldUp(mailbox, accountId, { evenPutOff: true });
}

/**
 * The network is there again: what found none goes at once. What a server itself put off keeps its pause, or that server
 * would be asked more often the more mail is fetched.
 */
export const serverReached = (mailbox: Mailbox, accountId: number): void =>
  sendHeldUp(mailbox, accountId, { evenPutOff: false });

function sendHeldUp(mailbox: Mailbox, accountId: number, how: { evenPutOff: boolean }): void {
  if (mailbox.store.sendWaitingNow({ accountId, ...how }) === 0) return;
  mailbox.flushOutbox(accountId).catch((failure) => mailbox.log(`could not send what waited: ${messageOf(failure)}`));
}
