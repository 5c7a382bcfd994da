/*
 * Checks what surrounds the mail itself: the welcome, the cards that lie over the page, the bar
 * that offers something back, short messages and the widths of the columns. Keyboard and mouse
 * input goes to a live page, and the tests compare what is visible and where the keyboard is. The
 * undo test puts a clock of its own into the page, whose timers run only when the test moves it.
 * Several tests go on from the state that the step before left, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';

/** A clock that stands still until `tick` moves it. */
const STILL_CLOCK = `
  const waiting = new Map();
  let now = 0, last = 0;
  globalThis.setTimeout = (work, ms = 0) => (waiting.set(++last, { work, at: now + ms }), last);
  globalThis.clearTimeout = (id) => void waiting.delete(id);
  globalThis.tick = (ms) => {
    now += ms;
    for (const [id, { work, at }] of waiting) if (at <= now) { waiting.delete(id); work(); }
  };`;

test('the welcome leads to the form, and is shown once', async () => {
  await using live = await LivePage.open();
  // Here the engine fetches no dictionary.
  assert.match(
    await live.run(({ $ }) => $('welcome').textContent),
    /each time it starts, an update check — and Settings/,
  );
  await live.run(({ $ }) => $('hello-go').click());
  // Gives the parts that are not hidden and then the place of the keyboard, so one comparison
  // covers both.
  const shown = () =>
    live.run(({ $ }) => [...['welcome', 'setup', 'mail'].filter((id) => !$(id).hidden), document.activeElement?.id]);
  assert.deepEqual(await shown(), ['setup', 'in-email']);
  // Loading again leads straight to the form, so it was remembered that the welcome had been seen.
  await live.reload();
  assert.deepEqual(await shown(), ['setup', 'in-email']);
  // Nothing is asked that could be saved to no mailbox.
  await live.press('Control+,');
  await live.until(({ $ }) => !$('settings').hidden);
  // The box need not be hidden itself; checkVisibility also notices a part around it that is not
  // displayed.
  assert.equal(await live.run(({ $ }) => $('sig-text').checkVisibility()), false);
  await live.click('#tab-away');
  assert.equal(await live.run(({ $ }) => $('settings-nobody').checkVisibility()), true);
});

test('the topmost card has the keyboard: Tab goes round in it, and Escape closes it alone', async () => {
  await using live = await LivePage.withMail();
  await live.run(({ $ }) => {
    // A click made by script does not move the keyboard. The button gets it first, because the
    // last Escape has to bring it back there.
    $('btn-settings').focus();
    $('btn-settings').click();
  });
  // A mail link was pressed in a browser.
  await live.program.run(({ frame }) => frame.mainWindow?.webContents.send('vtr:menu-compose'));
  await live.until(({ $ }) => document.activeElement === $('c-to'));
  const onTop = await live.run(({ $ }) => {
    // Asks what is painted 20 px inside the message box. An open composer lying under the settings
    // would give the other card.
    const { x, y } = $('c-body').getBoundingClientRect();
    return document.elementFromPoint(x + 20, y + 20)?.closest('.cover')?.id;
  });
  assert.equal(onTop, 'composer');
  const at = () => live.run(() => [document.activeElement?.closest('.cover')?.id, document.activeElement?.id]);
  // Tab from outside enters the card at composer-discard, as seen further down. Coming to it from
  // c-to therefore means that the round has closed, and Shift+Tab must then lead back over the
  // same seam to c-when.
  for (const [keys, lastStop] of [
    ['Tab', 'composer-discard'],
    ['Shift+Tab', 'c-when'],
  ] as const) {
    const stops: unknown[] = [];
    do {
      await live.press(keys);
      const [card, stop] = await at();
      assert.equal(card, 'composer', `${keys} left the card after ${stops.at(-1)}`);
      stops.push(stop);
    } while (stops.length < 40 && stops.at(-1) !== lastStop);
    assert.equal(stops.at(-1), lastStop);
  }
  // Whatever a program pressed behind the card.
  await live.run(() => document.querySelector<HTMLElement>('#list .msg')?.focus());
  await live.press('Tab');
  assert.deepEqual(await at(), ['composer', 'composer-discard']);

  await live.press('Escape');
  await live.until(({ $ }) => $('composer').hidden);
  // One Escape closes one card. The settings are still open and have the keyboard again; the next
  // Escape returns it to the button that opened them.
  assert.deepEqual(await at(), ['settings', 'tab-identity']);
  await live.press('Escape');
  await live.until(({ $ }) => document.activeElement === $('btn-settings'));

  // The second press of a double click meets the space around the card.
  await live.mouse('#btn-write');
  await live.until(({ $ }) => document.activeElement === $('c-to'));
  // The composer already covers the button, so this press lands beside the card. It must neither
  // close it nor take the keyboard, which the typed x proves.
  await live.mouse('#btn-write', { clickCount: 2 });
  await live.press('x');
  await live.until(({ $ }) => $('c-to', HTMLTextAreaElement).value === 'x');
});

