import { $ } from '../kit/elements.ts';
import type { Conversation } from '../kit/neighbours.ts';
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

/** Delete is final for this conversation: it lies in a bin, or only this computer has it. */
export const deletesForGood = (row: Pick<Conversation, 'onlyHere'> | null | undefined): boolean =>
  inBin() || row?.onlyHere === true;
