import type { Filed } from '../../send/sent-copies.ts';
import { SyncEngine } from '../../sync/engine.ts';
import { messageOf } from '../log.ts';
import { fetchDepth, withOnlyConnection } from './fetch.ts';
import { syncedFolders } from './folders.ts';
import type { Mailbox } from './index.ts';

/** Fetches what was just filed in Sent, so that a conversation stops waiting on the person once it is answered. */
export function fetchSent(mailbox: Mailbox, accountId: number, filed: Filed): void {
  fetchCopies(mailbox, accountId, filed)
    .then(() => mailbox.onSent?.(accountId))
    // The next fetch brings them.
    .catch((failure) => mailbox.log(`could not fetch what was sent: ${messageOf(failure)}`));
}

async function fetchCopies(mailbox: Mailbox, accountId: number, { folder, messageIds }: Filed): Promise<void> {
  await withOnlyConnection(mailbox, accountId, async (client) => {
    const { store, log } = mailbox;
    const engine = new SyncEngine({ store, client, accountId, log });
    if (syncedFolders(mailbox, accountId)?.includes(folder) !== false) {
      await engine.syncFolder(folder, { limit: fetchDepth(mailbox, accountId) });
      return;
    }
    // The person wants nothing else of this folder.
    const { uidvalidity } = await client.openFolder(folder);
    for (const messageId of messageIds) {
      await engine.fetchAndStore(folder, await client.searchByMessageId(folder, messageId), uidvalidity);
    }
  });
  mailbox.store.emptySent({ accountId });
}
