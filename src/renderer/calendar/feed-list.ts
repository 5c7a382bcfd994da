/*
 * Builds one row per subscription in the dialogue and ties its buttons and interval picker to the
 * vtr calls behind them. Rows and status lines carry the feed's id in data-id, which is how a
 * repaint matches them to cal.feeds.list again. Removing, refreshing and renaming hand over to
 * afterRailChange.reopen instead of editing the list here, while a new interval changes only its
 * own picker and answer text. The status lines made here also stand in the rail, so they are
 * updated across the whole document.
 */
import type { FeedRecord } from '../../bridge/operations/feeds.ts';
import { call, why } from '../kit/call.ts';
import { $, iconButton, make, onTyped, relabel, textButton } from '../kit/elements.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { HOUR_MS, MINUTE_MS } from './dates.ts';
import { everyText, feedCaveat, feedStatus, hostOf } from './feed-words.ts';
import { afterRailChange } from './rail.ts';
import { cal } from './state.ts';

// The subscriptions as the dialogue lists them, and what can be done to each.

const REFRESH_CHOICES: readonly (readonly [ms: number, label: string])[] = [
  [15 * MINUTE_MS, 'Every 15 minutes'],
  [30 * MINUTE_MS, 'Every 30 minutes'],
  [HOUR_MS, 'Every hour'],
  [6 * HOUR_MS, 'Every 6 hours'],
  [24 * HOUR_MS, 'Once a day'],
];
const SAVED_SHOWN_MS = 4000;

/**
 * An empty message hides the line, which is how a success clears an earlier failure.
 */
export function feedError(message: string): void {
  $('feed-error').textContent = message;
  $('feed-error').hidden = message === '';
}

/** How the feed is doing, and what its copy lacks. */
export function feedLines(feed: FeedRecord): HTMLElement[] {
  // The class and the id together let sayFeedStatus find this line later and rewrite its text
  // without rebuilding the row.
  const status = make('p', 'feed-status', feedStatus(feed, cal.feeds.available));
  status.dataset.id = String(feed.id);
  const caveat = feedCaveat(feed);
  return caveat ? [status, make('p', 'feed-caveat', caveat)] : [status];
}

/** Puts what is known now into the lines that stand already. */
export function sayFeedStatus(): void {
  const { available, list } = cal.feeds;
  for (const line of document.querySelectorAll<HTMLElement>('.feed-status')) {
    const feed = list.find(({ id }) => String(id) === line.dataset.id);
    if (feed) line.textContent = feedStatus(feed, available);
  }
}

/** A row in which a name is being typed stays where it is. */
export function paintFeedList(): void {
  // Each feed takes its row out of this map, so what is left after the loop belongs to feeds that
  // are gone. New feeds are added at the end, and standing rows keep their place.
  const rows = new Map(
    [...$('feed-list').querySelectorAll<HTMLElement>('.feed-row')].map((row) => [row.dataset.id, row]),
  );
  for (const feed of cal.feeds.list) {
    const row = rows.get(String(feed.id));
    rows.delete(String(feed.id));
    if (!row) $('feed-list').append(feedRow(feed));
    else if (!row.querySelector('.feed-rename')) row.replaceWith(feedRow(feed));
  }
  for (const row of rows.values()) row.remove();
  $('feed-none').hidden = cal.feeds.list.length > 0;
  // A row left alone because of its rename field still gets its current status here.
  sayFeedStatus();
}

function feedRow(feed: FeedRecord): HTMLElement {
  const { id, name, colour, url } = feed;
  const dot = make('span', 'cal-dot');
  dot.style.setProperty('--colour', colour);
  const title = make('p', 'feed-name', name);
  const column = make(
    'div',
    'feed-column',
    title,
    make('p', 'feed-from', `From ${hostOf(url)}`),
    ...feedLines(feed),
    refreshEveryRow(feed),
  );
  const refresh = iconButton('refresh', 'Refresh', { cls: 'btn btn-sm btn-quiet', action: 'refresh-feed' });
  refresh.disabled = !cal.feeds.available;
  refresh.addEventListener('click', () => void refreshOne(id, refresh));
  const rename = textButton('Rename');
  rename.dataset.action = 'rename-feed';
  rename.addEventListener('click', () => openFeedRename(column, feed));
  const actions = [refresh, rename, removeButton(id)];
  for (const button of actions) button.dataset.id = String(id);
  const row = make('div', 'feed-row', dot, column, make('div', 'feed-actions', ...actions));
  row.dataset.id = String(id);
  return row;
}