test('Escape asks before it closes a card whose words would be lost, and no other', async () => {
  await using live = await LivePage.withMail();
  const isOpen = () => live.run(({ $ }) => !$('event-editor').hidden);
  await live.click('[data-view="calendar"]');
  // With no words the loop types nothing and Escape closes the editor; with "Dentist" it stays
  // open.
  for (const words of ['', 'Dentist']) {
    await live.click('#cal-new');
    await live.until(({ $ }) => document.activeElement === $('ev-summary'));
    for (const letter of words) await live.press(letter);
    await live.press('Escape');
    assert.equal(await isOpen(), words !== '');
  }
  // By habit once more: the words are still there, and so is the keyboard.
  await live.press('Escape');
  await live.until(({ $ }) => document.activeElement === $('ev-summary'));
  // Nor is anything saved when that was refused.
  await live.program.run(({ shell }) => {
    // Electron allows one handler for a channel and throws at a second, so the real one has to go
    // before the refusing one is put in.
    shell.ipcMain.removeHandler('vtr:save-event');
    shell.ipcMain.handle('vtr:save-event', () => ({ ok: false, code: 'FULL', message: 'The disk is full.' }));
  });
  await live.click('#ev-save');
  await live.until(({ $ }) => $('event-error').textContent === 'The disk is full.');
  await live.run(({ $ }) => $('ev-summary').focus());
  await live.press('Escape');
  // The failed saving does not make the words count as kept, so Escape still may not close the
  // editor.
  assert.equal(await isOpen(), true);
  // One stop back from the summary there is a control that closes the editor with Enter, although
  // the words are not saved.
  await live.press('Shift+Tab');
  await live.press('Enter');
  await live.until(({ $ }) => $('event-editor').hidden);
});

test('one bar offers one thing back, for as long as that thing asks', async () => {
  // The clock must be in place before the page's own code sets a timer. Moving it runs what is due
  // by the new time, so the long waits below cost nothing.
  await using live = await LivePage.open({ pageScript: STILL_CLOCK });
  // While the bar is up this gives its words and its button; once it is hidden, what the page
  // still remembers as undoable.
  const after = (ms: number) =>
    live.run((page, time) => {
      (globalThis as unknown as { tick(time: number): void }).tick(time);
      return page.$('undo').hidden
        ? page.vtrUndoState()
        : `${page.$('undo-text').textContent} [${page.$('undo-btn').textContent}]`;
    }, ms);
  await live.run(({ offerUndo }) => offerUndo('Put away until 09:00', { kind: 'later', accountId: 1, threadId: 'a' }));
  assert.equal(await after(5000), 'Put away until 09:00 [Undo]');
  await live.run(({ VtrMail }) => VtrMail.offerTakeBack({ entryId: 7, accountId: 1, saying: 'Sending: Lunch' }));
  // Offered at 5000, this one is still up at 16,000, after 11 seconds, and gone at 18,000. The
  // offer it replaced does not come back: nothing is remembered any more.
  assert.equal(await after(11_000), 'Sending: Lunch [Take it back]');
  assert.deepEqual(await after(2000), { lastDone: null, lastSent: null, lastSnoozed: null });
});

