/*
 * Runs a short-lived HTTP server for a test on a port the system picks, and ties its shutdown to
 * the test's end.
 */
import { createServer, type RequestListener } from 'node:http';
import type { TestContext } from 'node:test';

/** A web server for one test; answers its address. */
export async function loopbackServer(t: TestContext, answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  t.after(() => {
    // close() alone would wait for a response that a test leaves open.
    server.closeAllConnections();
    server.close();
  });
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');
  return `http://127.0.0.1:${address.port}`;
}
