// Loaded into the program that a test starts. Runs what the test sends, in the main process, and answers over the
// channel between the two.
const AsyncFunction = Object.getPrototypeOf(async () => {}).constructor;

process.on('message', async ({ id, code }: { id: number; code: string }) => {
  try {
    // Not earlier: the program loads its own modules in its own order.
    const { frame } = await import('../../src/main/frame.ts');
    const shell = await import('../../src/shell/index.ts');
    const value = await new AsyncFunction('frame', 'shell', code)(frame, shell);
    process.send?.({ id, value });
  } catch (failure) {
    process.send?.({ id, failure: failure instanceof Error ? failure.stack : String(failure) });
  }
});
process.channel?.unref();
// The test is gone, and nobody else would end this program.
process.on('disconnect', () => process.exit(1));

/** A script that every page runs before its own. */
const pageScript = process.env.TEST_PAGE_SCRIPT;
if (pageScript) {
  const { app } = await import('../../src/shell/index.ts');
  app.on('web-contents-created', (_event, contents) => {
    // A view over a page has no page of its own.
    contents.debugger?.sendCommand('Page.addScriptToEvaluateOnNewDocument', { source: pageScript });
  });
}
