/*
 * Puts the mail page under its heaviest load and measures whether it still holds together, then
 * does the same for the rail and the notification settings. Each step runs a function inside the
 * page, brings back plain numbers and strings, and judges them here with `t.say`. The steps share
 * one window, so the first two put back what they changed: the notices their hidden state, the
 * rail its width. The last one leaves sound and preview unticked, and closes the settings card
 * behind it.
 */
import { notifySettings } from '../../desktop/notify-settings.ts';
import { built } from '../../frame.ts';
import { closeCard, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/**
 * Each entry holds the id of the element that is shown or hidden, the id of the element that takes
 * the words, and the words. Where both ids are the same, the box carries its text itself.
 */
const NOTICES: readonly (readonly [id: string, wordsIn: string, words: string])[] = [
  ['recovery', 'recovery-text', 'A draft was recovered from the last time this app closed.'],
  ['draft-note', 'draft-note-text', 'That draft was put back.'],
  ['outbox-line', 'outbox-line', '2 waiting to send.'],
  ['bulk', 'bulk-n', '2 picked'],
  [
    'session-note',
    'session-note',
    'studio@example.net is signed in for this session only — this computer will not let apps store passwords, so you will be asked again next time you open Mail.',
  ],
];

/** However much there is to say above the list, the list stays one. */
export async function crowded(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await t.resize(1280, 860);
  await checkList(t);
  await checkRail(t);
  await checkNotifications(t);
}

async function checkList(t: CheckTools): Promise<void> {
  // The hidden states are read before anything is shown and kept in the order of `NOTICES`,
  // because the restoring step at the end finds each one by its position.
  const before = await t.page(({ $, wentWrong }, notices) => {
    const held = notices.map(([id]) => $(id).hidden);
    for (const [id, wordsIn, words] of notices) {
      // A notice that already has words keeps them, so the sample text goes only into blank ones.
      if ($(wordsIn).textContent.trim() === '') $(wordsIn).textContent = words;
      $(id).hidden = false;
    }
    wentWrong('Could not fetch mail.', 'connect ECONNREFUSED 127.0.0.1:993');
    return held;
  }, NOTICES);
  const seen = await t.page(({ $ }) => {
    const list = $('list').getBoundingClientRect();
    const pane = $('list').closest('.list-pane')?.getBoundingClientRect();
    const rows = [...$('list').querySelectorAll('.msg')].map((row) => row.getBoundingClientRect());
    const notices = [...document.querySelectorAll<HTMLElement>('.list-notices > *')].filter(
      ({ offsetHeight }) => offsetHeight > 0,
    );
    // What the pane cuts off is not there to be read.
    const end = Math.min(list.bottom, pane?.bottom ?? 0);
    // Missing elements must fail the checks, not pass them. Without a pane, `end` is at most 0,
    // and a missing toolbar or heading gives NaN, for which every `<=` is false. A row counts when
    // it lies wholly inside, give or take a pixel: with the list from 300 to 900 and the pane
    // ending at 860, `end` is 860, the height 560, and a row ending at 870 is left out.
    return {
      height: Math.round(end - list.top),
      rows: rows.filter(({ top, bottom }) => top >= list.top - 1 && bottom <= end + 1).length,
      outside: notices
        .filter((each) => each.getBoundingClientRect().right > (pane?.right ?? 0) + 1)
        .map(({ id }) => id),
      cut: notices.filter((each) => each.scrollWidth > each.clientWidth + 1).map(({ id }) => id),
      below: $('older').hidden ? 0 : $('older').getBoundingClientRect().bottom - (pane?.bottom ?? 0),
      tools: Math.round((document.querySelector<HTMLElement>('.list-tools')?.offsetHeight ?? Number.NaN) / 44),
      head: Math.round(document.querySelector('.list-head')?.getBoundingClientRect().height ?? Number.NaN),
    };
  });
  t.say(seen.height >= 160 && seen.rows >= 2, 'under every notice at once, messages can be read', `${seen.rows} rows`);
  t.say(seen.outside.length === 0, 'no notice leaves its column', seen.outside.join(', '));
  t.say(seen.cut.length === 0, 'none hides its own buttons', seen.cut.join(', '));
  t.say(seen.below <= 0, 'older mail can still be asked for', seen.below);
  t.say(seen.head <= 180, 'what stands above every list stays low', `${seen.head}px`);
  // The height was divided by 44 and rounded, so 100px gives 2 and passes, while 110px gives 2.5,
  // rounds to 3 and fails.
  t.say(seen.tools <= 2, 'its tools take two rows at most', seen.tools);
  await t.photograph('every-banner.png');
  await t.page(
    ({ $, nothingWrong }, notices, held) => {
      // Position in `notices` matches position in `held`. A state that is missing hides the
      // notice.
      for (const [place, [id]] of notices.entries()) $(id).hidden = held[place] ?? true;
      nothingWrong();
    },
    NOTICES,
    before,
  );
}

async function checkRail(t: CheckTools): Promise<void> {
  const seen = await t.page(async ({ $ }) => {
    const rail = $('folder-list');
    const button = $('rail-narrow');
    // These places are measured before the first press, while the rail is still wide. If either of
    // the first two were missing, the fallbacks 0 and 99 would keep them from looking level.
    const [one, other, write] = ['rail-narrow', 'reader-toggle', 'btn-write'].map((id) =>
      $(id).getBoundingClientRect(),
    );
    const widths = () => [rail.offsetWidth, $('reader').offsetWidth];
    // The click is followed by a wait for the next animation frame, so that widths are not read
    // before the page has had a turn to react.
    const press = async () => {
      button.click();
      await new Promise(requestAnimationFrame);
    };
    const before = widths();
    await press();
    // A label of two pixels or less counts as put away; any wider one would show a clipped name.
    const labels = [...rail.querySelectorAll<HTMLElement>('.rail-label')].filter(({ offsetWidth }) => offsetWidth > 2);
    const after = { widths: widths(), label: button.ariaLabel ?? '', side: button.offsetWidth, labels: labels.length };
    await press();
    return {
      isOneLine: Math.abs((one?.top ?? 0) - (other?.top ?? 99)) < 2,
      above: Math.round((write?.top ?? 0) - rail.getBoundingClientRect().top),
      ...{ before, after, back: widths() },
    };
  });
  const { before, after, back } = seen;
  t.say(seen.isOneLine && seen.above > 0 && seen.above <= 60, 'the rail begins with one low line', `${seen.above}px`);
  // The pair is rail width, then reader width. A rail going from 220 to 60 gives up 160, which is
  // over the 100 asked for, and the reader must have grown as well.
  const [rail = 0, reader = 0] = before;
  t.say(
    rail - (after.widths[0] ?? rail) > 100 && (after.widths[1] ?? 0) > reader,
    'put away, it gives its room to the mail',
    `${before.join(', ')}; then ${after.widths.join(', ')}`,
  );
  t.say(after.side >= 20 && after.label.includes('Widen'), 'the way back stays, and says what it does', after.label);
  t.say(after.labels === 0, 'no name is cut to two letters', after.labels);
  t.say(back.join() === before.join(), 'a second press puts everything back', back.join(', '));
}

async function checkNotifications(t: CheckTools): Promise<void> {
  await openPane(t, 'alerts');
  const ticks = await t.page(({ $ }) => {
    const boxes = ['notify-mail', 'notify-sound', 'notify-preview'].map((id) => $(id, HTMLInputElement));
    const before = boxes.map(({ checked }) => checked);
    // Mail stays ticked while sound and preview are cleared, which makes the three values
    // distinguishable later. Setting `checked` from a script fires no event, so a change has to be
    // dispatched by hand.
    for (const box of boxes.slice(1)) box.checked = false;
    // They are saved together, whichever of them changes.
    boxes[2]?.dispatchEvent(new Event('change', { bubbles: true }));
    return before;
  });
  t.say(ticks.join() === 'true,true,true', 'whoever never chose is told of mail', ticks.join());
  // The note in the page is waited for first. The preferences are then read through the mailbox in
  // the main process, so the check covers what was stored and not just what the page shows.
  const isSaid = await t.until(({ $ }) => /silently.*without naming/.test($('notify-note').textContent));
  const mailbox = built('mailbox');
  const read = notifySettings((name) => mailbox.pref(name));
  t.say(isSaid && read.mail && !read.sound && !read.preview, 'notifications follow at once', JSON.stringify(read));
  await t.photograph('settings-alerts.png');
  await closeCard(t);
}
