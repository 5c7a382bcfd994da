/*
 * Measures the time from starting the program to its first painted words, beside a process that
 * opens a bare window, and the time of one question over the page's bridge. Both kinds of start
 * alternate for five runs, and the medians are reported.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { newComputer, Program, until } from '../../test/support/program.ts';
import { median, report } from './report.ts';

const RUNS = 5;

/** From the start of the process to the first words on the window, in milliseconds; then one question to the store. */
async function measure(): Promise<{ painted: number; roundTrip: number }> {
  using computer = newComputer();
  // The paint is told by another process, so both ends are taken as milliseconds since the epoch.
  // Started at 1,000, with a page origin of 1,300 and a paint 250 after it, the answer is 550.
  const started = Date.now();
  // Declared after `computer` and therefore disposed before it: the program ends first.
  await using program = await new Program(computer).loaded();
  const paintedAt = () =>
    program.page<number | null>(`(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint ? performance.timeOrigin + paint.startTime : null;
    })()`);
  // Before the first paint the page answers null, so it is asked again until there is an entry.
  await until(async () => (await paintedAt()) !== null, 'the first paint');
  // 500 questions, each sent after the answer to the last; the mean evens out the coarse clock of
  // a page.
  const roundTrip = await program.page<number>(`(async () => {
    const started = performance.now();
    for (let asked = 0; asked < 500; asked += 1) await vtr.checkMinutes();
    return (performance.now() - started) / 500;
  })()`);
  return { painted: ((await paintedAt()) ?? Number.NaN) - started, roundTrip };
}

/** The same for a process that opens nothing but a window. */
async function bareWindow(): Promise<number> {
  const started = Date.now();
  const [painted] = await once(fork(join(import.meta.dirname, 'bare-window.ts')), 'message');
  return Number(painted) - started;
}

const runs: (Awaited<ReturnType<typeof measure>> & { bare: number })[] = [];
for (let run = 0; run < RUNS; run += 1) runs.push({ ...(await measure()), bare: await bareWindow() });
const [painted, bare] = [median(runs.map((run) => run.painted)), median(runs.map((run) => run.bare))];
report('start to a painted window', `${painted.toFixed(0)} ms`);
report('  beside a bare window', `${(painted / bare).toFixed(1)} times`, 'up to 1.5 times');
report('bridge round trip', `${median(runs.map((run) => run.roundTrip)).toFixed(2)} ms`, 'under 2 ms');
