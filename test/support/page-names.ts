type Modules = [
  typeof import('../../src/renderer/addresses.ts'),
  typeof import('../../src/renderer/brief.ts'),
  typeof import('../../src/renderer/app/ask.ts'),
  typeof import('../../src/renderer/app/call.ts'),
  typeof import('../../src/renderer/app/elements.ts'),
  typeof import('../../src/renderer/app/failure.ts'),
  typeof import('../../src/renderer/app/notices.ts'),
  typeof import('../../src/renderer/app/published.ts'),
  typeof import('../../src/renderer/app/row-keys.ts'),
  typeof import('../../src/renderer/app/settings.ts'),
  typeof import('../../src/renderer/app/state.ts'),
  typeof import('../../src/renderer/app/sync-status.ts'),
  typeof import('../../src/renderer/app/undo.ts'),
  typeof import('../../src/renderer/app/views.ts'),
  typeof import('../../src/renderer/app/composer/composer.ts'),
  typeof import('../../src/renderer/app/composer/drafts.ts'),
  typeof import('../../src/renderer/app/composer/outbox.ts'),
  typeof import('../../src/renderer/app/composer/sending.ts'),
  typeof import('../../src/renderer/app/composer/state.ts'),
  typeof import('../../src/renderer/app/keys/key-sheet.ts'),
  typeof import('../../src/renderer/app/list/refresh.ts'),
  typeof import('../../src/renderer/app/rail/get-mail.ts'),
  typeof import('../../src/renderer/app/rail/mailboxes.ts'),
  typeof import('../../src/renderer/app/rail/rail.ts'),
  typeof import('../../src/renderer/app/reader/reader.ts'),
  typeof import('../../src/renderer/app/triage/triage.ts'),
];

type All<Types extends unknown[]> = Types extends [infer First, ...infer Rest] ? First & All<Rest> : unknown;

/** The names of the mail page's script, which it keeps on its global object. Add the modules a test needs. */
export type MailPage = All<Modules>;
