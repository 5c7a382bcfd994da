import { extname } from 'node:path';
import { type MessageBody, readBody } from './body.ts';
import { ReadingThreads } from './reading-threads.ts';

/** Up to this size a message is read within a few milliseconds, sooner than another thread would answer. */
const SHORT_BYTES = 32 * 1024;
const THREADS = { count: 2, youngMb: 8 };

/** The built program holds this file's thread beside itself, as JavaScript. */
const THREAD = new URL(`./body-thread${extname(import.meta.url)}`, import.meta.url);
const threads = new ReadingThreads<Uint8Array, MessageBody>(THREAD, THREADS);

/** What a message's own bytes tell; null when they cannot be read. Never rejects. Long ones are read aside. */
export function readAside(source: Buffer): Promise<MessageBody | null> {
  return source.length <= SHORT_BYTES ? readBody(source).catch(() => null) : threads.ask(source);
}
