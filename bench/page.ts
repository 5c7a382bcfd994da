/*
 * Stores a large mailbox on disk, then starts the desktop program over it and drives its page by
 * script. The store is closed before the first launch, so the program does not share the file with
 * this process. Three launches are timed and ended again, and a fourth stays open for switching
 * views, opening conversations and searching. Steps that only set the scene also go through press,
 * but their times are thrown away.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Store } from '@veltrane/desktop-core';
import { newComputer, Program, until } from '../test/support/program.ts';
import { fillStore } from './filled-store.ts';
import { OWNER } from './made-up-mail.ts';
import { press, report } from './pressing.ts';

// The real page over a large mailbox: from a press or a key to the frame in which its answer is painted.

const MESSAGES = 100_000;
const RUNS = 15;

using computer = newComputer();
const started = performance.now();
const store = new Store(join(computer.data, 'mail.db'));
fillStore(store, store.addAccount(OWNER), MESSAGES);
store.close();
console.log(`${MESSAGES} messages stored in ${((performance.now() - started) / 1000).toFixed(0)} s`);

const starts: number[] = [];
for (let run = 0; run < 3; run += 1) {
  const launched = performance.now();
  // Declared in the loop, so the program is disposed of at the end of the round even if a wait
  // fails. Quitting comes after the time is taken and does not count.
  await using program = new Program(computer);
  await program.loaded();
  await until(() => program.page('document.querySelectorAll("#list .msg").length > 0'));
  starts.push(performance.now() - launched);
  await program.quit();
}
report('start to a usable list', starts, 'up to 1500 ms');

await using program = await new Program(computer).loaded();
await until(() => program.page('document.querySelectorAll("#list .msg").length > 0'));
await pause(3000);

const titles = { theirs: 'Waiting on them', none: 'No reply needed', yours: 'Needs your reply' };
for (const [court, title] of Object.entries(titles)) {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // Leaves the court first. If its title were already showing, the condition would hold from the
    // start and the first change of any kind in the page would end the wait.
    await press(
      program,
      `document.querySelector('[data-local="done"]').click()`,
      `$('view-title').textContent === 'Recently done'`,
    );
    times.push(
      await press(
        program,
        `document.querySelector('[data-state="${court}"]').click()`,
        `$('view-title').textContent === '${title}'`,
      ),
    );
  }
  report(`switching to "${title}"`, times, 'up to 100 ms');
}

const openings: number[] = [];
for (let run = 0; run < RUNS; run += 1) {
  // Every fifth row, from 0 to 70, so each run opens another conversation and the list must hold
  // at least 71 rows.
  const row = `document.querySelectorAll('#list .msg')[${run * 5}]`;
  // The condition can use the subject declared in the deed, because press puts both into one
  // function and the observer first runs after the click has returned.
  openings.push(
    await press(
      program,
      `const row = ${row}; const subject = row.querySelector('.msg-subj').textContent; row.click()`,
      `document.querySelector('#reader .read-body') && document.querySelector('#reader .read-subj')?.textContent === subject`,
    ),
  );
  await pause(200);
}
report('opening a conversation', openings, 'up to 100 ms');

for (const query of ['meeting', 'the', 'th', 'from:person1', 'is:unread the', 'has:attachment']) {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // Empties the search and waits until the old result is gone, so that its element appearing
    // again means a new answer.
    await press(program, `$('q').value = ''; refreshList()`, `!document.querySelector('.server-search')`);
    times.push(
      await press(program, `$('q').value = '${query}'; refreshList()`, `document.querySelector('.server-search')`),
    );
  }
  report(`searching "${query}"`, times, 'up to 100 ms');
}
