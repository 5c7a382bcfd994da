/** A UID set travels on the command line, which RFC 2683, section 3.2.1.5, wants kept under about a kilobyte. */
export const MOST_UIDS_AT_ONCE = 50;

/** The distinct UIDs among what was handed in, in its order. */
export function distinctUids(uids: Iterable<unknown>): number[] {
  const numbers = Array.from(uids, Number).filter((uid) => Number.isSafeInteger(uid) && uid > 0);
  return [...new Set(numbers)];
}

export function batchesOf(uids: number[]): number[][] {
  const batches: number[][] = [];
  for (let at = 0; at < uids.length; at += MOST_UIDS_AT_ONCE) batches.push(uids.slice(at, at + MOST_UIDS_AT_ONCE));
  return batches;
}
