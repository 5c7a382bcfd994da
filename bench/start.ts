/*
 * Launches the program five times, each on a new computer from the test support, and prints the
 * median of two figures: the time to the first paint and the mean time of a call from the page and
 * back.
 */
import { newComputer, Program, until } from '../test/support/program.ts';

const RUNS = 5;

const median = (figures: number[]): number => figures.toSorted((a, b) => a - b)[figures.length >> 1] ?? Number.NaN;

/** From the start of the process to the first words on the window, in milliseconds; then one question to the store. */
async function measure(): Promise<{ painted: number; roundTrip: number }> {
  using computer = newComputer();
  // Wall-clock time, because the page's timeOrigin plus startTime is on that clock too.
  // performance.now() counts from a different origin in each process.
  const started = Date.now();
  await using program = await new Program(computer).loaded();
  const paintedAt = () =>
    program.page<number | null>(`(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint ? performance.timeOrigin + paint.startTime : null;
    })()`);
  await until(async () => (await paintedAt()) !== null, 'the first paint');
  // The 500 calls run one after another, so their total divided by 500 is the time of a single
  // trip.
  const roundTrip = await program.page<number>(`(async () => {
    const started = performance.now();
    for (let asked = 0; asked < 500; asked += 1) await vtr.checkMinutes();
    return (performance.now() - started) / 500;
  })()`);
  return { painted: ((await paintedAt()) ?? Number.NaN) - started, roundTrip };
}

const runs = [];
for (let run = 0; run < RUNS; run += 1) runs.push(await measure());
console.log(`start to a painted window   ${median(runs.map((run) => run.painted)).toFixed(0)} ms (wanted: under 1500)`);
console.log(`bridge round trip           ${median(runs.map((run) => run.roundTrip)).toFixed(2)} ms (wanted: under 2)`);