test('a message of twelve words stands whole; a longer one keeps every word behind "Why?"', async () => {
  await using live = await LivePage.open();
  // Gives the words that stand in the open and the full message behind "Why?", or null when
  // nothing was put away.
  const shown = (text: string) =>
    live.run(({ make, sayShort }, message) => {
      const element = make('p');
      sayShort(element, message);
      return [element.firstChild?.textContent, element.querySelector('.why-says')?.textContent ?? null];
    }, text);
  const twelve = 'One two three four five six seven eight nine ten eleven twelve.';
  assert.deepEqual(await shown(twelve), [twelve, null]);
  // Sixteen words in truth, four before the colon and twelve after it. The part before the colon
  // becomes the short form, and the whole message is kept behind it.
  const thirteen = `Your server said no: ${twelve}`;
  assert.deepEqual(await shown(thirteen), ['Your server said no. ', thirteen]);
  // The short form is not cut from this message: its wording is different and says what the
  // refusal means for the reader.
  const known =
    'Asked for 900 messages at once, and the server said that this is more than it will ever give to anybody.';
  assert.deepEqual(await shown(known), ['Too many messages asked for at once. Nothing was lost. ', known]);
});

test('the columns make room for each other, and what was chosen is not forgotten', async () => {
  await using live = await LivePage.withMail();
  const chosen = () => live.run(async ({ call }) => (await call(vtr.pref('list_w'))).value);
  // Wider than the whole window of 1000, so the list cannot have what was chosen.
  await live.run(({ call }) => call(vtr.setPref('list_w', '1200')));
  await live.resize(1000, 700);
  await live.reload();
  const widths = () =>
    live.run(() =>
      ['.rail', '.list-pane', '#reader'].map(
        (pane) => document.querySelector<HTMLElement>(`#mail ${pane}, #mail > ${pane}`)?.offsetWidth,
      ),
    );
  await live.until(() => document.documentElement.style.getPropertyValue('--mail-list-w') !== '');
  // The reading pane keeps 420 and the rail 216, which leaves the list 1000 - 216 - 420 = 364.
  assert.deepEqual(await widths(), [216, 364, 420]);
  for (const width of [1280, 1024, 860, 760]) {
    await live.resize(width, 520);
    // The page hears of its new size with the next frame.
    await live.until((_page, wanted) => document.documentElement.scrollWidth === wanted, width);
  }
  // At 760 the rail shrinks to 56, and the list gets 760 - 56 - 420 = 284.
  assert.deepEqual(await widths(), [56, 284, 420]);
  // A narrow window is not a choice, so the stored width stays as it was.
  assert.equal(await chosen(), '1200');

  await live.resize(1280, 860);
  const pressed = (key: string) =>
    live.run(async ({ $ }, name) => {
      $('list-grip').dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true }));
      // The new width is read only after the next frame, when the page has had time to apply it.
      await new Promise(requestAnimationFrame);
      return $('list-grip').ariaValueText;
    }, key);
  assert.equal(await pressed('Home'), 'Message list 352 pixels wide');
  assert.equal(await pressed('ArrowRight'), 'Message list 368 pixels wide');
  // The arrow adds 16 to the 352 of Home. Moving the grip is a choice, so this time the width is
  // stored.
  assert.equal(await chosen(), '368');

  // Without the reading pane the list takes the whole width, and what comes back is what was there.
  await live.run(({ $ }) => $('reader-toggle').click());
  assert.deepEqual(await widths(), [216, 1064, 0]);
  await live.run(({ $ }) => $('reader-toggle').click());
  // The list returns to its 368, and the reading pane takes the rest: 1280 - 216 - 368 = 696.
  assert.deepEqual(await widths(), [216, 368, 696]);

  await live.resize(1280, 800);
  const overlap = await live.run(({ $ }) => {
    $('reader-place', HTMLSelectElement).value = 'below';
    // Setting a value by script sends no event, so the page has to be told of the change.
    $('reader-place').dispatchEvent(new Event('change'));
    // The lower edge of the list minus the upper edge of the reading pane: above zero they
    // overlap, at zero they touch.
    return $('list').getBoundingClientRect().bottom - $('reader').getBoundingClientRect().top;
  });
  assert.ok(overlap <= 0, `the list lies ${overlap} px over the messages below it`);
});
