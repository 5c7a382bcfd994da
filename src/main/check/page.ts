import type { MailPage } from './page-names.ts';

/**
 * The text of a call that runs a function in the mail page. The function sees the page's own names in its first
 * argument, where it can also set them, and nothing of the module it is written in.
 */
export function inPage<Answer, Given extends unknown[]>(
  work: (page: MailPage, ...given: Given) => Answer,
  ...given: Given
): string {
  const values = given.map((value) => JSON.stringify(value) ?? 'undefined');
  return `(${work})(${['globalThis', ...values].join(', ')})`;
}
