import { call } from '../../kit/call.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { refreshOutbox } from '../list/outbox-line.ts';
import { accountId, accounts, setAccountId, setFromName, setSignature } from '../state.ts';

/** Takes a row's mailbox in hand without leaving All mailboxes. */
export async function adoptMailbox(id: number): Promise<void> {
  if (!id || id === accountId) return;
  setAccountId(id);
  await readSignOff(id);
  if (accountId !== id) return;
  refreshOutbox().catch(() => {});
  void neighbours.settings?.mailboxTaken();
}

/** The last mailbox taken in hand wins. Until the answer comes, its words are those that the page has read before. */
export async function readSignOff(id: number): Promise<void> {
  const own = accounts.find((mailbox) => mailbox.id === id)?.identities.find((identity) => identity.own);
  setSignature(own?.signature ?? '');
  setFromName(own?.name ?? '');
  const [signOff, sender] = await Promise.all([
    call(vtr.signature(id)).catch(() => null),
    call(vtr.displayName(id)).catch(() => null),
  ]);
  if (accountId !== id) return;
  setSignature(signOff?.signature ?? '');
  setFromName(sender?.name ?? '');
}
