import { MAILBOX_TABLES } from '@veltrane/desktop-core';
import { forgetPreference } from '../preferences.ts';
import { configOf, secretScope } from './config.ts';
import type { Mailbox } from './index.ts';
import { credentialOf } from './keys.ts';
import { accountPrefs, aliasSignatureKey } from './prefs.ts';
import type { MessageRef } from './reader.ts';

/**
 * Removes a mailbox and everything this computer holds of it; the mail on its server stays. The credential goes even
 * when the mail cannot be deleted: it would be the worse thing to leave behind.
 */
export function forget(mailbox: Mailbox, accountId: number): true {
  const token = configOf(mailbox, accountId).auth === 'google' ? credentialOf(mailbox, accountId, 'google') : null;
  try {
    mailbox.store.transaction(() => deleteRows(mailbox, accountId));
  } finally {
    mailbox.secrets.deleteScope(secretScope(accountId));
    mailbox.sessionOnly.delete(accountId);
    mailbox.googleKeys.drop(accountId);
    mailbox.microsoftKeys.drop(accountId);
    if (token !== null) setImmediate(() => handBack(mailbox, token));
  }
  mailbox.store.scrub();
  return true;
}

function deleteRows({ store }: Mailbox, accountId: number): void {
  // In the order of the index: in any other it takes several times as long, and every window waits.
  const indexed = store
    .sql('SELECT folder, uidvalidity, uid FROM search_map WHERE account_id = ? ORDER BY id')
    .all(accountId) as MessageRef[];
  for (const message of indexed) store.unindexMessage({ ...message, accountId });
  for (const table of MAILBOX_TABLES) store.db.prepare(`DELETE FROM ${table} WHERE account_id = ?`).run(accountId);
  store.sql('DELETE FROM accounts WHERE id = ?').run(accountId);
  for (const name of Object.values(accountPrefs(accountId))) forgetPreference(store, name);
  store.sql("DELETE FROM secrets WHERE scope = 'app' AND name GLOB ?").run(aliasSignatureKey(accountId, '*'));
  // Last, and by what still points at them: one stored message can serve two mailboxes.
  store.sql('DELETE FROM blobs WHERE NOT EXISTS (SELECT 1 FROM messages WHERE blob_hash = blobs.hash)').run();
}

/** So that the person's Google account stops listing this program. A removal never waits for it. */
async function handBack(mailbox: Mailbox, token: string): Promise<void> {
  await mailbox.google?.revoke({ token }).catch(() => {});
}
