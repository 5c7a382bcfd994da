import { configOf, secretScope } from './config.ts';
import type { Mailbox } from './index.ts';
import { credentialOf } from './keys.ts';
import { cancelSend } from './outbox.ts';
import { accountPrefs, aliasSignatureKey } from './prefs.ts';
import { forgetPreference } from './unsealed.ts';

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
    mailbox.deeds.hangUp(accountId);
    if (token !== null) setImmediate(() => handBack(mailbox, token));
  }
  mailbox.store.scrub();
  return true;
}

function deleteRows(mailbox: Mailbox, accountId: number): void {
  const { store } = mailbox;
  // What still waits never leaves, nor what is on its way to a server that does not have it whole: the calendar must not
  // count those guests as told.
  store.requeueInterrupted({ accountId });
  for (const { id } of mailbox.outbox(accountId)) cancelSend(mailbox, accountId, id);
  store.sql('DELETE FROM accounts WHERE id = ?').run(accountId);
  for (const name of Object.values(accountPrefs(accountId))) forgetPreference(store, name);
  store.sql("DELETE FROM secrets WHERE scope = 'app' AND name GLOB ?").run(aliasSignatureKey(accountId, '*'));
  store.owe({ kind: 'forget-mailbox', accountId });
}

/** So that the person's Google account stops listing this program. A removal never waits for it. */
async function handBack(mailbox: Mailbox, token: string): Promise<void> {
  await mailbox.google?.revoke({ token }).catch(() => {});
}
