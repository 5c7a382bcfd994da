import type { Store } from '@veltrane/desktop-core';
import type { ImapSession, OpenedFolder, UidRange } from './imap.ts';

interface Wanted {
  /** The newest messages that are to be here. Null or 0: all. */
  limit: number | null | undefined;
  /** How many were held before under other numbers: no fewer are to be here again. */
  heldBefore: number;
  /** How many more below those that are here. */
  more: number;
}

/**
 * The lowest UID that is fetched, with the newest messages above it. Once measured it stays: measured at every fetch, it
 * would bring an old message for each one deleted. It moves down for a larger limit than before, and while mail that was
 * held under earlier numbers is still missing.
 */
export async function lowerEnd(
  { store, client, accountId }: { store: Store; client: Pick<ImapSession, 'uidAt' | 'uidsWithin'>; accountId: number },
  folder: string,
  { uidvalidity, uidnext, exists }: OpenedFolder,
  { limit, heldBefore, more }: Wanted,
): Promise<number> {
  if (!limit) return 1;
  const kept = store.fetchedWindow({ accountId, folder });
  if (kept.lowest !== null && limit <= kept.depth && more === 0) return kept.lowest;
  const lowest = kept.lowest ?? store.lowestFetched({ accountId, folder, uidvalidity });
  let wanted = Math.max(limit, lowest === null ? heldBefore : 0);
  if (kept.lowest !== null) {
    // New mail has made the window deeper than it was measured: what is added lies below all of it.
    const inside = await client.uidsWithin(folder, [{ lo: kept.lowest, hi: uidnext }]);
    const longer = inside.length + Math.max(limit - kept.depth, more);
    wanted = limit > kept.depth ? Math.max(limit, longer) : longer;
  }
  const measured = exists <= wanted ? 1 : await client.uidAt(folder, exists - wanted + 1);
  // Nearly everything was deleted since the folder was opened: the next fetch measures it.
  if (measured === null) return lowest ?? uidnext;
  const lo = Math.min(measured, lowest ?? measured);
  store.keepWindow({ accountId, folder, lowest: lo, depth: Math.max(limit, kept.depth) });
  return lo;
}

/** Chunks of so many messages. Numbers without one cost a request of their own only when there are more of them than that. */
export async function planChunks(
  client: Pick<ImapSession, 'uidsWithin'>,
  folder: string,
  gaps: UidRange[],
  size: number,
): Promise<UidRange[]> {
  const numbers = gaps.reduce((sum, { lo, hi }) => sum + hi - lo + 1, 0);
  if (numbers <= size) return splitIntoChunks(gaps, size);
  return splitIntoChunks(gaps, size, await client.uidsWithin(folder, gaps));
}

/**
 * Newest first: the mail a person is waiting for. With the UIDs that exist, a chunk holds so many of them and covers the
 * holes between; without, every number counts.
 */
export function splitIntoChunks(gaps: UidRange[], size: number, existing?: number[]): UidRange[] {
  const chunks: UidRange[] = [];
  for (const gap of gaps) {
    const inside = existing?.filter((uid) => uid >= gap.lo && uid <= gap.hi).sort((one, other) => one - other);
    const count = inside ? inside.length : gap.hi - gap.lo + 1;
    let { lo } = gap;
    for (let last = size - 1; last < count - 1; last += size) {
      const hi = inside?.[last] ?? gap.lo + last;
      chunks.push({ lo, hi });
      lo = hi + 1;
    }
    chunks.push({ lo, hi: gap.hi });
  }
  return chunks.reverse();
}
