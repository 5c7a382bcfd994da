/*
 * Hands oversized texts to the readers and measures how long they take. Each entry of the table is
 * a function, so its text is built only when its own test runs, and the loop at the end makes one
 * test of each. What is read is thrown away, except for the contact that is written out again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { allowedHost, parseIcsFeed, parseInvite, parseMbox, Store, shouldAutoReply } from './index.ts';

/** What a stranger can send or offer as a file. Read carelessly, each of these holds the program up for many seconds. */
const HOSTILE: Record<string, () => unknown> = {
  'an attachment that names itself 60,000 times': () =>
    parseInvite(`Content-Type: x;${'name='.repeat(60_000)}\r\n\r\n`),
  'a time zone with 100,000 changes, asked for in 2,000 years': () => {
    // Years run from 1000 to 8999 and then start over: 100,000 changes name each year 12 or 13
    // times, and the 2000 events fall in 1000 to 2999.
    const year = (index: number) => 1000 + (index % 8000);
    const changes = Array.from({ length: 100_000 }, (_, index) => `${year(index)}0101T000000`);
    const events = Array.from(
      { length: 2000 },
      (_, index) => `BEGIN:VEVENT\nUID:${index}\nDTSTART;TZID=Mine:${year(index)}0101T100000\nEND:VEVENT\n`,
    );
    // The template turns the array into one RDATE value, its dates joined by commas.
    const zone = `BEGIN:STANDARD\nDTSTART:19700101T000000\nTZOFFSETTO:+0110\nRDATE:${changes}\nEND:STANDARD\n`;
    return parseIcsFeed(
      `BEGIN:VCALENDAR\nBEGIN:VTIMEZONE\nTZID:Mine\n${zone}END:VTIMEZONE\n${events.join('')}END:VCALENDAR\n`,
    );
  },
  'a contact with 40,000 telephone numbers, written out again': async () => {
    const numbers = Array.from({ length: 40_000 }, (_, index) => `TEL:${index}\n`);
    const store = new Store(':memory:');
    await store.importVcards(1, `BEGIN:VCARD\nFN:Ann\n${numbers.join('')}END:VCARD\n`);
    const cards = await store.exportVcards(null);
    store.close();
    // The numbers count from 0, so 39999 is the last; finding it shows that the card was not cut
    // short to save time.
    assert.match(cards, /TEL:39999/);
  },
  'a mail archive that begins with 100,000 blanks': () => parseMbox(`From ${' '.repeat(100_000)}x\n`),
  'a mail archive without dates whose first sender goes on for 100,000 characters': () =>
    parseMbox(`From ${'x'.repeat(100_000)}\nno header\n`),
  'a guest who is 100,000 addresses with a line separator behind them': () =>
    parseInvite(`BEGIN:VCALENDAR\nBEGIN:VEVENT\nATTENDEE:${'mailto:'.repeat(100_000)}\u2028\nEND:VEVENT\n`),
  'a contact whose street holds 100,000 tabs': async () => {
    const store = new Store(':memory:');
    await store.importVcards(1, `BEGIN:VCARD\nFN:Ann\nADR:;;a${'\t'.repeat(100_000)}b\nEND:VCARD\n`);
    store.close();
  },
  'a picture on a host with 100,000 dots in its name': () => allowedHost(`a${'.'.repeat(100_000)}b`),
  'a sender whose address goes on for 300,000 characters': () =>
    shouldAutoReply({
      message: { from: `a@${'-noreply'.repeat(40_000)}`, to: 'me@example.org', cc: null, subject: null, headers: {} },
      self: ['me@example.org'],
      now: 0,
      settings: { enabled: true, message: '', from: '', to: '', perSenderMs: 0, maxPerHour: 9 },
      ledger: { lastRepliedTo: () => null, sentInLastHour: () => 0 },
    }),
};

for (const [what, read] of Object.entries(HOSTILE)) {
  test(`${what}, is read in no time`, async () => {
    // User CPU time of this thread in microseconds, so the limit of 2,000,000 is two seconds.
    // Waiting and other processes do not count, but building the text does.
    const started = process.threadCpuUsage();
    await read();
    assert.ok(process.threadCpuUsage(started).user < 2_000_000);
  });
}
