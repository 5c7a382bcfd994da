/*
 * Checks what closing the window does with an icon by the clock and without one, and that the
 * icon's menu can quit. Nothing here may end the run itself, so quitting is replaced by a counter,
 * and the closing is done to small windows made for it. The question about email links is then
 * shown by hand and left on the page.
 */
import { BrowserWindow } from '../../../shell/index.ts';
import { closeToTray, MailTray } from '../../desktop/tray.ts';
import { built } from '../../frame.ts';
import { behindTheScreen } from '../../windows/behind-the-screen.ts';
import type { CheckTools } from '../tools.ts';

const nothing = (): void => {};

/** Closed to its icon the program goes on, and can be quit from there. */
export async function closing(t: CheckTools): Promise<void> {
  const tray = built('tray');
  const labels = tray.labels().join(' / ');
  t.say(tray.hasIcon() && labels.includes('Quit'), 'the icon by the clock is there, and its menu quits', labels);

  // Shared by the menu test and by each close, which sets it back to 0 before it starts.
  let quits = 0;
  const quit = (): void => {
    quits += 1;
  };
  // A second icon with its own quit: pressing Quit on the real one would end the run.
  const second = new MailTray({ show: nothing, compose: nothing, sync: nothing, quit });
  second.press('Quit');
  second.destroy();
  t.say(quits === 1, 'Quit, pressed, quits', quits);

  const close = async (by: Parameters<typeof closeToTray>[1]): Promise<string> => {
    quits = 0;
    const state = { quitting: false };
    // Made hidden and then placed behind the screen, where it should count as visible. wasVisible
    // records that, since "hidden" afterwards proves nothing about a window that was never shown.
    const window = new BrowserWindow({ width: 300, height: 200, show: false });
    behindTheScreen(window);
    const wasVisible = window.isVisible();
    // Has to be set up before close is called, because it decides what that close does.
    closeToTray(window, by, state, quit);
    window.close();
    // Any of the three outcomes ends the wait; which one it was is worked out on the next line.
    await t.soon(() => quits > 0 || window.isDestroyed() || !window.isVisible());
    const left = window.isDestroyed() ? 'gone' : window.isVisible() ? 'shown' : 'hidden';
    // A window that was only hidden still exists. destroy removes it without a close event, so the
    // handler under test is not run a second time.
    if (!window.isDestroyed()) window.destroy();
    return `${wasVisible ? 'shown' : 'never shown'}, then ${left}, ${quits} quits`;
  };
  const closed = await close(tray);
  t.say(closed === 'shown, then hidden, 0 quits', '⭐ closing the window hides it, and mail goes on', closed);
  // Only the count is compared here, as the state of the window no longer matters once the program
  // quits.
  const without = await close({ hasIcon: () => false, explainOnce: nothing });
  t.say(without.endsWith('1 quits'), '⛔ without an icon it quits: nobody could bring the window back', without);

  await checkEmailQuestion(t);
}

/** A check run is never asked, so the question is shown by hand. It stays for the look at every word that follows. */
async function checkEmailQuestion(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  const seen = await t.page(({ $ }) => {
    const line = $('email-app-ask');
    // Read before the line is uncovered below, or it would always seem to have been shown.
    const wasShown = !line.hidden;
    line.hidden = false;
    const look = getComputedStyle(line);
    return {
      wasShown,
      isAmongNotices: line.offsetHeight > 0 && line.closest('.list-notices') !== null,
      isAlike: look.display === 'flex' && look.backgroundColor === getComputedStyle($('recovery')).backgroundColor,
      text: $('email-app-ask-text').textContent,
      buttons: ['email-app-choose', 'email-app-never'].every((id) => $(id).offsetHeight > 0),
    };
  });
  t.say(!seen.wasShown, '⛔ a check run is never asked to open email links');
  t.say(seen.isAmongNotices && seen.isAlike, 'the question is a line like the others above the list');
  t.say(seen.text === 'Open email links with Mail?' && seen.buttons, 'it can be answered, or put away', seen.text);
  await t.photograph('email-app-question.png');
}
