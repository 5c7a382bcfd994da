import { frame } from '../frame.ts';
import { messageOf, tagged } from '../log.ts';
import type { Mailbox } from '../mailbox/index.ts';

const report = (failure: unknown): void => tagged('outbox')(messageOf(failure));

/** Every mailbox at once, each against its own server; a tick does not wait for the one before. */
export function outboxTick(): void {
  if (frame.mailbox) sendAll(frame.mailbox).catch(report);
}

async function sendAll(mailbox: Mailbox): Promise<void> {
  for (const { id } of mailbox.list()) sendOne(mailbox, id).catch(report);
}

async function sendOne(mailbox: Mailbox, accountId: number): Promise<void> {
  // A broken automatic reply must not keep ordinary mail from going.
  await mailbox.autoSend(accountId).catch((failure) => tagged('auto')(messageOf(failure)));
  await mailbox.flushOutbox(accountId);
  // Never earlier: until the message has gone, "Take it back" may still need the draft.
  frame.drafts?.reap({ accountId });
}
