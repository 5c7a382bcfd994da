import { THREAD_KEY } from '@veltrane/desktop-core';
import type { Mailbox } from './index.ts';
import { accountPref, setAccountPref } from './prefs.ts';

/** A list that nobody prunes must not grow without end. */
const MOST_MUTED = 2000;

export function muted(mailbox: Mailbox, accountId: number): Set<string> {
  const ids = idsIn(accountPref(mailbox, accountId, 'muted'));
  return new Set(ids.map((threadId) => mailbox.store.presentThread({ accountId, threadId })));
}

function idsIn(stored: string | null): string[] {
  try {
    const list: unknown = JSON.parse(stored || '[]');
    return Array.isArray(list) ? list.map(String) : [];
  } catch {
    return [];
  }
}

/** What another computer muted joins what was muted here. */
export function withMuted(mailbox: Mailbox, accountId: number, brought: string): string {
  const all = new Set([...idsIn(brought), ...muted(mailbox, accountId)]);
  return JSON.stringify([...all].slice(-MOST_MUTED));
}

export function isMuted(mailbox: Mailbox, accountId: number, threadId: string): boolean {
  return muted(mailbox, accountId).has(mailbox.store.presentThread({ accountId, threadId }));
}

export function setMuted(mailbox: Mailbox, accountId: number, threadId: string, on: boolean): { muted: boolean } {
  const list = muted(mailbox, accountId);
  const present = mailbox.store.presentThread({ accountId, threadId });
  if (on) list.add(present);
  else list.delete(present);
  setAccountPref(mailbox, accountId, 'muted', JSON.stringify([...list].slice(-MOST_MUTED)));
  if (on) mailbox.store.setDone({ accountId, threadId, done: true });
  return { muted: on };
}

/** Files what a fetch brought into muted conversations. */
export function applyMutes(mailbox: Mailbox, accountId: number): void {
  const reopened = mailbox.store
    .sql(`
      SELECT DISTINCT ${THREAD_KEY} FROM messages
      WHERE account_id = ? AND done_at IS NULL AND ${THREAD_KEY} IN (SELECT value FROM json_each(?))`)
    .pluck()
    .all(accountId, JSON.stringify([...muted(mailbox, accountId)])) as string[];
  if (reopened.length === 0) return;
  mailbox.store.transaction(() => {
    for (const threadId of reopened) mailbox.store.setDone({ accountId, threadId, done: true });
  });
}
