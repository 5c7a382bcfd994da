/*
 * Opens the About pane of the settings and reads its privacy text once, then checks that text
 * against a list of requests and against its own numbering. The page is not touched between the
 * checks, so they all speak of the same reading. It ends in the calendar view.
 */
import { closeCard, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** What each request must be told by, in words that a person reads. */
const NAMED: readonly (readonly [request: string, ...words: RegExp[]])[] = [
  ['the look for a new version', /update check/],
  ['a calendar of others', /calendar you subscribe to/],
  ['a picture in a message', /sender's server/, /show\s*images/],
  ['the hello', /hello when the app starts/, /random id/],
  ['the question about a domain', /name server/, /after the @/],
  ['leaving a list', /unsubscribe/, /one-click/],
];

/** Settings list every request that leaves this computer, and count them rightly. */
export async function requests(t: CheckTools): Promise<void> {
  await openPane(t, 'about');
  const seen = await t.page(({ $ }) => ({
    words: $('set-privacy').textContent.replace(/\s+/g, ' ').toLowerCase(),
    rows: [...$('set-requests').querySelectorAll('tbody tr strong')].map(({ textContent }) => textContent),
    count: $('set-requests-count').textContent,
    end: $('set-requests-end').textContent,
  }));
  // A request is named only if all its patterns match. They are written in small letters because
  // the text was lowered and its white space collapsed.
  const unnamed = NAMED.filter(([, ...words]) => !words.every((each) => each.test(seen.words)));
  t.say(unnamed.length === 0, '⛔ every request is named', unnamed.map(([request]) => request).join(', '));
  t.say(seen.words.includes('never made at all'), 'with what it takes for it to be made');
  // A count that is one behind is a false promise.
  const numbers = ['seven', 'eight', 'nine', 'ten', 'eleven', 'twelve'];
  // Both lists are read at the same place and must grow together. Seven rows give place 0, "seven
  // other requests" and "no eighth"; twelve give place 5, "twelve" and "no thirteenth". Outside
  // seven to twelve the lookup yields `undefined` and the check fails.
  const nexts = ['eighth', 'ninth', 'tenth', 'eleventh', 'twelfth', 'thirteenth'];
  const place = seen.rows.length - 7;
  t.say(
    seen.count.toLowerCase().startsWith(`${numbers[place]} other requests`) && seen.end.includes(`no ${nexts[place]} `),
    '⛔ and they are counted as they are',
    `${seen.rows.length} rows: ${seen.count} ${seen.end}`,
  );
  // Two phrases are expected in the whole text, one that states the count and one that rules out a
  // further request. A third would be a number left standing elsewhere.
  const counts = seen.words.match(/\w+ other requests|no \w+ request\b/g) ?? [];
  t.say(counts.length === 2, '⛔ with no older count beside', counts.join(', '));
  t.say(
    seen.rows.every((title, index) => title.startsWith(`${index + 1}. `)),
    'each has its number',
    seen.rows.join(', '),
  );
  await t.photograph('about-requests.png');
  await closeCard(t);
  await t.press('[data-view="calendar"]');
}
