import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';

/** The calendar of a computer in London, where the clocks change on 29 March 2026. */
async function diary(TZ = 'Europe/London'): Promise<LivePage> {
  const live = await LivePage.withMail({ environment: { TZ } });
  await live.run(({ VtrCalendar }) => VtrCalendar.showView('calendar'));
  return live;
}

const fill = (live: LivePage, fields: Record<string, string>) =>
  live.run(({ $ }, given) => {
    for (const [id, value] of Object.entries(given)) Object.assign($(id), { value });
  }, fields);

/** Saves a new event through its card. */
async function newEvent(live: LivePage, fields: Record<string, string>): Promise<void> {
  await live.click('#cal-new');
  await live.until(({ $ }) => !$('event-editor').hidden);
  await fill(live, { 'ev-zone': 'Europe/London', ...fields });
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-editor').hidden);
}

/** Opens the n-th date of a series by its event. */
const openDate = (live: LivePage, eventId: number, startsAt: number) =>
  live.run(
    ({ VtrCalendar }, id, from) => VtrCalendar.openEvent({ eventId: id, startsAt: from, endsAt: from + 3_600_000 }),
    eventId,
    startsAt,
  );

const starts = (live: LivePage) =>
  live.run(async ({ call }) => {
    const found = await call(vtr.occurrences(Date.UTC(2026, 2, 1), Date.UTC(2026, 4, 1), null));
    return found.map(({ startsAt, summary }) => `${new Date(startsAt).toISOString().slice(5, 16)} ${summary}`);
  });

test('a date of a series is moved, skipped and changed from its card, and the others stay', async () => {
  await using live = await diary();
  await newEvent(live, {
    'ev-summary': 'Choir',
    'ev-start': '2026-03-24T09:00',
    'ev-end': '2026-03-24T10:00',
    'ev-repeat': 'FREQ=WEEKLY',
  });
  const [, second, third] = [Date.UTC(2026, 2, 24, 9), Date.UTC(2026, 2, 31, 8), Date.UTC(2026, 3, 7, 8)];
  await openDate(live, 1, third);
  await fill(live, { 'ev-location': 'Hall' });
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-editor').hidden);
  assert.deepEqual((await starts(live)).slice(0, 3), ['03-24T09:00 Choir', '03-31T08:00 Choir', '04-07T08:00 Choir']);

  await openDate(live, 1, second);
  await live.click('#ev-skip');
  await live.until(({ $ }) => $('event-editor').hidden);
  await openDate(live, 1, third);
  await fill(live, { 'ev-summary': '' });
  await live.click('#ev-save-one');
  await live.until(({ $ }) => $('event-error').textContent === 'Give the event a name.');
  await fill(live, { 'ev-summary': 'Rehearsal', 'ev-start': '2026-04-07T18:00', 'ev-end': '2026-04-07T20:00' });
  // A reminder is pressed meanwhile.
  await live.program.run(({ frame }) =>
    frame.mainWindow?.webContents.send('vtr:show-meeting', { eventId: 1, startsAt: 0, endsAt: 0 }),
  );
  await live.until(({ $ }) => $('event-error').textContent?.startsWith('Save or cancel this one first'));
  await live.click('#ev-save-one');
  await live.until(({ $ }) => $('event-editor').hidden);
  assert.deepEqual((await starts(live)).slice(0, 3), [
    '03-24T09:00 Choir',
    '04-07T17:00 Rehearsal',
    '04-14T08:00 Choir',
  ]);

  // The whole series, from its third date, half an hour later.
  await openDate(live, 1, Date.UTC(2026, 3, 14, 8));
  await fill(live, { 'ev-start': '2026-04-14T09:30', 'ev-end': '2026-04-14T10:30' });
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-editor').hidden);
  assert.deepEqual((await starts(live)).slice(0, 3), [
    '03-24T09:30 Choir',
    '04-07T17:00 Rehearsal',
    '04-14T08:30 Choir',
  ]);
});

