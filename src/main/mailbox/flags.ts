export const SEEN = '\\Seen';
/** The star on the server. The local star is a column of its own. */
export const FLAGGED = '\\Flagged';

export function parseFlags(stored: string | string[] | null | undefined): string[] {
  if (Array.isArray(stored)) return stored;
  try {
    const flags: unknown = JSON.parse(stored || '[]');
    return Array.isArray(flags) ? flags.map(String) : [];
  } catch {
    return [];
  }
}

/** Mail stored long ago carries the bare word. */
export const isSeenFlag = (flag: string): boolean => flag === SEEN || flag === 'Seen';

export const isSeen = (flags: string[] | null | undefined): boolean => flags?.some(isSeenFlag) ?? false;
