// All that reads what strangers write. The store is not among it, so that threads which only read start soon.
export * from './addresses.ts';
export { isAutomatic } from './automatic-mail.ts';
export * from './content/attached-files.ts';
export { wordsOf } from './content/letter.ts';
export * from './content/links.ts';
export * from './content/message-text.ts';
export * from './content/plain-text.ts';
export * from './content/sanitise.ts';
export * from './content/secured.ts';
export { cut } from './cut.ts';
export * from './icalendar/read.ts';
export * from './outside-hosts.ts';