test('a block of the week is moved by an hour, and one that repeats goes back and says why', async () => {
  await using live = await diary('UTC');
  const today = await live.run(({ $ }) => $('cal-grid').querySelector<HTMLElement>('.today')?.dataset.day);
  assert.ok(today);
  const zone = { 'ev-zone': 'UTC' };
  const at = (clock: string) => `${today}T${clock}`;
  await newEvent(live, { ...zone, 'ev-summary': 'Once', 'ev-start': at('10:00'), 'ev-end': at('11:00') });
  const often = { 'ev-summary': 'Often', 'ev-start': at('14:00'), 'ev-end': at('15:00'), 'ev-repeat': 'FREQ=DAILY' };
  await newEvent(live, { ...zone, ...often });
  await live.click('#cal-week');
  const drag = (title: string) =>
    live.run(async ({ VtrCalendar }, wanted) => {
      const block = [...document.querySelectorAll<HTMLElement>('.cal-block')].find((each) =>
        each.textContent?.endsWith(wanted),
      );
      const { left = 0, top = 0 } = block?.getBoundingClientRect() ?? {};
      const send = (target: EventTarget | undefined, type: string, by: number) =>
        target?.dispatchEvent(
          new PointerEvent(type, { bubbles: true, button: 0, clientX: left + 6, clientY: top + 6 + by }),
        );
      send(block, 'pointerdown', 0);
      // A subscribed calendar refreshes meanwhile.
      await VtrCalendar.paint();
      if (!block?.isConnected) throw new Error('What the mouse held is gone.');
      // An hour is 54 pixels tall.
      send(window, 'pointermove', 54);
      send(window, 'pointerup', 54);
      block?.click();
    }, title);
  await live.until(() => document.querySelectorAll('.cal-block').length > 1);
  await drag('Once');
  const clocks = () =>
    live.run(() => [...document.querySelectorAll('#cal-day-list .cal-event-when')].map((when) => when.textContent));
  await live.until(({ $ }) => $('cal-day-list').textContent?.includes('11:00–12:00'));
  await drag('Often');
  await live.until(({ $ }) => $('cal-note').textContent?.includes('repeats'));
  assert.deepEqual(await clocks(), ['11:00–12:00', '14:00–15:00']);
  assert.equal(await live.run(({ $ }) => $('event-editor').hidden), true, 'the click behind a drag opens nothing');

  await live.run(() => document.querySelector<HTMLElement>('#cal-day-list .cal-event')?.focus());
  const week = await live.run(({ $ }) => $('cal-title').textContent);
  await live.run(({ $ }) => $('cal-next').click());
  await live.until(({ $ }, before) => $('cal-title').textContent !== before, week);
  const held = await live.run(() => document.activeElement?.className);
  assert.equal(held, 'cal-event', 'a step to another week leaves the keyboard in the picked day');
});

test('guests are told by two presses, and an invitation taken back leaves them as they were', async () => {
  await using live = await diary();
  await newEvent(live, {
    'ev-summary': 'Planning',
    'ev-start': '2026-04-07T10:00',
    'ev-end': '2026-04-07T11:00',
    'ev-guests': 'clara@harbour.example, Clara@Harbour.example, tomas@harbour.example',
  });
  const open = () => openDate(live, 1, Date.UTC(2026, 3, 7, 9));
  await open();
  await fill(live, { 'ev-location': 'Pier 4' });
  await live.click('#ev-invite');
  await live.until(({ $ }) => $('event-error').textContent === 'Save your changes first.');
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-editor').hidden);
  await open();
  await live.click('#ev-invite');
  assert.equal(await live.run(({ $ }) => $('ev-invite').textContent?.trim()), 'Send to 2 people — press again');
  await live.click('#ev-invite');
  await live.until(({ $ }) => $('event-error').textContent?.startsWith('Queued for 2 guests.'));
  const told = () => live.run(async ({ call }) => (await call(vtr.invitationState(1))).told);
  assert.equal(await told(), true);
  await live.click('#undo-btn');
  await live.until(async ({ call }) => !(await call(vtr.invitationState(1))).told);

  await live.click('#ev-invite');
  await live.click('#ev-invite');
  await live.until(({ $ }) => $('event-error').textContent?.startsWith('Update queued') || $('undo').hidden === false);
  await fill(live, { 'ev-start': '2026-04-07T12:00', 'ev-end': '2026-04-07T13:00' });
  await live.click('#ev-save');
  await live.until(({ $ }) => $('ev-invite').textContent?.trim() === 'Tell guests it changed');
  assert.match(await live.run(({ $ }) => $('event-error').textContent ?? ''), /changed since the invitations went out/);
});

test('a new event is on the picked day, and after a journey with the program open on the day and in the zone there', async () => {
  // Where it is another day than in UTC.
  const TZ = new Date().getUTCHours() < 11 ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati';
  await using live = await LivePage.withMail({ environment: { TZ } });
  const picked = new Date().toISOString().slice(0, 10);
  await live.run(async ({ VtrCalendar }, day) => {
    await VtrCalendar.showView('calendar');
    const painted = VtrCalendar.paint();
    // As a press on the day does; but its month may not be on screen.
    VtrCalendar.state.day = day;
    await painted;
  }, picked);
  await live.click('#cal-new');
  await live.until(({ $ }) => !$('event-editor').hidden);
  assert.equal(await live.run(({ $ }) => $('ev-start', HTMLInputElement).value.slice(0, 10)), picked);
  await live.click('#event-close');
  await live.click('#cal-today');

  // A day apart at any hour.
  for (const zone of ['Pacific/Pago_Pago', 'Pacific/Kiritimati']) {
    await live.program.run((_inside, here) => {
      process.env.TZ = here;
    }, zone);
    await live.click('#cal-new');
    await live.until(({ $ }) => !$('event-editor').hidden);
    const today = new Intl.DateTimeFormat('sv', { timeZone: zone }).format();
    const offered = await live.run(({ $ }) => [
      $('ev-zone', HTMLSelectElement).value,
      $('ev-start', HTMLInputElement).value.slice(0, 10),
    ]);
    assert.deepEqual(offered, [zone, today]);
    assert.equal(await live.run(({ $ }) => $('cal-grid').querySelector<HTMLElement>('.today')?.dataset.day), today);
    await live.click('#event-close');
  }
});
