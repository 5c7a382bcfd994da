import type { Program } from '../test/support/program.ts';

/**
 * Does it in the page, waits until this holds there and is painted, and answers how long that took. The deed first puts
 * the keyboard where a person's press would: bringing it back from a row that goes away takes time of its own.
 */
export const press = (program: Program, deed: string, holds: string): Promise<number> =>
  program.page(`(async () => {
    const started = performance.now();
    const held = new Promise((done) => {
      const watching = new MutationObserver(() => {
        if (!(${holds})) return;
        watching.disconnect();
        done();
      });
      watching.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
    });
    ${deed};
    await held;
    await new Promise(requestAnimationFrame);
    // Its message arrives when the frame has been drawn.
    const { port1, port2 } = new MessageChannel();
    await new Promise((drawn) => {
      port1.onmessage = drawn;
      port2.postMessage(null);
    });
    return performance.now() - started;
  })()`);

export const report = (what: string, times: number[], wanted: string): void => {
  times.sort((one, other) => one - other);
  const figure = (ms = Number.NaN) => `${ms.toFixed(0).padStart(5)} ms`;
  console.log(
    `${what.padEnd(44)}${figure(times[times.length >> 1])}, worst ${figure(times.at(-1))} (wanted: ${wanted})`,
  );
};
