/*
 * Reads and writes named preferences through the mailbox service, wrapping a read's value in an
 * object for the page.
 */
import type { PreferenceOperations } from '../../bridge/operations/preferences.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const preferenceHandlers: HandlersOf<PreferenceOperations> = {
  pref: (name) => ({ value: built('mailbox').pref(name) }),
  setPref: (name, value) => built('mailbox').setPref(name, value),
};
