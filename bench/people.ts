/*
 * Prepares a mailbox and an address book of 10,000 cards on disk, closes the store and starts the
 * program over them. Searches in the book are typed by script and timed in the page. After that,
 * held runs the long work in the main process while a monitor watches its event loop. The searches
 * come first, because the row counts they wait for belong to the prepared book, which the later
 * work may enlarge.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Store } from '@veltrane/desktop-core';
import { newComputer, Program, until } from '../test/support/program.ts';
import { fillStore } from './filled-store.ts';
import { OWNER } from './made-up-mail.ts';
import { press, report } from './pressing.ts';

// The address book in the real program: how long a key takes to show, and how long the book's long work holds up the
// main process, through which every window asks for everything.

const MESSAGES = 100_000;
const PEOPLE = 10_000;
const IMPORTED = 5_000;
const RUNS = 15;

const SYLLABLES = 'ka lo mi ten ra sol ve nor pi dun ga she'.split(' ');
/**
 * Writes the seed in base 12 with syllables for digits, lowest first: 13 has the digits 1, 1 and 0
 * and becomes "Loloka". Names repeat after 1728 seeds.
 */
const word = (seed: number): string => {
  const text = [seed, Math.floor(seed / 12), Math.floor(seed / 144)].map((part) => SYLLABLES[part % 12]).join('');
  return `${text[0]?.toUpperCase()}${text.slice(1)}`;
};

function cards(count: number, uid: string, photo = ''): string {
  const each = Array.from({ length: count }, (_, index) => {
    const [first, last] = [word(index * 7), word(index * 13 + 5)];
    const reach = `EMAIL;TYPE=work:${first}.${last}.${index}@${uid}.example\r\nTEL;TYPE=cell:+44 20 ${index}\r\n`;
    return `BEGIN:VCARD\r\nVERSION:3.0\r\nUID:${uid}${index}\r\nN:${last};${first};;;\r\nFN:${first} ${last}\r\nORG:${word(index % 300)}\r\n${reach}${photo}END:VCARD\r\n`;
  });
  return each.join('');
}

/** Twenty kilobytes, as telephones keep them. */
const PHOTO = `PHOTO;ENCODING=b;TYPE=JPEG:\r\n${` ${'QUJD'.repeat(18)}\r\n`.repeat(270)}`;

using computer = newComputer();
const store = new Store(join(computer.data, 'mail.db'));
fillStore(store, store.addAccount(OWNER), MESSAGES);
await store.importVcards(store.contactBooks()[0]?.id ?? 0, cards(PEOPLE, 'a'));
store.close();

await using program = await new Program(computer).loaded();
await until(() => program.page('document.querySelectorAll("#list .msg").length > 0'));
await program.page('VtrCalendar.showView("contacts")');
await program.page("$('c-search').focus()");

const rowCount = 'document.querySelectorAll("#c-list .person").length';
// The first two fill the list to 200 rows. The last aims at the index after the dot in an address:
// 12, 120 to 129 and 1200 to 1299 are 111 cards, which stays under 200.
for (const [typed, holds] of [
  ['', `${rowCount} === 200`],
  ['k', `${rowCount} === 200`],
  ['.12', `${rowCount} > 0 && ${rowCount} < 200`],
]) {
  const times: number[] = [];
  // Setting a value by script fires no event, so the input event is sent by hand.
  const search = (words: string) => `$('c-search').value = '${words}'; $('c-search').dispatchEvent(new Event('input'))`;
  for (let run = 0; run < RUNS; run += 1) {
    // Empties the list first, untimed. Otherwise the 200 rows of the previous run would already
    // satisfy the condition.
    await press(program, search('nobody at all'), `${rowCount} === 0`);
    times.push(await press(program, search(typed ?? ''), holds ?? ''));
  }
  report(`typing "${typed}" among ${PEOPLE} people`, times, 'up to 50 ms');
}

/** The longest that anything else had to wait in the main process while this was done there. */
async function held(what: string, text: string | null = null): Promise<void> {
  const path = text && join(computer.data, 'people.vcf');
  if (path) writeFileSync(path, text);
  const { longest, took, answer } = await program.run(async ({ frame }, chosen) => {
    // This function runs inside the program, out of reach of the imports above, so it fetches its
    // modules there.
    const { readFileSync } = process.getBuiltinModule('node:fs');
    const { monitorEventLoopDelay } = process.getBuiltinModule('node:perf_hooks');
    const { contacts } = frame;
    if (!contacts) throw new Error('There is no address book.');
    const delay = monitorEventLoopDelay({ resolution: 1 });
    // Read before the monitor is switched on, so the blocking read does not count as a pause.
    const file = chosen && readFileSync(chosen);
    await new Promise((done) => setTimeout(done, 2000));
    delay.enable();
    const started = performance.now();
    const done = await (file ? contacts.importText(null, file) : contacts.seedFromMail(1));
    const ended = performance.now();
    // The monitor notes a delay when its timer next fires. Without this wait, a block that lasted
    // until the very end could go unrecorded.
    await new Promise((next) => setTimeout(next, 5));
    delay.disable();
    // The monitor counts in nanoseconds, hence the division by a million.
    return { longest: delay.max / 1e6, took: ended - started, answer: JSON.stringify(done) };
  }, path);
  console.log(`${what}: ${took.toFixed(0)} ms, longest pause ${longest.toFixed(0)} ms (wanted: under 50) ${answer}`);
}

await held(`filling the book from ${MESSAGES} messages`);
await held(`importing ${IMPORTED} cards`, cards(IMPORTED, 'b'));
await held(`importing ${IMPORTED} cards with photographs`, cards(IMPORTED, 'c', PHOTO));
