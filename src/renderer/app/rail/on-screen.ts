import { accountId, unified } from '../state.ts';

/**
 * The mailbox whose mail is on screen, or "all". Whoever waited compares: what is still true of the old one must not be
 * painted, offered or done in the new one.
 */
export const mailboxOnScreen = (): number | 'all' | null => (unified() ? 'all' : accountId);
