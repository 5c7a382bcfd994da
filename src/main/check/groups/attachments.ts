/*
 * Opens a message with three files and checks that each can be looked at inside the reader, then
 * checks the window's size and the Delete button. For each file view presses View, reads what
 * appears and presses again, so that no two files are open at once. The last check opens the first
 * message of the list and thereby leaves the one with the files, so it has to come after them.
 */
import type { BrowserWindow } from '../../../shell/index.ts';
import { screen } from '../../../shell/index.ts';
import type { CheckTools } from '../tools.ts';

/** Files are looked at in place, and none is ever handed to another program. */
export async function attachments(t: CheckTools): Promise<void> {
  await t.open('Invoice 8841');
  const seen = await t.page(({ $ }) => {
    const rows = [...$('reader').querySelectorAll('.attach-row')];
    const offers = (row: Element): string[] =>
      [...row.querySelectorAll('button')].map(({ textContent }) => textContent.trim());
    return {
      names: rows.map((row) => row.querySelector('.attach-name')?.textContent ?? ''),
      viewable: rows.filter((row) => offers(row).includes('View')).length,
      canSaveAll: /Save all 3/.test($('reader').querySelector('.attachments')?.textContent ?? ''),
    };
  });
  t.say(seen.names.length === 3, 'the invitation is a card, the other files are listed', seen.names.join(', '));
  t.say(seen.viewable === 3, 'each can be looked at, not only saved', seen.viewable);
  t.say(seen.canSaveAll, 'all can be saved at once');

  const chart = await view(t, 'chart.png');
  t.say(chart.source.startsWith('data:image/'), 'a picture is shown from the message, from no file', chart.source);
  const terms = await view(t, 'terms.txt');
  t.say(terms.text.includes('Payment within 30 days'), 'a text is shown as text', terms.text);
  const setup = await view(t, 'setup.exe');
  t.say(setup.source === '' && setup.text === '', '⛔ a program is neither shown nor started');
  t.say(/save it/i.test(setup.note), 'and the page says what to do with it', setup.note);

  await checkWindow(t);
  await checkDelete(t);
}

/**
 * What the viewer showed. A part that it did not have is an empty string, so a program shows up as
 * an empty source and an empty text beside a note.
 */
interface Viewed {
  source: string;
  text: string;
  note: string;
}

/** Presses View beside a file, reads what is shown under it, and puts that away. */
async function view(t: CheckTools, name: string): Promise<Viewed> {
  // One button both shows the file and puts it away, so this runs twice. It looks the button up
  // anew each time and relies on its still reading View while the file is open.
  const press = () =>
    t.page(({ $ }, wanted) => {
      const rows = [...$('reader').querySelectorAll('.attach-row')];
      // The name is matched by its beginning, so the element may hold more text after it.
      const row = rows.find((each) => each.querySelector('.attach-name')?.textContent.startsWith(wanted));
      const button = [...(row?.querySelectorAll('button') ?? [])].find((each) => each.textContent.trim() === 'View');
      // Thrown inside the page, so that a missing file is named at once and not met later as a
      // wait for a viewer.
      if (!button) throw new Error(`There is no ${wanted} to view.`);
      button.click();
    }, name);
  await press();
  await t.until(({ $ }) => $('reader').querySelector('.attach-view'));
  // A data address holds the whole picture; its first 30 characters are enough to tell data:image/
  // from a file or a web address.
  const shown = await t.page(({ $ }) => {
    const viewer = $('reader').querySelector('.attach-view');
    return {
      source: viewer?.querySelector('img')?.src.slice(0, 30) ?? '',
      text: viewer?.querySelector('pre')?.textContent ?? '',
      note: viewer?.querySelector('.fine')?.textContent ?? '',
    };
  });
  await press();
  // Waits until the viewer is gone, or the next call could find the old one and read the wrong
  // file.
  await t.until(({ $ }) => !$('reader').querySelector('.attach-view'));
  return shown;
}

async function checkWindow(t: CheckTools): Promise<void> {
  const { width, height } = screen.getPrimaryDisplay().workArea;
  const window: BrowserWindow & { behindMaximised?: boolean } = t.window;
  // getSize answers width and height, so a window of 1280 by 700 gives 1280x700, the same form as
  // the work area is put in below.
  const size = window.getSize().join('x');
  // Behind the screen nothing can be maximised, so it was given the room that it would have had.
  t.say(window.behindMaximised === true && size === `${width}x${height}`, 'the first window opens maximised', size);
  const spill = await t.page(() => {
    const { scrollHeight, scrollWidth } = document.documentElement;
    // Takes the larger overflow of the two directions. A page 700 high in a window of 700 gives 0,
    // and one pixel more is still let through.
    return Math.max(scrollHeight - innerHeight, scrollWidth - innerWidth);
  });
  t.say(spill <= 1, 'the window itself never scrolls', `${spill}px over`);
}

async function checkDelete(t: CheckTools): Promise<void> {
  await t.press('#list .msg');
  await t.until(({ $ }) => $('reader').querySelector('[data-action="delete"]'));
  const seen = await t.page(({ $ }) => {
    const button = $('reader').querySelector('[data-action="delete"]');
    // A button without a ground of its own computes to rgba(0, 0, 0, 0), which says nothing about
    // what lies behind its words. So this climbs from parent to parent until one has a colour, and
    // at the topmost element it returns whatever is there.
    const ground = (element: Element | null | undefined): string => {
      const { backgroundColor } = getComputedStyle(element ?? document.body);
      const isClear = backgroundColor === 'rgba(0, 0, 0, 0)';
      return isClear && element?.parentElement ? ground(element.parentElement) : backgroundColor;
    };
    const { color } = getComputedStyle(button ?? document.body);
    return { words: button?.textContent.trim() ?? '', color, backgroundColor: ground(button) };
  });
  t.say(
    seen.words !== '' && seen.color !== seen.backgroundColor,
    'Delete can be read',
    `${seen.words}: ${seen.color} on ${seen.backgroundColor}`,
  );
}
