import type { MailPage } from './page-names.ts';

export const PATIENCE_MS = 4000;

/**
 * The text of a call that runs a function in a page, the mail page unless it says otherwise. The function sees the
 * page's own names in its first argument, where it can also set them, and nothing of the module it is written in.
 */
export function inPage<Answer, Given extends unknown[], Page = MailPage>(
  work: (page: Page, ...given: Given) => Answer,
  ...given: Given
): string {
  const values = given.map((value) => JSON.stringify(value) ?? 'undefined');
  return `(${work})(${['globalThis', ...values].join(', ')})`;
}

/** The text of a wait, looking once a frame, until it holds in the page. It answers whether it ever did. */
export function untilInPage<Given extends unknown[]>(
  holds: (page: MailPage, ...given: Given) => unknown,
  ...given: Given
): string {
  const wait = async (isSo: () => unknown, patience: number): Promise<boolean> => {
    const end = performance.now() + patience;
    while (!isSo()) {
      if (performance.now() > end) return false;
      await new Promise(requestAnimationFrame);
    }
    return true;
  };
  return `(${wait})(() => ${inPage(holds, ...given)}, ${PATIENCE_MS})`;
}
