import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RangeAsk, Reconciled, ServerAnswer, Store } from '@veltrane/desktop-core';
import type { FlagsAnswer, ImapSession, OpenedFolder } from './imap.ts';

/** Messages compared in one turn: some milliseconds of work. */
const SLICE = 200;
/** From so many on, the store's own thread had better do it. */
const MUCH = 2_000;

/**
 * Does here what another program did with the mail of a folder: read and starred, moved and deleted. Nothing is changed by
 * an answer that is not whole. `fetch` brings messages that are there and not held. Answers how many were changed here.
 */
export async function followServer(
  store: Store,
  client: Pick<ImapSession, 'flagsFrom'>,
  window: RangeAsk,
  opened: OpenedFolder,
  fetch: (uids: number[]) => Promise<unknown>,
): Promise<number> {
  const { folder, lo, hi } = window;
  const { uidnext, exists, modseq } = opened;
  const before = store.checkedState(window);
  const isCounted = modseq !== null && before !== null && before.modseq !== null;
  if (isCounted && before.modseq === modseq && before.uidnext === uidnext && before.exists === exists) return 0;

  const askedAt = Date.now();
  // With as many messages as before and those that came since, none has gone: only what changed has to be told.
  const noneGone = isCounted && before.exists + store.heldWithin({ ...window, lo: before.uidnext }) === exists;
  // From one message below all that are held: that they follow it without a gap proves that none was left out.
  const place = noneGone ? 1 : Math.max(1, exists - store.heldWithin({ ...window, lo: 1 }));
  if (exists - place > MUCH) store.expectMuch();
  const answer = await client.flagsFrom(folder, place, noneGone ? (before.modseq ?? undefined) : undefined);
  if (!noneGone && !answer.whole) return 0;
  const lowest = place === 1 ? 0 : (answer.messages[0]?.uid ?? 0);
  const { unheld, changed } = await compare(store, answer, { ...window, after: lowest, to: hi, askedAt });
  await fetch(unheld.filter((uid) => uid >= lo));
  if (lowest <= lo) store.noteChecked(window, { uidnext, exists, modseq });
  return changed;
}

/** In slices, so that a folder of 100,000 messages holds up nobody. */
async function compare(
  store: Store,
  { messages, whole }: FlagsAnswer,
  { accountId, folder, uidvalidity, ...part }: Omit<ServerAnswer, 'messages' | 'whole'>,
): Promise<Pick<Reconciled, 'unheld' | 'changed'>> {
  const all: Pick<Reconciled, 'unheld' | 'changed'> = { unheld: [], changed: 0 };
  let { after } = part;
  for (let next = 0; after < part.to; ) {
    const slice = messages.slice(next, next + SLICE);
    const to = Math.min(part.to, slice.length < SLICE ? part.to : (slice.at(-1)?.uid ?? part.to));
    const told = slice.map(({ uid, flags }) => ({ uid, flags: JSON.stringify(flags) }));
    const asked = { accountId, folder, uidvalidity, after, to, messages: told, whole, askedAt: part.askedAt };
    const compared = await store.reconcile(asked);
    all.unheld.push(...compared.unheld);
    all.changed += compared.changed;
    after = compared.reached;
    if (after === to) next += SLICE;
    await nextTurn();
  }
  return all;
}
