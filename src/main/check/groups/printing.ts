/*
 * Opens the program's Print window on a conversation and checks the PDF behind it, the bar, the
 * place of the pages and the refusal to print during a check run. It then closes the window and
 * waits for the PDF's folder and the extra windows to go. A second round adds a reply to the same
 * conversation, so that printers and the choice between one message and all can be tried, and
 * deletes that reply again. The PrintWindow handed from step to step gives access to the bar, the
 * pages and the current file.
 */
import { existsSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, resolve } from 'node:path';
import { BrowserWindow } from '../../../shell/index.ts';
import { built } from '../../frame.ts';
import { PREFIX } from '../../printpreview/folders.ts';
import { pageCount } from '../../printpreview/pdf.ts';
import { BAR } from '../../printpreview/window.ts';
import { pagesInWords, WORDS } from '../../printpreview/words.ts';
import { isOnDisplay } from '../behind.ts';
import { openPrintWindow, type PrintWindow } from '../print-window.ts';
import { COLLEAGUE, OWN } from '../seed.ts';
import { putSampleMail } from '../seed-messages.ts';
import type { CheckTools } from '../tools.ts';

/**
 * The reply is stored under this uid and deleted by it, so the two have to agree.
 */
const REPLY_UID = 90;
const PRINTERS = [
  { name: 'attic', displayName: 'Attic', description: '', options: {} },
  { name: 'floor-2', displayName: 'Second floor', description: '', options: {} },
];

/** What will be printed is seen and chosen before it is, and leaves no copy of the mail behind. */
export async function printing(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => $('list').textContent.includes('Lunch on Thursday?'));
  // Counted before printing opens anything, so that the comparison at the end covers the Print
  // window and the one that drew the pages alike.
  const before = BrowserWindow.getAllWindows().length;
  const print = await openPrintWindow(t, 'Lunch on Thursday?');
  const titles = BrowserWindow.getAllWindows().map((each) => each.getTitle());
  t.say(print !== null, "printing opens the program's own Print window", titles.join(' | '));
  // With no window there is nothing to look at, and the second round is left out too.
  if (!print) return;
  // Taken now, because the path is still needed after the window has closed.
  const { file } = print;
  checkPages(t, file);
  await checkBar(t, print);
  await checkPlace(t, print);
  t.say(await print.isDrawn(), 'the pages can be seen');
  await t.photograph('print-bar.png', print.window.webContents);
  await t.photograph('print-pages.png', print.view.webContents);

  await print.press('#pp-print');
  const said = await print.said();
  // Both halves count: the bar has to give the reason, and the list of what was printed has to
  // stay empty.
  t.say(said === WORDS.behind && print.printed.length === 0, '⛔ a check run says why it prints nothing', said);

  t.say(await print.leave(t), 'Escape closes the Print window');
  // The whole folder has to go, not just the PDF in it. It is polled, since the removal may finish
  // after the window has closed.
  t.say(await t.soon(() => !existsSync(dirname(file))), '⛔ the copy of the mail goes with it');
  const isAlone = await t.soon(() => BrowserWindow.getAllWindows().length === before);
  t.say(isAlone, 'and the window in which the pages were drawn');
  await checkChoices(t);
}

/** An answer has come, so that there are two messages to print, or one. */
async function checkChoices(t: CheckTools): Promise<void> {
  const store = built('store');
  // The answers field names the id of the lunch message, which puts both in one conversation.
  // Dated a minute ago, the reply is meant to be the newest, the one that "This email" stands for.
  putSampleMail(store, t.accountId, {
    uid: REPLY_UID,
    id: 'lunch-reply@example.org',
    answers: 'lunch@example.org',
    subject: 'Re: Lunch on Thursday?',
    from: `${COLLEAGUE.name} <${COLLEAGUE.address}>`,
    to: OWN,
    date: Date.now() - 60_000,
    body: 'The one by the harbour, at noon.',
  });
  await t.page(({ refreshList }) => refreshList());
  const print = await openPrintWindow(t, 'Re: Lunch on Thursday?');
  t.say(print !== null, 'a conversation can be printed');
  if (print) {
    await checkPrinters(t, print);
    await checkVersions(t, print);
    t.say(await print.leave(t), 'it closes with all that was drawn');
  }
  // Takes out the added row and redraws the list, so that later checks find a single lunch message
  // again.
  store.sql('DELETE FROM messages WHERE account_id = ? AND uid = ?').run(t.accountId, REPLY_UID);
  await t.page(({ refreshList }) => refreshList());
}

async function checkVersions(t: CheckTools, print: PrintWindow): Promise<void> {
  // Puts the visible buttons, their pressed state and the file name into one string, so a single
  // comparison covers them all. Before the choice it reads "This email: true, All 2: false,
  // print-one.pdf". Hidden buttons have no height and drop out.
  const choices = async (): Promise<string> => {
    const buttons = await print.bar(() =>
      [...document.querySelectorAll<HTMLElement>('#pp-choices button')]
        .filter(({ offsetHeight }) => offsetHeight > 0)
        .map(({ textContent, ariaPressed }) => `${textContent}: ${ariaPressed}`),
    );
    return [...buttons, basename(print.file)].join(', ');
  };
  const first = await choices();
  t.say(first === 'This email: true, All 2: false, print-one.pdf', 'it offers the newest message, or all', first);
  await print.press('#pp-choices button:last-child');
  // The file and the pressed button are waited for separately, since one may change before the
  // other and choices() reads both.
  await t.soon(() => print.file.endsWith('print-all.pdf'));
  await print.until(() => document.querySelector('#pp-choices button:last-child')?.ariaPressed === 'true');
  const second = await choices();
  t.say(second === 'This email: false, All 2: true, print-all.pdf', 'and shows the pages of what is chosen', second);
  await print.isDrawn();
  await t.photograph('batch8-print-choices.png', print.window.webContents);
}

