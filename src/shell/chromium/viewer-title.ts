import { setTimeout as sleep } from 'node:timers/promises';
import type { EnginePage } from './page.ts';

const LOOK_AGAIN_MS = 100;
/** Large files on slow machines are read by then. */
const READING_LIMIT_MS = 30_000;

/** The viewer of PDF files puts the file's own title into the window's bar once it has read it, and tells nobody. */
export async function watchViewerTitle(
  page: EnginePage,
  expected: () => string,
  titled: (title: string) => void,
): Promise<void> {
  const end = performance.now() + READING_LIMIT_MS;
  while (performance.now() < end) {
    const { targetInfo } = await page.send('Target.getTargetInfo');
    if (targetInfo.title !== expected()) titled(targetInfo.title);
    await sleep(LOOK_AGAIN_MS, undefined, { ref: false });
  }
}
