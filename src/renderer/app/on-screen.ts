import { $ } from '../kit/elements.ts';
import { accountId, folder, folderKinds, localView, unified } from './state.ts';

/**
 * The mailbox whose mail is on screen, or "all". Whoever waited compares: what is still true of the old one must not be
 * painted, offered or done in the new one.
 */
export const mailboxOnScreen = (): number | 'all' | null => (unified() ? 'all' : accountId);

/** What is typed into the search box. */
export const searchedFor = (): string => $('q', HTMLInputElement).value.trim();

/** The list on screen is the mailbox's Trash or Junk, where Delete is final. A search looks everywhere. */
export const inBin = (): boolean =>
  !unified() && localView === null && searchedFor() === '' && folder !== null && folderKinds.has(folder);
