import { type Shape, type ShapesOf, text } from './shapes.ts';

/**
 * Every preference of the whole program, and whether a set-up file takes it to another computer. A file lists them in
 * this order. What describes this computer, or was asked once here, stays.
 */
export const PREFERENCES = {
  after_leave: true,
  all_mailboxes: true,
  hello_off: true,
  list_compact: true,
  notify_mail: true,
  notify_preview: true,
  notify_sound: true,
  quiet_from: true,
  quiet_to: true,
  rail_narrow: true,
  reader_off: true,
  reader_place: true,
  remind_minutes: true,
  saved_replies: true,
  sync_minutes: true,
  /** The file has a section of its own for them. */
  rules: false,
  email_app_answer: false,
  'list-sort': false,
  'list-filters': false,
  list_w: false,
  cal_day_w: false,
  people_w: false,
  seen_welcome: false,
  /** What became of the store, until the person has read it. */
  store_note: false,
  update_auto: false,
  update_declined: false,
  /** From the time when all mailboxes were away together. Read where a mailbox has no choice of its own. */
  ooo_enabled: false,
  ooo_message: false,
  fwd_enabled: false,
  fwd_to: false,
} as const;

export type ProgramPreference = keyof typeof PREFERENCES;

/** What one mailbox is set to, with its number behind the colon. `accountPrefs` says which go with the mailbox. */
type MailboxPreference =
  | `${'signature' | 'display_name' | 'synced_folders' | 'fetch_depth' | 'junk_folder' | 'trash_folder' | 'namespaces' | 'known_folders' | 'muted'}:${number}`
  | `${'auto_seen' | 'rules_seen' | 'ooo_enabled' | 'ooo_message' | 'ooo_from' | 'ooo_to' | 'fwd_enabled' | 'fwd_to' | 'ooo_since' | 'fwd_since'}:${number}`
  | `signature:${number}:${number | '*'}`;

export type PreferenceName = ProgramPreference | MailboxPreference;

export interface PreferenceOperations {
  /** Null when it was never set. */
  pref(name: PreferenceName): { value: string | null };
  setPref(name: PreferenceName, value: string): { name: string; value: string };
}

/** Any text passes: under a name that is not on the list stands nothing that anybody reads. */
const preferenceName = text as Shape<PreferenceName>;

export const preferenceOperations: ShapesOf<PreferenceOperations> = {
  pref: [preferenceName],
  setPref: [preferenceName, text],
};
