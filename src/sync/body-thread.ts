// Runs in a thread of its own: reads each message it is sent.
import { readBody } from './body.ts';
import { answerEach, asBuffer } from './reading-threads.ts';

answerEach((source: Uint8Array) => readBody(asBuffer(source)));
