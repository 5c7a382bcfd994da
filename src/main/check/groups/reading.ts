/*
 * Opens two messages and reads from the page what became of them. The HTML statement is checked
 * for what must survive, such as its table and heading, and for what must not: scripts, pictures
 * from outside and links with addresses. The plain message is checked for its words and for the
 * explanation beside a link that misleads.
 */
import { REAL_HOST, SCRIPT_HOST } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

/** Strangers' HTML becomes elements of our own, and a link is named by where it leads. */
export async function reading(t: CheckTools): Promise<void> {
  await checkHtml(t);
  await checkPlain(t);
}

async function checkHtml(t: CheckTools): Promise<void> {
  t.say(await t.open('statement'), 'the statement is in the list');
  // Gives null when there is no rich body. The checks below compare with exact values, so each of
  // them then fails by itself and none throws.
  const seen = await t.page(({ $ }) => {
    const body = $('reader').querySelector('.read-body.rich');
    if (!body) return null;
    const all = (selector: string): HTMLElement[] => [...body.querySelectorAll<HTMLElement>(selector)];
    return {
      tables: all('table').length,
      headings: all('h2').length,
      scripts: all('script, iframe, frame, object, embed').length,
      fetched: all('img').filter((picture) => !picture.getAttribute('src')?.startsWith('data:')).length,
      held: all('.img-blocked').length,
      bar: body.querySelector('.img-bar')?.textContent ?? '',
      text: body.textContent,
      links: all('a').map((link) => link.getAttribute('href') ?? ''),
    };
  });
  t.say(seen !== null, 'HTML mail is drawn as elements, not as its source');
  t.say(seen?.tables === 1 && seen.headings === 1, 'its structure survives');
  t.say(seen?.scripts === 0, '⛔ nothing in it can run');
  t.say(seen?.text.includes(SCRIPT_HOST) === false, '⛔ and its script does not show as words');
  // A picture counts as fetched unless its source is a data: address, which needs no network; one
  // without a source counts too. The one held back shows that the picture was replaced and not
  // merely lost.
  t.say(seen?.fetched === 0 && seen.held === 1, '⛔ no picture is fetched from outside', `${seen?.held} held back`);
  t.say(/tells the sender/i.test(seen?.bar ?? ''), 'it says why they are held back', seen?.bar);
  // Two links are expected: one without an href, read as an empty string, and one with "#". Joined
  // by a comma they give ",#". The attribute is read as written, because the href property would
  // be resolved to a full address.
  t.say(seen?.links.join() === ',#', '⛔ no link has an address of its own', JSON.stringify(seen?.links));
}

async function checkPlain(t: CheckTools): Promise<void> {
  await t.press('#list .msg');
  await t.until(({ $ }) => $('reader').querySelector('.read-msg'));
  // A missing element reads as an empty string. For the warning box that is the wanted result; the
  // other parts are each compared with words and fail.
  const seen = await t.page(({ $ }) => {
    const words = (selector: string): string => $('reader').querySelector(selector)?.textContent.trim() ?? '';
    return {
      subject: words('.read-subj'),
      body: words('.read-body'),
      warning: words('.err-box'),
      link: words('.links .link-btn'),
      why: words('.links .flagged .link-warning'),
    };
  });
  t.say(seen.subject === 'Lunch on Thursday?', 'the first row opens its own conversation', seen.subject);
  t.say(seen.body.includes('Pick a place'), 'its words are there', seen.body.slice(0, 40));
  t.say(seen.warning === '', 'a sound message raises no alarm', seen.warning);
  // The text of the link must be the host alone, so any further wording in it fails.
  t.say(seen.link === REAL_HOST, '⛔ a link is named by where it really leads', seen.link);
  t.say(seen.why.includes('ignored'), 'and what misleads about it is explained', seen.why);
}
