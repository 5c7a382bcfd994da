import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserWindow, lastWebPreferences } from '../../../shell/index.ts';
import { PAGES } from '../../places.ts';
import { send } from '../../windows/push.ts';
import { MIN_HEIGHT, MIN_WIDTH } from '../../windows/winstate.ts';
import type { CheckTools } from '../tools.ts';

const SUBJECTS = ['Invoice 8841', 'Lunch on Thursday'];

/** Several messages can be read at once, and every view fits into every window. */
export async function windows(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await checkWindows(t);
  await checkSizes(t);
}

async function checkWindows(t: CheckTools): Promise<void> {
  const before = BrowserWindow.getAllWindows().length;
  for (const [nth, subject] of SUBJECTS.entries()) {
    const index = await t.page(({ items }, words) => items.findIndex((row) => row.subject.includes(words)), subject);
    send('vtr:context-action', { action: 'msg:open', hint: { kind: 'message', index } });
    await t.soon(() => BrowserWindow.getAllWindows().length === before + nth + 1);
  }
  const others = BrowserWindow.getAllWindows().filter((each) => each !== t.window);
  t.say(others.length === before + 1, 'a second message opens beside the first', others.length);
  const titles = () => BrowserWindow.getAllWindows().map((each) => each.getTitle());
  const areTold = await t.soon(() => new Set(titles()).size === before + 2);
  t.say(areTold, 'each window is named by its message', titles().join(' | '));
  const shutIn = others.filter(({ webContents }) => {
    const settings = lastWebPreferences(webContents);
    // What cannot be read is not known to be safe.
    return settings?.contextIsolation === true && settings.nodeIntegration === false && settings.sandbox === true;
  });
  t.say(shutIn.length === others.length, '⛔ each is as shut in as the first', `${shutIn.length} of ${others.length}`);
  for (const each of others) each.close();
  await t.soon(() => BrowserWindow.getAllWindows().length === before);
}

/** The least widths of the list and the reader, where the program itself has them. */
function floors(): { list: number; reader: number } {
  const find = (file: string, pattern: RegExp): number =>
    Number(pattern.exec(readFileSync(join(PAGES, file), 'utf8'))?.[1]);
  return { list: find('app.js', /LIST_MIN = (\d+)/), reader: find('app.css', /--mail-reader-min: (\d+)px/) };
}

async function checkSizes(t: CheckTools): Promise<void> {
  const least = floors();
  const problems: string[] = [];
  for (const [width, height] of [
    [1280, 860],
    [1024, 700],
    [860, 640],
    [MIN_WIDTH, MIN_HEIGHT],
  ] as const) {
    await t.resize(width, height);
    const seen = await t.page(({ $ }) => {
      const edge = (selector: string): number =>
        document.querySelector(selector)?.getBoundingClientRect().right ?? Number.NaN;
      return {
        over: document.documentElement.scrollWidth - innerWidth,
        list: $('list').offsetWidth,
        reader: $('reader').offsetWidth,
        spill: edge('#reader .read-actions') - edge('#reader .read-head'),
      };
    });
    const [reached] = t.window.getSize();
    const at = `${reached}px: `;
    if (reached !== width) problems.push(`${at}asked for ${width}`);
    if (seen.over > 1) problems.push(`${at}${seen.over} too wide`);
    // NaN, where something is missing, is a problem too.
    if (!(seen.list >= least.list)) problems.push(`${at}the list has ${seen.list} of ${least.list}`);
    if (!(seen.reader >= least.reader)) problems.push(`${at}the reader has ${seen.reader} of ${least.reader}`);
    if (!(seen.spill <= 1)) problems.push(`${at}the actions hang out by ${seen.spill}`);
  }
  for (const view of ['calendar', 'contacts', 'mail']) {
    await t.press(`[data-view="${view}"]`);
    const seen = await t.page(
      ({ $ }, name) => ({
        height: $(name).offsetHeight,
        over: document.documentElement.scrollWidth - innerWidth,
      }),
      view,
    );
    if (seen.height === 0 || seen.over > 1) problems.push(`${view} at its narrowest: ${seen.over} too wide`);
  }
  t.say(problems.length === 0, 'every view fits into every window', problems.join('; '));
  await t.photograph('narrow-rail.png');
  await t.resize(1280, 860);
}