/** Its events go with it. */
function removeButton(id: number): HTMLButtonElement {
  const button = textButton('Remove', 'btn btn-sm btn-quiet-danger');
  button.dataset.action = 'remove-feed';
  inTwoPresses(button, async () => {
    // The failure is turned into a message before the next line, so the reopening happens whether
    // or not the removal worked.
    await call(vtr.unsubscribe(id)).catch((failure) => feedError(why(failure, 'That could not be removed.')));
    await afterRailChange.reopen();
  });
  return button;
}

async function refreshOne(id: number, button: HTMLButtonElement): Promise<void> {
  relabel(button, 'Fetching…');
  button.disabled = true;
  // A failure is on the feed's own line afterwards.
  await call(vtr.refreshFeed(id)).catch(() => {});
  // Put back by hand, because paintFeedList keeps a row whose name is being edited, and this
  // button with it.
  relabel(button, 'Refresh');
  button.disabled = false;
  await afterRailChange.reopen();
}

function refreshEveryRow({ id, refreshMs }: FeedRecord): HTMLElement {
  const isListed = REFRESH_CHOICES.some(([ms]) => ms === refreshMs);
  // An interval that is not among the choices gets an option of its own, or the picker would show
  // nothing selected. 7,200,000 ms becomes "every 2 hours" and is sorted between one hour and six.
  const choices = isListed ? REFRESH_CHOICES : [...REFRESH_CHOICES, [refreshMs, everyText(refreshMs)] as const];
  const picker = make(
    'select',
    'select-sm',
    ...choices.toSorted(([one], [other]) => one - other).map(([ms, label]) => new Option(label, String(ms))),
  );
  picker.value = String(refreshMs);
  picker.dataset.action = 'feed-refresh-every';
  picker.dataset.id = String(id);
  const answer = make('span', 'feed-answer');
  answer.role = 'status';
  picker.addEventListener('change', async () => {
    const chosen = Number(picker.value);
    try {
      // The answer holds the interval that was really kept, which may differ from the chosen one.
      // The picker is set to it, and the text says "saved" only when both are equal.
      const kept = (await call(vtr.feedRefreshEvery(id, chosen))).refreshMs;
      picker.value = String(kept);
      answer.textContent = kept === chosen ? ' — saved.' : ` — kept at ${everyText(kept)}.`;
      setTimeout(() => answer.replaceChildren(), SAVED_SHOWN_MS);
    } catch {
      answer.textContent = ' — that could not be changed.';
    }
  });
  return make('p', 'feed-every', make('label', '', 'Check ', picker), answer);
}

function openFeedRename(column: HTMLElement, { id, name }: FeedRecord): void {
  const line = column.querySelector('.feed-name');
  // While a rename is open the name is out of the column, so a second press on Rename ends here.
  if (!line) return;
  const field = make('input', 'inline-field');
  field.value = name;
  field.ariaLabel = 'Calendar name';
  const [save, cancel] = [textButton('Save', 'btn btn-sm'), textButton('Cancel')];
  const editor = make('div', 'feed-rename', field, save, cancel);
  // The old name element is held by this closure and put back as it was; cancelling therefore
  // needs no repaint.
  const close = (): void => editor.replaceWith(line);
  const commit = async (): Promise<void> => {
    try {
      await call(vtr.renameFeed(id, field.value));
      // Closed before the reopening, since paintFeedList skips a row that still contains the
      // rename field and the old name would stay. When the call fails the field stays open with
      // what was typed.
      close();
      feedError('');
      await afterRailChange.reopen();
    } catch (failure) {
      feedError(why(failure, 'That could not be renamed.'));
    }
  };
  save.addEventListener('click', () => void commit());
  cancel.addEventListener('click', close);
  onTyped(field, { enter: commit, leave: close });
  line.replaceWith(editor);
  field.focus();
  field.select();
}
