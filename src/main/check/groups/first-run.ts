/*
 * Boots the program and walks through what a new person meets: the welcome, then the form for a
 * mailbox. Along the way it checks that the window stays off every display and that no start-up
 * hello is sent. Warnings and errors from the page are gathered from before it has loaded, and
 * judged at the very end. The order is fixed, because `checkSetup` presses the button that leaves
 * the welcome.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { boot } from '../../boot.ts';
import { built } from '../../frame.ts';
import { dataFolder } from '../../places.ts';
import { isOnDisplay } from '../behind.ts';
import type { CheckTools } from '../tools.ts';

/** Starts the program as on the first day: unseen, uncounted, and telling a new person what this is. */
export async function firstRun(t: CheckTools): Promise<void> {
  // The window is read after booting, and both listeners are attached before the first wait, so
  // that neither an early warning nor the end of loading is missed.
  boot();
  const { webContents } = t.window;
  webContents.on('console-message', ({ level, message }) => {
    if (level === 'warning' || level === 'error') t.pageErrors.push(message);
  });
  await once(webContents, 'did-finish-load');
  await t.until(({ $ }) => $('welcome').offsetHeight > 0);
  checkBehind(t);
  await checkUncounted(t);
  await checkWelcome(t);
  await checkSetup(t);
}

function checkBehind(t: CheckTools): void {
  // The bounds go into the message, so that a failure shows where the window was.
  const { x, y, width, height } = t.window.getBounds();
  const isFocused = t.window.isFocused();
  t.say(
    t.window.isVisible() && !isOnDisplay(t.window) && !isFocused,
    '⛔ this run is drawn, on no display and without the focus',
    `${width}x${height} at ${x},${y}${isFocused ? ', focused' : ''}`,
  );
}

async function checkUncounted(t: CheckTools): Promise<void> {
  const hello = built('hello');
  // Sending is really attempted, because a switch that reads as off does not prove that the call
  // itself refuses.
  const { sent, reason } = await hello.send();
  t.say(!hello.enabled && !sent && reason === 'disabled', '⛔ the start-up hello refuses, even when asked', reason);
  // This comes after the attempt, so it also shows that trying to send did not create the file.
  t.say(!existsSync(join(dataFolder(), 'install.json')), '⛔ and this run got no install id');
}

async function checkWelcome(t: CheckTools): Promise<void> {
  // White space is collapsed and letters are lowered, so that line breaks in the markup and
  // capitals cannot hide a phrase from the checks below.
  const seen = await t.page(({ $ }) => ({
    isShown: $('welcome').offsetHeight > 0,
    isSetupShown: $('setup').offsetHeight > 0,
    courts: $('welcome').querySelectorAll('.welcome-courts > li').length,
    words: $('welcome').textContent.replace(/\s+/g, ' ').toLowerCase(),
  }));
  t.say(seen.isShown && !seen.isSetupShown, 'a new person is told what this is before being asked for a password');
  t.say(seen.courts === 3, 'all three courts are explained at once', seen.courts);
  // Several of these checks look for words that must be absent. They mean something only because
  // the welcome was seen to be shown first.
  t.say(!seen.words.includes('app password'), 'the welcome does not begin with app passwords');
  t.say(seen.words.includes('stays on this computer'), 'it says where the mail stays');
  t.say(!seen.words.includes('only server'), '⛔ it never claims that the mail server is the only one asked');
  t.say(seen.words.includes('settings') && seen.words.includes('about'), 'it names the place that lists every request');
  await t.photograph('welcome.png');
}

async function checkSetup(t: CheckTools): Promise<void> {
  await t.press('#hello-go');
  const seen = await t.page(({ $ }) => ({
    fields: (() => {
      // The servers are folded away: their address says which they are.
      $('advanced', HTMLDetailsElement).open = true;
      // Reading `offsetHeight` makes the page lay itself out at once, so the servers' fields have
      // their height although the fold was opened a moment ago and is shut again right after.
      const shown = ['in-email', 'in-pass', 'in-host', 'in-port'].filter((id) => $(id).offsetHeight > 0);
      $('advanced', HTMLDetailsElement).open = false;
      return shown.length;
    })(),
    isWelcomeShown: $('welcome').offsetHeight > 0,
    isShown: $('setup').offsetHeight > 0,
    isMailShown: $('mail').offsetHeight > 0,
    words: $('setup').textContent.replace(/\s+/g, ' ').toLowerCase(),
    button: $('btn-connect').textContent.trim(),
    version: $('build-line').textContent,
    // The form scrolls by itself.
    spill: Math.max(...[document.documentElement, $('setup')].map((each) => each.scrollWidth - each.clientWidth)),
  }));
  t.say(!seen.isWelcomeShown && seen.isShown, 'adding a mailbox follows the welcome');
  t.say(!seen.words.includes('sent to veltrane'), 'the promise about privacy is made once, on the welcome');
  t.say(!seen.isMailShown, '⛔ no empty inbox is drawn behind the form');
  t.say(seen.fields === 4, 'the form has its four fields', seen.fields);
  t.say(seen.button === 'Connect', 'its button says "Connect"', seen.button);
  t.say(/^v\d/.test(seen.version), 'the page had its answer from the main process', seen.version);
  // The larger overflow of page and form counts, so 0 and 12 give 12 and fail.
  t.say(seen.spill <= 0, 'nothing spills off the side', seen.spill);
  // The list has been filling since before the page loaded, so one check covers loading, the
  // welcome and the form.
  t.say(t.pageErrors.length === 0, 'the page warned of nothing', t.pageErrors.join('\n'));
  await t.photograph('first-run.png');
}
