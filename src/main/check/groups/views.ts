/*
 * Sends the menu's commands to the window and looks at what they bring up: first the three views,
 * then moves through the message list by keyboard. `look` reads which row is open, which has the
 * focus and in which pane that is, while `opened` waits for a row to become the open one. The
 * steps of `checkKeys` build on each other, from the opened row to the focused one to the next
 * pane, and need the mail view to be showing.
 */
import { send } from '../../windows/push.ts';
import type { CheckTools } from '../tools.ts';

const VIEWS = ['contacts', 'mail', 'calendar'];

/** The menu leads to every view, and the list can be read without a mouse. */
export async function views(t: CheckTools): Promise<void> {
  for (const view of VIEWS) {
    send('vtr:menu-command', `go:${view}`);
    await t.until(({ $ }, name) => $(name).offsetHeight > 0, view);
    // Lists the views on show, so two at once would read "mail,calendar" and fail.
    const found = await t.page(({ $ }, all) => all.filter((name) => $(name).offsetHeight > 0).join(), VIEWS);
    t.say(found === view, `the menu leads to ${view}, and to nothing else`, found);
  }
  await t.press('[data-view="mail"]');
  await checkKeys(t);
  await t.press('[data-view="calendar"]');
}

/** The places of the open row and of the one that has the keyboard, and the pane that the keyboard is in. */
const look = (t: CheckTools) =>
  t.page(({ $ }) => {
    // Places count from 0, and -1 stands for no open row or for a focus outside the rows.
    const rows = [...$('list').querySelectorAll('.msg')];
    const panes = ['folder-list', 'list', 'reader'];
    return {
      open: rows.findIndex((row) => row.ariaCurrent === 'true'),
      focused: document.activeElement ? rows.indexOf(document.activeElement) : -1,
      pane: panes.find((id) => $(id).contains(document.activeElement)),
    };
  });

const opened = (t: CheckTools, place: number): Promise<boolean> =>
  t.until(({ $ }, nth) => $('list').querySelectorAll('.msg')[nth]?.ariaCurrent === 'true', place);

async function checkKeys(t: CheckTools): Promise<void> {
  await t.page(({ $ }) => $('list').querySelectorAll<HTMLElement>('.msg')[1]?.click());
  await opened(t, 1);
  await t.until(({ $ }) => $('reader').querySelector('.read-msg'));
  // With a `tabIndex` of -1 a script can focus the pane. The keyboard is then outside the list, as
  // it is for somebody reading, and the next message has to follow from the open row at 1.
  await t.page(({ $ }) => {
    $('reader').tabIndex = -1;
    $('reader').focus();
  });
  send('vtr:menu-command', 'nextMessage');
  await opened(t, 2);
  const next = await look(t);
  t.say(next.open === 2, 'whoever reads goes on from there, not from the top', next.open);

  // Focus without a click: the first row gets the keyboard while row 2 stays open. Down then moves
  // the focus from 0 to 1, and the open row must still be 2.
  await t.page(({ $ }) => $('list').querySelector<HTMLElement>('.msg')?.focus());
  t.key('Down');
  await t.until(({ $ }) => $('list').querySelectorAll('.msg')[1] === document.activeElement);
  const walked = await look(t);
  t.say(walked.focused === 1 && walked.open === 2, 'an arrow walks the list and opens nothing', JSON.stringify(walked));

  send('vtr:menu-command', 'nextPane');
  await t.until(({ $ }) => !$('list').contains(document.activeElement));
  const { pane } = await look(t);
  t.say(pane === 'reader', 'F6 goes on to the message', pane);
}
