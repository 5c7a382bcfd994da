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

/** Rows of earlier versions hold the bare word. */
export function isSeen(flags: string | null): boolean {
  return flagList(flags).some((flag) => flag === '\\Seen' || flag === 'Seen');
}

export function isFlagged(flags: string | null): boolean {
  return flagList(flags).includes('\\Flagged');
}

export function isDraft(flags: string | null): boolean {
  return flagList(flags).includes('\\Draft');
}
