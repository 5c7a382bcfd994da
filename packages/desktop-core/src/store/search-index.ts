import type { MessageKey } from '../records.ts';
import type { Store } from './index.ts';

export function indexMessage(store: Store, m: MessageKey & { subject: string; sender: string; body: string }): void {
  store.atomic(() => {
    unindexMessage(store, m);
    const { lastInsertRowid } = store
      .sql('INSERT INTO search_map (account_id, folder, uidvalidity, uid) VALUES (?, ?, ?, ?)')
      .run(m.accountId, m.folder, m.uidvalidity, m.uid);
    store
      .sql('INSERT INTO message_search (rowid, subject, sender, body) VALUES (?, ?, ?, ?)')
      .run(lastInsertRowid, m.subject, m.sender, m.body);
  });
}

export function unindexMessage(store: Store, key: MessageKey): void {
  store.atomic(() => {
    const id = store
      .sql('DELETE FROM search_map WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ? RETURNING id')
      .pluck()
      .get(key.accountId, key.folder, key.uidvalidity, key.uid);
    if (id !== undefined) store.sql('DELETE FROM message_search WHERE rowid = ?').run(id);
  });
}

/** Takes out many at once, in the order of the index: in any other it costs thirty times as much. */
export function unindexWhere(store: Store, where: string, values: (string | number)[]): void {
  const ids = store
    .sql(`DELETE FROM search_map WHERE ${where} RETURNING id`)
    .pluck()
    .all(...values) as number[];
  const forget = store.sql('DELETE FROM message_search WHERE rowid = ?');
  for (const id of ids.sort((one, other) => one - other)) forget.run(id);
}
