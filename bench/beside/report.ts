/** One line: what was measured, its figure, and what is wanted of it. */
export function report(what: string, figure: string, wanted = ''): void {
  console.log(`${what.padEnd(52)}${figure.padStart(14)}${wanted && `   (wanted: ${wanted})`}`);
}

export const share = (part: number, whole: number): string => `${((part / whole) * 100).toFixed(0)} %`;

export const median = (figures: number[]): number =>
  figures.toSorted((one, other) => one - other)[figures.length >> 1] ?? Number.NaN;

/** One way after the other, several times over: what else the machine does disturbs them alike. Answers the medians. */
export async function inTurns<Way extends string>(
  rounds: number,
  ways: Record<Way, () => Promise<number>>,
): Promise<Record<Way, number>> {
  const names = Object.keys(ways) as Way[];
  const figures = names.map((): number[] => []);
  for (let round = 0; round < rounds; round += 1) {
    for (const [index, name] of names.entries()) figures[index]?.push(await ways[name]());
  }
  return Object.fromEntries(names.map((name, index) => [name, median(figures[index] ?? [])])) as Record<Way, number>;
}

export async function secondsOf(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return (performance.now() - started) / 1000;
}

/** Processor time of this thread in milliseconds: other programs do not count. */
export function busy(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}
