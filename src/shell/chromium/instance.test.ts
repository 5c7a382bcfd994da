/*
 * Tries the folder lock between two real processes. A spawned child takes the lock and prints the
 * launches it hears; the test process is refused, hands a launch over, and gets the lock itself
 * once the child is dead.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { handOver, takeLock } from './instance.ts';

/**
 * The timer keeps the child alive, because the server that takeLock starts is unreferenced.
 */
const COPY = `
  const { takeLock } = await import(process.argv[1]);
  console.log(takeLock(process.argv[2], (launch) => console.log(JSON.stringify(launch))));
  setInterval(() => {}, 1000);
`;

test('one copy holds the folder, hears of the next, and leaves nothing in the way when it is killed', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'instance-'));
  let copy: ChildProcess | undefined;
  t.after(() => {
    copy?.kill('SIGKILL');
    rmSync(folder, { recursive: true });
  });
  const file = new URL('./instance.ts', import.meta.url).href;
  const holder = spawn(process.execPath, ['--input-type=module', '-e', COPY, file, folder]);
  copy = holder;
  assert.equal(String(await once(holder.stdout, 'data')), 'true\n');
  assert.equal(statSync(join(folder, 'instance.sock')).mode & 0o777, 0o600);

  const unheard = () => assert.fail('This copy holds nothing.');
  assert.equal(takeLock(folder, unheard), false);
  const launch = { argv: ['veltrane', 'mailto:ada@example.org?subject=Hi\nthere'], cwd: '/home/ada' };
  // The listener is attached before the hand-over starts, since the child prints the launch as
  // soon as it has it.
  const [[heard]] = await Promise.all([once(holder.stdout, 'data'), handOver(folder, launch)]);
  assert.deepEqual(JSON.parse(String(heard)), launch);

  holder.kill('SIGKILL');
  // The lock is freed when the process has ended, not when the signal is sent, so the exit comes
  // first.
  await once(holder, 'exit');
  assert.equal(takeLock(folder, unheard), true);
});
