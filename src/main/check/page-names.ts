type Modules = [
  typeof import('../../renderer/addresses.ts'),
  typeof import('../../renderer/brief.ts'),
  typeof import('../../renderer/app/ask.ts'),
  typeof import('../../renderer/app/call.ts'),
  typeof import('../../renderer/app/elements.ts'),
  typeof import('../../renderer/app/failure.ts'),
  typeof import('../../renderer/app/notices.ts'),
  typeof import('../../renderer/app/published.ts'),
  typeof import('../../renderer/app/row-keys.ts'),
  typeof import('../../renderer/app/settings.ts'),
  typeof import('../../renderer/app/state.ts'),
  typeof import('../../renderer/app/sync-status.ts'),
  typeof import('../../renderer/app/undo.ts'),
  typeof import('../../renderer/app/views.ts'),
  typeof import('../../renderer/app/composer/composer.ts'),
  typeof import('../../renderer/app/composer/drafts.ts'),
  typeof import('../../renderer/app/composer/outbox.ts'),
  typeof import('../../renderer/app/composer/outbox-view.ts'),
  typeof import('../../renderer/app/composer/rich-text.ts'),
  typeof import('../../renderer/app/composer/saved-replies.ts'),
  typeof import('../../renderer/app/composer/sending.ts'),
  typeof import('../../renderer/app/composer/state.ts'),
  typeof import('../../renderer/app/composer/written-text.ts'),
  typeof import('../../renderer/app/keys/key-sheet.ts'),
  typeof import('../../renderer/app/list/refresh.ts'),
  typeof import('../../renderer/app/rail/get-mail.ts'),
  typeof import('../../renderer/app/rail/mailboxes.ts'),
  typeof import('../../renderer/app/rail/rail.ts'),
  typeof import('../../renderer/app/reader/reader.ts'),
  typeof import('../../renderer/app/triage/triage.ts'),
];

type All<Types extends unknown[]> = Types extends [infer First, ...infer Rest] ? First & All<Rest> : unknown;

/** The names of the mail page's script, which it keeps on its global object. Add the modules a test needs. */
export type MailPage = All<Modules>;
