import { existsSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, resolve } from 'node:path';
import { BrowserWindow } from '../../../shell/index.ts';
import { PREFIX } from '../../printpreview/folders.ts';
import { pageCount } from '../../printpreview/pdf.ts';
import { BAR } from '../../printpreview/window.ts';
import { pagesInWords, WORDS } from '../../printpreview/words.ts';
import { isOnDisplay } from '../behind.ts';
import { openPrintWindow, type PrintWindow } from '../print-window.ts';
import type { CheckTools } from '../tools.ts';

/** What will be printed is seen before it is, and leaves no copy of the mail behind. */
export async function printing(t: CheckTools): Promise<void> {
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => $('list').textContent.includes('Lunch on Thursday?'));
  const before = BrowserWindow.getAllWindows().length;
  const print = await openPrintWindow(t, 'Lunch on Thursday?');
  const titles = BrowserWindow.getAllWindows().map((each) => each.getTitle());
  t.say(print !== null, "printing opens the program's own Print window", titles.join(' | '));
  if (!print) return;
  const { file } = print;
  checkPages(t, file);
  await checkBar(t, print);
  await checkPlace(t, print);
  t.say(await print.isDrawn(), 'the pages can be seen');
  await t.photograph('print-bar.png', print.window.webContents);
  await t.photograph('print-pages.png', print.view.webContents);

  await print.press('#pp-print');
  const said = await print.said();
  t.say(said === WORDS.behind && print.printed.length === 0, '⛔ a check run says why it prints nothing', said);

  t.say(await print.leave(t), 'Escape closes the Print window');
  t.say(await t.soon(() => !existsSync(dirname(file))), '⛔ the copy of the mail goes with it');
  const isAlone = await t.soon(() => BrowserWindow.getAllWindows().length === before);
  t.say(isAlone, 'and the window in which the pages were drawn');
}

function checkPages(t: CheckTools, file: string): void {
  const pdf = readFileSync(file);
  const counts = [pageCount(pdf), pdf.toString('latin1').match(/\/Type\s*\/Page(?![a-z])/gi)?.length];
  const isPdf = pdf.subarray(0, 5).toString() === '%PDF-';
  t.say(isPdf && Number(counts[0]) > 0 && counts[0] === counts[1], 'it shows a PDF with pages', counts.join(', '));
  const folder = dirname(file);
  const isKnown = basename(folder).startsWith(PREFIX) && dirname(resolve(folder)) === resolve(tmpdir());
  t.say(isKnown, 'which lies where the next start would remove it', file);
}

async function checkBar(t: CheckTools, print: PrintWindow): Promise<void> {
  const seen = await print.bar(() => ({
    count: document.querySelector('#pp-count')?.textContent,
    buttons: [...document.querySelectorAll<HTMLElement>('.print-actions button')]
      .filter(({ offsetWidth, offsetHeight }) => offsetWidth > 0 && offsetHeight > 0)
      .map(({ textContent }) => textContent)
      .join(', '),
    focused: document.activeElement?.id,
  }));
  t.say(seen.count === pagesInWords(pageCount(readFileSync(print.file))), 'the bar says how many', seen.count);
  const isReady = seen.buttons === 'Print, Cancel' && seen.focused === 'pp-print';
  t.say(isReady, 'one can print or leave it, and Enter prints', `${seen.buttons}; ${seen.focused} has the keyboard`);
}

async function checkPlace(t: CheckTools, print: PrintWindow): Promise<void> {
  const { window, view } = print;
  const [width = 0, height = 0] = window.getContentSize();
  const pages = view.getBounds();
  const bar = await print.bar(() => document.querySelector<HTMLElement>('.print-bar')?.offsetHeight);
  const fits =
    bar === BAR && pages.x === 0 && pages.y === BAR && pages.width === width && pages.height === height - BAR;
  t.say(fits, 'the pages begin where the bar ends', `${bar}px, ${JSON.stringify(pages)}`);
  t.say(!isOnDisplay(window), '⛔ no display shows the window of a check run');
}
