/*
 * Keeps cal.feeds up to date and draws it in the rail and, while it is open, in the dialogue.
 * refreshFeeds replaces the state first and paints afterwards, because the painters read cal.feeds
 * and take no list. A timer reads the same state each minute but rewrites only the status lines.
 * The listeners and the timer are set up once, when the module loads.
 */
import type { FeedRecord } from '../../bridge/operations/feeds.ts';
import { call, why } from '../kit/call.ts';
import { $, icon, onTyped, relabel } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { counted } from '../kit/words.ts';
import { feedError, feedLines, paintFeedList, sayFeedStatus } from './feed-list.ts';
import { whyFailed } from './feed-words.ts';
import { afterRailChange, calendarRow, colourName, readPalette } from './rail.ts';
import { cal, calendarOf, NO_FEEDS, SUBSCRIBED_KIND } from './state.ts';

/** Reads the subscriptions anew and redraws them wherever they stand. */
export async function refreshFeeds(): Promise<void> {
  // A failed read shows NO_FEEDS here, whereas the timer below keeps the list it had.
  cal.feeds = await call(vtr.feeds()).catch(() => NO_FEEDS);
  paintFeedRail();
  if (!$('feed-editor').hidden) paintFeedList();
}

function paintFeedRail(): void {
  const { list } = cal.feeds;
  $('cal-feeds').replaceChildren(...list.flatMap((feed) => [railRow(feed), ...feedLines(feed)]));
  $('cal-feed-empty').hidden = list.length > 0;
  const label = list.length > 0 ? `Manage ${counted(list.length, 'subscription')}` : 'Subscribe to a calendar';
  relabel($('feed-manage'), label);
}

function railRow({ id, name, colour, url, visible }: FeedRecord): HTMLElement {
  // Used when calendarOf finds no calendar for the feed: the row is then made from the feed's own
  // fields, with visible turned into 1 or 0.
  const unlisted = { id, name, colour, url, kind: SUBSCRIBED_KIND, read_only: 1, last_sync_at: null } as const;
  const row = calendarRow(calendarOf(id) ?? { ...unlisted, visible: visible ? 1 : 0 });
  row.classList.add('is-sub');
  row.append(icon('lock'));
  return row;
}

const STATUS_READ_MS = 60_000;

/** People leave the calendar open all day: "just now" must not stand there for hours. */
setInterval(async () => {
  if ($('calendar').hidden || document.hidden || cal.feeds.list.length === 0) return;
  cal.feeds = await call(vtr.feeds()).catch(() => cal.feeds);
  sayFeedStatus();
}, STATUS_READ_MS);

const OFF =
  'Calendar subscriptions are switched off in this build: it cannot read a calendar file. Nothing is being fetched from anywhere. A later version will turn this on.';

const feedField = (name: 'url' | 'name'): HTMLInputElement => $(`feed-${name}`, HTMLInputElement);

async function openFeeds(): Promise<void> {
  await refreshFeeds();
  const { available } = cal.feeds;
  const picker = $('feed-colour', HTMLSelectElement);
  // The palette is read only while the picker is empty; later openings reuse the options.
  if (picker.options.length === 0) {
    picker.append(...(await readPalette()).map((colour) => new Option(colourName(colour), colour)));
  }
  clearFields();
  sayShort($('feed-off'), OFF);
  $('feed-off').hidden = available;
  $('feed-add').hidden = !available;
  for (const field of [feedField('url'), feedField('name'), picker]) field.disabled = !available;
  // Needed although refreshFeeds has just run, because that skips the list while the dialogue is
  // hidden.
  paintFeedList();
  $('feed-editor').hidden = false;
  if (available) feedField('url').focus();
}

function clearFields(): void {
  feedField('url').value = '';
  feedField('name').value = '';
  feedError('');
}

async function addFeed(): Promise<void> {
  const url = feedField('url').value.trim();
  if (url === '') return feedError('Paste the address of the calendar you want to subscribe to.');
  const button = $('feed-add', HTMLButtonElement);
  // Enter in the address field gets here without the button, so its disabled state is what stops a
  // second subscription while one is under way.
  if (button.disabled) return;
  relabel(button, 'Subscribing…');
  button.disabled = true;
  feedError('');
  try {
    const name = feedField('name').value.trim();
    const { refresh } = await call(vtr.subscribe({ url, name, colour: $('feed-colour', HTMLSelectElement).value }));
    // Comes before the look at refresh.ok, because the subscription exists even when its first
    // fetch failed. Such a failure is not thrown: NOT_A_CALENDAR, for one, ends as "what came back
    // was not a calendar".
    await afterRailChange.reopen();
    if (refresh.ok) clearFields();
    else {
      const words = whyFailed(refresh.code);
      feedError(`Subscribed, but nothing has arrived yet — ${words}. It is on the list and will try again.`);
    }
  } catch (failure) {
    feedError(why(failure, 'That calendar could not be added.'));
  }
  relabel(button, 'Subscribe');
  button.disabled = false;
}

$('feed-manage').addEventListener('click', () => void openFeeds());
$('feed-close').addEventListener('click', () => {
  $('feed-editor').hidden = true;
});
$('feed-add').addEventListener('click', () => void addFeed());
onTyped(feedField('url'), { enter: addFeed, leave: () => $('feed-close').click() });
