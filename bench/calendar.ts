/*
 * Measures a diary of twenty thousand events in two ways: how long one `tick` of the reminders
 * takes, and how long the real page needs to show a month with two thousand of them. The store is
 * filled and closed in a block of its own before the program starts on the same data folder. The
 * page then goes one month forward and back in each run, and only the way back is timed.
 */
import { join } from 'node:path';
import { Store } from '@veltrane/desktop-core';
import { Reminders } from '../src/main/calendar/reminders.ts';
import { newComputer, Program, until } from '../test/support/program.ts';
import { OWNER } from './made-up-mail.ts';
import { press, report } from './pressing.ts';

// A full diary: the month on the real page, and one look of the reminders.

const EVENTS = 20_000;
const IN_THE_MONTH = 2_000;
const RUNS = 15;
const DAY = 24 * 60 * 60 * 1000;

using computer = newComputer();
const now = new Date();
/**
 * The local year and month, but midnight in UTC, so that `toISOString` below gives back the same
 * day.
 */
const thisMonth = Date.UTC(now.getFullYear(), now.getMonth(), 1);
{
  const store = new Store(join(computer.data, 'mail.db'));
  store.addAccount(OWNER);
  const calendarId = store.addCalendar({ name: 'Personal', colour: '#10b981' });
  store.transaction(() => {
    for (let index = 0; index < EVENTS; index += 1) {
      const isThisMonth = index < IN_THE_MONTH;
      // Days 1 to 28 exist in every month, and 2,000 events make about 71 on each. The others lie
      // 60 to 3,059 days before the first, outside this month and the next.
      const day = isThisMonth ? thisMonth + (index % 28) * DAY : thisMonth - (60 + (index % 3000)) * DAY;
      // The hours run from 08 to 17, padded because the wall time needs two digits.
      const startsWall = `${new Date(day).toISOString().slice(0, 10)}T${String(8 + (index % 10)).padStart(2, '0')}:00:00`;
      store.writeEvent({ calendarId, uid: `event-${index}`, summary: `Meeting ${index}`, startsWall, tzid: 'UTC' });
    }
  });
  const reminders = new Reminders({ store, leadMinutes: () => 10, announce() {} });
  const looks = Array.from({ length: RUNS }, () => {
    const started = performance.now();
    reminders.tick();
    return performance.now() - started;
  });
  report(`one look of the reminders, ${EVENTS} events`, looks, 'up to 10 ms');
  store.close();
}

await using program = await new Program(computer).loaded();
await until(() => program.page("!document.getElementById('mail').hidden"));
await program.page("VtrCalendar.showView('calendar')");
const times: number[] = [];
for (let run = 0; run < RUNS; run += 1) {
  await program.page("document.getElementById('cal-next').click()");
  // The nearly empty next month must be showing first. Otherwise the marks of the full month would
  // still be there, and the condition below would hold before anything was drawn.
  await until(() => program.page("document.querySelectorAll('.cal-more').length < 5"));
  times.push(
    await press(
      program,
      "$('cal-prev').focus(); $('cal-prev').click()",
      "document.querySelectorAll('.cal-more').length > 20",
    ),
  );
}
report(`a month with ${IN_THE_MONTH} events in it`, times, 'up to 50 ms');
await program.quit();
