// A process of its own that opens nothing but a window with one word, and tells when that was painted.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openPage, stopEngine } from '../../src/shell/chromium/engine.ts';
import { setPath } from '../../src/shell/chromium/paths.ts';

const WORD = 'data:text/html,<title>bare</title><p>Hello';
/**
 * `buffered: true` also hands over a paint that happened before the observer was made. Adding
 * `timeOrigin` turns the page's own clock into milliseconds since the epoch, which a parent
 * process can compare with its `Date.now()`.
 */
const PAINTED = `new Promise((done) => new PerformanceObserver((list) => {
  const [paint] = list.getEntriesByName('first-contentful-paint');
  if (paint) done(performance.timeOrigin + paint.startTime);
}).observe({ type: 'paint', buffered: true }))`;

const home = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
setPath('userData', home);
const { channel } = await openPage();
await channel.send('Runtime.runIfWaitingForDebugger');
await channel.send('Page.enable');
/**
 * The listener is in place before the navigation starts, so a page that loads at once cannot fire
 * its event unheard.
 */
const loaded = new Promise<void>((done) => channel.on('Page.loadEventFired', () => done()));
await channel.send('Page.navigate', { url: WORD });
await loaded;
const answer = await channel.send('Runtime.evaluate', {
  expression: PAINTED,
  awaitPromise: true,
  returnByValue: true,
});
// Outside a forked process there is no `process.send`, and the figure is dropped.
process.send?.(Number(answer.result.value));
await stopEngine();
rmSync(home, { recursive: true, force: true });
process.exit();
