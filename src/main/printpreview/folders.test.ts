/*
 * Builds a temporary folder holding an old, a young and an unrelated folder plus a link, then
 * checks that `sweep` removes the old one alone. One fixed `now` sets the ages and is passed to
 * `sweep`, so the one-second margins don't depend on how long the test runs.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PREFIX, SWEEP_AFTER_MS, sweep } from './folders.ts';

test('a start removes the pages that a crash left, and nothing else', (t) => {
  const temporary = mkdtempSync(join(tmpdir(), 'sweep-'));
  t.after(() => rmSync(temporary, { recursive: true }));
  const now = Date.now();
  const folder = (name: string, age: number): void => {
    mkdirSync(join(temporary, name));
    writeFileSync(join(temporary, name, 'print-all.pdf'), 'mail');
    const changed = (now - age) / 1000;
    // Must follow the write, which would otherwise renew the folder's modification time. The times
    // are in seconds.
    utimesSync(join(temporary, name), changed, changed);
  };
  folder(`${PREFIX}old`, SWEEP_AFTER_MS + 1000);
  folder(`${PREFIX}young`, SWEEP_AFTER_MS - 1000);
  folder('another', SWEEP_AFTER_MS * 2);
  // Has the right prefix but is a link, so both it and the folder it points to must survive.
  symlinkSync(join(temporary, 'another'), join(temporary, `${PREFIX}link`));

  assert.equal(sweep(temporary, now), 1);
  assert.deepEqual(readdirSync(temporary).sort(), ['another', `${PREFIX}link`, `${PREFIX}young`]);
  assert.deepEqual(readdirSync(join(temporary, 'another')), ['print-all.pdf']);
});
