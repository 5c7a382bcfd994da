// Runs in a thread of its own: reads each message it is sent and answers what it found, or null.
import { parentPort } from 'node:worker_threads';
import { readBody } from './body.ts';

parentPort?.on('message', async (bytes: Uint8Array) => {
  const source = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  parentPort?.postMessage(await readBody(source).catch(() => null));
});
