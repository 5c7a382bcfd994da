export * from './automatic-mail.ts';
export * from './badge.ts';
export * from './crash-reporter.ts';
export * from './file-faults.ts';
export * from './hello.ts';
export { tidy } from './icalendar/feed.ts';
export * from './icalendar/from-file.ts';
export * from './icalendar/sentences.ts';
export * from './icalendar/write.ts';
export * from './mbox.ts';
export { movedRule, type SeriesStart } from './moved-rule.ts';
export { of } from './of.ts';
export * from './query.ts';
export * from './quiet-hours.ts';
export * from './reading.ts';
export * from './records.ts';
export * from './refusal.ts';
export * from './rules.ts';
export { GONE } from './store/absent.ts';
export type { PutEvent } from './store/calendar.ts';
export type { PutContact } from './store/contacts.ts';
export { oneOfEach } from './store/copies.ts';
export type { Completed, Delivered, DeliveredMessage, Delivery } from './store/deliveries.ts';
export { DraftWriter } from './store/draft-writer.ts';
export {
  DRAFT_HANDED_OFF,
  DRAFT_OPEN,
  type DraftAttachment,
  type DraftRow,
  type DraftSave,
  type DraftSaved,
  type DraftSaveFields,
} from './store/drafts.ts';
export type { FeedStored, FetchedFeed } from './store/feeds.ts';
export type { ReadPortion } from './store/folder-read.ts';
export { Store, type StoreOptions } from './store/index.ts';
export type { FolderRow, ListAsk } from './store/lists.ts';
export type { FolderAsk, LongWork } from './store/long-work.ts';
export type { MessageBrief, MessageRow, PutMessage } from './store/messages.ts';
export { type Migration, migrateSchema } from './store/migrations.ts';
export { movedDates, occurrenceOn } from './store/moved-dates.ts';
export { readExclusions } from './store/occurrences.ts';
export type { OutboxInvite, Queued } from './store/outbox.ts';
export type { RangeAsk } from './store/ranges.ts';
export type { Unreadable } from './store/readable-part.ts';
export type { Reconciled, ServerAnswer } from './store/reconcile.ts';
export { findRemains, missWhenGone } from './store/remains.ts';
export { MAILBOX_TABLES, SCHEMA_VERSION, THREAD_KEY } from './store/schema.ts';
export { type SafeStorage, type SecretBackend, type SecretStore, secureStorageBackend } from './store/secrets.ts';
export type { SentCopy } from './store/sent-copies.ts';
export type { AttachmentState, ServiceAttachment } from './store/service-attachment.ts';
export * from './updates.ts';
export { vcardText } from './vcard-lines.ts';
export {
  allZones,
  localZone,
  partsOf,
  readZoneAnew,
  resolveZoned,
  wallOf,
  type ZoneParts,
  zonePartsAt,
} from './zones.ts';
