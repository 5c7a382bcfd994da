import type { TestContext } from 'node:test';

/** Puts the computer into a time zone until the test is over. A test may move it on by `process.env.TZ`. */
export function liveIn(t: TestContext, zone: string): void {
  const before = process.env.TZ;
  process.env.TZ = zone;
  t.after(() => {
    if (before === undefined) delete process.env.TZ;
    else process.env.TZ = before;
  });
}
