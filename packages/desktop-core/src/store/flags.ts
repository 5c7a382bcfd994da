/** Reads the `flags` column: the JSON list of a message's IMAP flags. Unreadable text counts as no flags. */
function flagList(flags: string | null): string[] {
  if (!flags || flags === '[]') return [];
  try {
    const list: unknown = JSON.parse(flags);
    return Array.isArray(list) ? list.map(String) : [];
  } catch {
    return [];
  }
}

const has = (flags: string | null, flag: string): boolean => flagList(flags).includes(flag);

/** Rows of earlier versions hold the bare word. */
export const isSeen = (flags: string | null): boolean => has(flags, '\\Seen') || has(flags, 'Seen');
export const isFlagged = (flags: string | null): boolean => has(flags, '\\Flagged');
export const isDraft = (flags: string | null): boolean => has(flags, '\\Draft');
/** Marked on the server as deleted, and still there. */
export const isDeleted = (flags: string | null): boolean => has(flags, '\\Deleted');

/** As a set that can be compared. "\Recent" says something about a connection, not about the message. */
function flagSet(flags: string | null): Set<string> {
  const named = flagList(flags).map((flag) => (flag === 'Seen' ? '\\Seen' : flag));
  return new Set(named.filter((flag) => flag !== '\\Recent'));
}

export function sameFlags(one: string | null, other: string | null): boolean {
  return one === other || changesBetween(flagSet(one), flagSet(other)).length === 0;
}

/** The flags here, with every change that the server's went through between the two times it told them. */
export function withChanges(here: string | null, before: string | null, now: string | null): string {
  const is = flagSet(now);
  return changesBetween(flagSet(before), is).reduce((flags, flag) => withFlag(flags, flag, is.has(flag)), here ?? '[]');
}

function changesBetween(one: Set<string>, other: Set<string>): string[] {
  return [...new Set([...one, ...other])].filter((flag) => one.has(flag) !== other.has(flag));
}

/** The same flags with one of them set or taken off. */
export function withFlag(flags: string | null, flag: string, on: boolean): string {
  const changed = flagSet(flags);
  if (on) changed.add(flag);
  else changed.delete(flag);
  return JSON.stringify([...changed]);
}
