import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Store } from '@veltrane/desktop-core';
import { MAX_FEED_BYTES } from '../src/main/subscriptions/fetch.ts';
import { Subscriptions } from '../src/main/subscriptions/index.ts';
import { trustTestServers } from '../test/support/certificate.ts';
import { PublishedCalendar, published, publishedEvent } from '../test/support/published-calendar.ts';
import { busy } from './beside/report.ts';

// How long windows wait while the largest feed there may be is fetched, read and stored: wanted are 50 ms at a time.

/** As of somebody who types and marks mail meanwhile. */
const WRITES_EVERY_MS = 700;

function largest(word: string): string {
  const events: string[] = [];
  for (let bytes = 1000; bytes < MAX_FEED_BYTES; bytes += events.at(-1)?.length ?? 0) {
    const number = events.length;
    const day = new Date(Date.UTC(2024, 0, 1 + (number % 1500))).toISOString().slice(0, 10).replaceAll('-', '');
    const rest = [
      `LOCATION:Room ${number % 50}\\, second floor`,
      `DESCRIPTION:Join the call at https://example.org/${number}\\nBring your notes and the\r\n  figures of last month.`,
      ...(number % 10 === 0 ? ['RRULE:FREQ=WEEKLY;BYDAY=MO'] : []),
      'ATTENDEE;CN=Ann;PARTSTAT=ACCEPTED:mailto:ann@example.org',
      'ATTENDEE;CN=Tomas:mailto:tomas@example.org',
    ];
    events.push(`${publishedEvent(String(number), `${word} ${number}`, ...rest).replace('20260810', day)}\r\n`);
  }
  events.pop();
  return published(events.join('').trimEnd());
}

/** The server works in a process of its own, so that it neither slows nor counts. */
async function serve(): Promise<void> {
  const calendar = await PublishedCalendar.start();
  calendar.answer = largest('Meeting');
  process.on('message', (word: string) => {
    calendar.answer = largest(word);
    process.send?.('changed');
  });
  process.send?.(calendar.address);
}

/** The longest time in which nothing else could be done, and the longest that a small write took, in milliseconds. */
async function heldUp(store: Store, work: () => Promise<unknown>): Promise<string> {
  const own = store.addCalendar({ name: 'Own', colour: '#10b981' });
  let [turn, write] = [0, 0];
  let last = busy();
  let written = performance.now();
  const timer = setInterval(() => {
    turn = Math.max(turn, busy() - last);
    const now = performance.now();
    if (now - written > WRITES_EVERY_MS) {
      store.updateCalendar(own, { name: String(now) });
      written = performance.now();
      write = Math.max(write, written - now);
    }
    last = busy();
  }, 5);
  const started = performance.now();
  await work();
  const whole = performance.now() - started;
  // What held everything up until now is noticed by the next turn.
  await pause(20);
  clearInterval(timer);
  return `${whole.toFixed(0)} ms in all; longest turn ${turn.toFixed(0)} ms, longest small write ${write.toFixed(0)} ms`;
}

async function measure(): Promise<void> {
  trustTestServers();
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-bench-'));
  const store = new Store(join(folder, 'mail.db'));
  const server = fork(import.meta.filename, ['serve']);
  try {
    const [url] = await once(server, 'message');
    const feeds = new Subscriptions({ store });
    const { id } = feeds.add({ url });
    const refresh = async () => {
      const result = await feeds.refresh(id);
      if (!result.ok) throw new Error(result.detail);
    };
    console.log('a feed of 8 MiB');
    console.log('  fetched the first time:', await heldUp(store, refresh));
    console.log('  unchanged:             ', await heldUp(store, refresh));
    server.send('Changed');
    await once(server, 'message');
    console.log('  every event changed:   ', await heldUp(store, refresh));
    console.log('  unsubscribed:          ', await heldUp(store, async () => feeds.remove(id)));
  } finally {
    server.kill();
    store.close();
    rmSync(folder, { recursive: true });
  }
}

await (process.argv[2] === 'serve' ? serve() : measure());