/** This computer may have no printer, so the bar asks again for some that it could have. */
async function checkPrinters(t: CheckTools, print: PrintWindow): Promise<void> {
  // Replaced on the web contents of this one view, and before offerPrinters runs, so that the bar
  // fills its list from PRINTERS whatever the computer has.
  print.view.webContents.getPrintersAsync = async () => PRINTERS;
  await print.bar(({ offerPrinters }) => offerPrinters());
  const seen = await print.bar(() => {
    const one = (selector: string): HTMLElement => {
      const found = document.querySelector<HTMLElement>(selector);
      // Names the selector that is missing, where a bare null would fail later with less to go by.
      if (!found) throw new Error(`The bar has no ${selector}.`);
      return found;
    };
    const printer = one('#pp-printer') as HTMLSelectElement;
    // The lower edge of the bar is the limit: a row that wraps onto a further line and ends below
    // it makes fits false.
    const { bottom } = one('.print-bar').getBoundingClientRect();
    const said = getComputedStyle(one('#pp-said'));
    return {
      printers: [...printer.options].map(({ text }) => text).join(', '),
      chosen: printer.value,
      copies: (one('#pp-copies') as HTMLInputElement).value,
      pages: (one('#pp-pages') as HTMLInputElement).placeholder,
      corners: ['printer', 'copies', 'pages'].map((id) => getComputedStyle(one(`#pp-${id}`)).borderTopLeftRadius),
      fits: [...document.querySelectorAll('.print-row')].every((row) => row.getBoundingClientRect().bottom <= bottom),
      wraps: said.whiteSpace !== 'nowrap' && said.textOverflow !== 'ellipsis',
    };
  });
  t.say(seen.printers === 'Attic, Second floor' && seen.chosen === 'attic', 'a printer is chosen', seen.printers);
  t.say(seen.copies === '1' && seen.pages === 'All', 'one copy of all pages, unless asked otherwise');
  t.say(seen.fits && seen.wraps, 'all of it fits the bar, and what the bar says is never cut');
  t.say(seen.corners.join() === '8px,8px,8px', "its boxes look like the program's others", seen.corners.join());
  await print.isDrawn();
  await t.photograph('batch9-print-printer.png', print.window.webContents);
  // Pressed again now that a printer is chosen, to show that the earlier refusal did not come from
  // having none.
  await print.press('#pp-print');
  const said = await print.said();
  t.say(said === WORDS.behind && print.printed.length === 0, '⛔ even then a check run prints nothing', said);
}

function checkPages(t: CheckTools, file: string): void {
  const pdf = readFileSync(file);
  // Counts the pages a second way, to compare with pageCount. Latin-1 turns each byte into one
  // character, so binary parts do no harm. The lookahead leaves out the page tree: "/Type /Page"
  // counts, "/Type /Pages" does not. Without a match the second count is undefined, and the
  // comparison fails.
  const counts = [pageCount(pdf), pdf.toString('latin1').match(/\/Type\s*\/Page(?![a-z])/gi)?.length];
  const isPdf = pdf.subarray(0, 5).toString() === '%PDF-';
  t.say(isPdf && Number(counts[0]) > 0 && counts[0] === counts[1], 'it shows a PDF with pages', counts.join(', '));
  const folder = dirname(file);
  // The folder must carry the prefix and lie directly in the temporary folder, not deeper. Both
  // paths are resolved first, so that a different spelling of the same place does not matter.
  const isKnown = basename(folder).startsWith(PREFIX) && dirname(resolve(folder)) === resolve(tmpdir());
  t.say(isKnown, 'which lies where the next start would remove it', file);
}

async function checkBar(t: CheckTools, print: PrintWindow): Promise<void> {
  // Buttons without width or height are left out, so the string lists just what can be seen, in
  // document order.
  const seen = await print.bar(() => ({
    count: document.querySelector('#pp-count')?.textContent,
    buttons: [...document.querySelectorAll<HTMLElement>('.print-actions button')]
      .filter(({ offsetWidth, offsetHeight }) => offsetWidth > 0 && offsetHeight > 0)
      .map(({ textContent }) => textContent)
      .join(', '),
    focused: document.activeElement?.id,
  }));
  // The expected words come from the file itself, so the check holds for any number of pages.
  t.say(seen.count === pagesInWords(pageCount(readFileSync(print.file))), 'the bar says how many', seen.count);
  const isReady = seen.buttons === 'Print, Cancel' && seen.focused === 'pp-print';
  t.say(isReady, 'one can print or leave it, and Enter prints', `${seen.buttons}; ${seen.focused} has the keyboard`);
}

async function checkPlace(t: CheckTools, print: PrintWindow): Promise<void> {
  const { window, view } = print;
  // The content size leaves out the window's frame. The pages must fill all of it below the bar:
  // in a content area of 800 by 600 they start at y = BAR, 800 wide and 600 - BAR high.
  const [width = 0, height = 0] = window.getContentSize();
  const pages = view.getBounds();
  const bar = await print.bar(() => document.querySelector<HTMLElement>('.print-bar')?.offsetHeight);
  const fits =
    bar === BAR && pages.x === 0 && pages.y === BAR && pages.width === width && pages.height === height - BAR;
  t.say(fits, 'the pages begin where the bar ends', `${bar}px, ${JSON.stringify(pages)}`);
  t.say(!isOnDisplay(window), '⛔ no display shows the window of a check run');
}
