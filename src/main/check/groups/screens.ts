/*
 * Goes through contacts, calendar and an invitation in the mail view, and gathers the visible text
 * of each. The three readings are put together before they are judged for gaps and wrong plurals.
 * Afterwards the menu commands are tried against the lists in the rail, and the paths of the
 * pictures are printed, including some that are not taken here.
 */
import { send } from '../../windows/push.ts';
import type { CheckTools } from '../tools.ts';

/** What is looked at most. */
const SHOTS = ['first-run', 'inbox', 'reader', 'calendar', 'calendar-week', 'contacts', 'drafts', 'invitation'];

/** Each screen can be reached and looked at, and what stands on it are words for a person. */
export async function screens(t: CheckTools): Promise<void> {
  // The views are visited one after the other, as each `await` ends before the next call begins.
  // Both readings must be taken while their own view is up.
  const words = [await checkView(t, 'contacts'), await checkView(t, 'calendar')];
  await t.press('[data-view="mail"]');
  await checkInvitation(t);
  words.push(await readWords(t));
  const [count, unfilled, oneOfMany] = [
    words.reduce((sum, each) => sum + each.count, 0),
    words.flatMap((each) => each.unfilled),
    words.flatMap((each) => each.oneOfMany),
  ];
  // The lower bound on the count keeps a nearly blank window from passing just because it has
  // nothing wrong in it.
  t.say(count > 90 && unfilled.length === 0, 'no text was left unfilled', unfilled.join(' | ') || `${count} texts`);
  t.say(oneOfMany.length === 0, 'one thing is never called several', oneOfMany.join(' | '));
  await checkCourts(t);
  // A picture that was not taken has no entry and is dropped from the printed list.
  const files = SHOTS.map((name) => t.pictures.get(`${name}.png`)).filter(Boolean);
  console.log(['\nscreenshots:', ...files].join('\n  '), "  (the invitation, in this reader's clock)");
}

/**
 * The view's name serves as the id of its panel and as the mark on its button. Both are checked:
 * the panel must be taller than 200 pixels and the button lit.
 */
async function checkView(t: CheckTools, view: 'contacts' | 'calendar') {
  await t.press(`[data-view="${view}"]`);
  const isShown = await t.until(
    ({ $ }, name) =>
      $(name).offsetHeight > 200 && document.querySelector(`[data-view="${name}"]`)?.classList.contains('on'),
    view,
  );
  t.say(isShown, `the view "${view}" fills the window`);
  await t.photograph(`${view}.png`);
  return readWords(t);
}

/**
 * Leaves the invitation open on purpose, as the caller reads the words of the screen next.
 */
async function checkInvitation(t: CheckTools): Promise<void> {
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => $('list').textContent.includes('Invoice 8841'));
  await t.open('Invoice 8841');
  await t.until(({ $ }) => $('reader').querySelector('.invite'));
  const seen = await t.page(({ $ }) => ({
    height: $('reader').querySelector<HTMLElement>('.invite')?.offsetHeight ?? 0,
    when: $('reader').querySelector('.invite-when')?.textContent ?? '',
  }));
  t.say(seen.height > 40 && /\d\d:\d\d/.test(seen.when), 'an invitation says when it is', seen.when);
  await t.photograph('invitation.png');
}

/** All that can be seen, but for what somebody is typing. */
const readWords = (t: CheckTools) =>
  t.page(() => {
    // Words that end in s without being plurals. They keep a text such as "1 was" from being taken
    // for a wrong plural.
    const singular = /^(?:is|was|has|says|does|plus|less|across|its)$/;
    const seen = { count: 0, unfilled: [] as string[], oneOfMany: [] as string[] };
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode.textContent?.replace(/\s+/g, ' ').trim() ?? '';
      const place = texts.currentNode.parentElement;
      // Skips blank text, text whose parent has no height, and whatever lies in fields, scripts or
      // styles, so the count covers what can be seen.
      if (!text || !place?.offsetHeight || place.closest('textarea, script, style, [contenteditable="true"]')) continue;
      seen.count += 1;
      // Traces of a value that never arrived: a missing one, a failed sum, an object turned into
      // text, or a template that was not filled.
      if (/undefined|NaN|\[object Object\]|\$\{/.test(text)) seen.unfilled.push(text.slice(0, 70));
      // Finds "1 messages" but not "11 messages", because there is no word boundary between the
      // two digits. One text is noted once, however many such phrases it holds.
      const plurals = text.matchAll(/\b1 ([a-z]+s)\b/g);
      if (plurals.some(([, word = '']) => !singular.test(word))) seen.oneOfMany.push(text.slice(0, 60));
    }
    return seen;
  });

/** The menu of the program leads to them too. */
async function checkCourts(t: CheckTools): Promise<void> {
  // The lists are read from the rail, so a new one is tried without a change here.
  const courts = await t.page(({ $ }) =>
    [...$('folder-list').querySelectorAll<HTMLElement>('[data-state]')].map(({ dataset }) => dataset.state ?? ''),
  );
  const lost: string[] = [];
  // Ends on `yours` a second time, which leaves the rail on that list.
  for (const court of [...courts, 'yours']) {
    send('vtr:menu-command', `view:${court}`);
    // Exactly one entry may be lit. A command that lit the right one without putting out the last
    // would fail too.
    const isLit = await t.until(({ $ }, wanted) => {
      const lit = [...$('folder-list').querySelectorAll<HTMLElement>('[data-state].on')];
      return lit.length === 1 && lit[0]?.dataset.state === wanted;
    }, court);
    if (!isLit) lost.push(court);
  }
  // Asking for at least four keeps an empty rail, with nothing to lose, from passing.
  t.say(courts.length >= 4 && lost.length === 0, 'the menu leads to every list of the rail', lost.join(', '));
}
