/*
 * Feeds one reporter six odd thrown values while its writer and its clearing both fail, then lets
 * the clearing work and fills the reporter past its limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CrashReport, CrashReporter } from './crash-reporter.ts';

test('whatever was thrown gives one report, also when the writer fails', (t) => {
  t.mock.method(console, 'error', () => {});
  const written: CrashReport[] = [];
  let locked = true;
  const reporter = new CrashReporter({
    appName: 'App',
    appVersion: '1.0',
    writer: (report) => {
      written.push(report);
      // The report is held before the writer runs, so a full disk takes nothing from pending().
      throw new Error('disk full');
    },
    clear: () => {
      if (locked) throw new Error('locked');
    },
  });
  const unreadable = Object.defineProperty(new Error(), 'message', {
    get: () => {
      throw new Error('no');
    },
  });
  const failure = Object.assign(new TypeError('broke', { cause: 'private' }), { address: 'ann@x.org' });
  // String() throws for an object without a prototype, and so does reading the last one's message;
  // both end as a report named 'unknown'.
  for (const thrown of [failure, 'text', null, Object.create(null), Symbol('s'), unreadable]) {
    reporter.record(thrown, { where: 'main' });
  }
  assert.equal(written.length, 6);
  assert.deepEqual(reporter.pending(), written);
  const [first] = written;
  assert.deepEqual([first?.name, first?.message, first?.app, first?.fatal], ['TypeError', 'broke', 'App', false]);
  assert.doesNotMatch(JSON.stringify(first), /private|ann@x/);

  assert.equal(reporter.discardAll(), false);
  assert.equal(reporter.pending().length, 6);
  locked = false;
  assert.equal(reporter.discardAll(), true);
  assert.deepEqual(reporter.pending(), []);

  // Of these 1000 only the first 200 are held; the fatal one passes the limit as number 201.
  for (let tick = 0; tick < 1000; tick += 1) reporter.record('again', { where: 'main' });
  reporter.record('the end', { where: 'main', fatal: true });
  assert.deepEqual([reporter.pending().length, reporter.pending().at(-1)?.message], [201, 'the end']);
});
