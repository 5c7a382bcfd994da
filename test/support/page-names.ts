// The list of modules lies in src/main/check/page-names.ts: add yours there.
export type { MailPage } from '../../src/main/check/page-names.ts';
