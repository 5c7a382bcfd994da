import { $, dress } from '../../kit/elements.ts';
import { folderLabel } from '../../kit/folder-names.ts';
import { noteAboveList } from '../../kit/notices.ts';
import { counted } from '../../kit/words.ts';
import { searchedFor } from '../on-screen.ts';
import { paintBinLine } from '../rail/bin-line.ts';
import { refreshFolders } from '../rail/folders.ts';
import { folder, isSoloWindow, localView, type Row, setItems, state, unified } from '../state.ts';
import { arrange, arrangement, filteredAwayText } from './arrangement.ts';
import { COURT_WORDS } from './courts.ts';
import { drawRows } from './draw.ts';
import { hintWhereEmpty, paintEmpty } from './empty.ts';
import { askMailboxes, joinPages, joinRows } from './every-mailbox.ts';
import { renderDoneRows, renderDraftRows } from './local-rows.ts';
import { renderRows } from './rows.ts';
import { goneAsked } from './search-words.ts';
import { offerServerSearch } from './server-search-line.ts';
import { offerTodayAboveList } from './today-offer.ts';

let newestRefresh: Promise<void> = Promise.resolve();
let refreshes = 0;

/**
 * Reads and redraws the list of the present view. Only the newest refresh paints; the others end when it has, so that
 * whoever waited finds the present rows. Rejects with the first refusal.
 */
export function refreshList(): Promise<void> {
  // A window of one conversation keeps the one row it was opened with.
  if (isSoloWindow()) return Promise.resolve();
  const mine = ++refreshes;
  newestRefresh = readView().then(
    (paint) => {
      if (mine !== refreshes) return newestRefresh;
      paint();
      offerTodayAboveList();
    },
    (failure) => {
      if (mine !== refreshes) return newestRefresh;
      throw failure;
    },
  );
  return newestRefresh;
}

/** How often a list that is being rebuilt is looked at again. */
const REBUILT_MS = 2000;

function refreshSoon(): void {
  const mine = refreshes;
  setTimeout(() => {
    if (mine === refreshes) refreshList().catch(() => {});
  }, REBUILT_MS);
}

/** Nothing that was on screen can be pressed any more, and nothing on its way is painted. */
export function emptyList(): void {
  refreshes += 1;
  newestRefresh = Promise.resolve();
  setItems([]);
  drawRows([]);
  offerTodayAboveList();
  paintEmpty(null);
}

/** Asks for what the list shows now, and answers how to draw it. */
function readView(): Promise<() => void> {
  if (localView === 'drafts') return readDrafts();
  if (localView === 'done') return readDone();
  const query = searchedFor();
  return query ? readSearch(query) : readCourt();
}

function paintHeading(title: string): void {
  dress($('view-title'), { textContent: title, title });
  $('view-title').classList.toggle('long', title.length > 18);
  // The line about messages on their way out belongs to the mail.
  document.body.classList.toggle('list-local', localView !== null);
}

/** Where the person is, and will be again after a search. */
function paintCourtHeading(): void {
  const { title } = COURT_WORDS[state];
  paintHeading(folder === null ? title : `${title} · ${folderLabel(folder)}`);
}

async function readDrafts(): Promise<() => void> {
  const drafts = joinRows(await askMailboxes(vtr.drafts)).sort((one, other) => other.updated_at - one.updated_at);
  return () => {
    paintHeading('Drafts');
    setItems([]);
    renderDraftRows(drafts);
  };
}

async function readDone(): Promise<() => void> {
  const done = joinRows(await askMailboxes(vtr.recentlyDone)).sort((one, other) => other.doneAt - one.doneAt);
  return () => {
    paintHeading('Recently done');
    setItems([]);
    renderDoneRows(done);
  };
}

/** Draws the rows that pass the filters. */
function paintRows(found: Row[], emptyText: string, searching = false): void {
  const rows = arrange(found);
  setItems(rows);
  // What is typed into the search box decides whether a bin is on screen.
  paintBinLine();
  renderRows(rows, found.length > rows.length ? filteredAwayText() : emptyText, searching);
  // Whatever changed the list may have changed how much is unread in them.
  if (!unified()) refreshFolders().catch(() => {});
}

async function readSearch(query: string): Promise<() => void> {
  const answers = await askMailboxes((id) => vtr.searchMail(id, query));
  const { rows, capped, limit } = joinPages(answers.map(({ id, got }) => ({ id, got: { ...got, rows: got.hits } })));
  const unchecked = sumOver(answers, ({ got }) => got.unchecked);
  const refilling = Math.max(...answers.map(({ got }) => got.refilling));
  return () => {
    // The words have changed since, and the search for these is about to begin.
    if (searchedFor() !== query) return;
    paintCourtHeading();
    paintRows(rows, `Nothing matches “${query}” in the mail on this computer.`, true);
    if (refilling > 0) {
      noteOfList(`The search is being rebuilt — ${counted(refilling, 'message')} to go.`);
      refreshSoon();
    } else if (capped) noteOfList(`Showing the first ${limit} matches. Narrow the search to see the rest.`);
    else if (unchecked > 0) {
      noteOfList(`Still checking older mail for attachments — ${counted(unchecked, 'message')} to go.`);
    } else noteOfList(null);
    if (!goneAsked(query)) offerServerSearch(query);
  };
}

const COUNTED = ['yours', 'theirs', 'none'] as const;

async function readCourt(): Promise<() => void> {
  const view = { folder: unified() ? null : folder, sort: arrangement.sort };
  const answers = await askMailboxes((id) => vtr.inbox(id, state, view));
  const { rows, capped, limit } = joinPages(answers.map(({ id, got }) => ({ id, got: { ...got, rows: got.threads } })));
  const refilling = Math.max(...answers.map(({ got }) => got.refilling));
  return () => {
    const full = COUNTED.filter((court) =>
      paintCount(
        court,
        sumOver(answers, ({ got }) => got.counts[court]),
      ),
    );
    paintCount(
      'later',
      sumOver(answers, ({ got }) => got.later),
    );
    paintCourtHeading();
    paintRows(rows, COURT_WORDS[state].empty);
    if (refilling > 0) {
      noteOfList(`Your lists are being rebuilt — ${counted(refilling, 'message')} to go.`);
      refreshSoon();
    } else if (capped) {
      noteOfList(`Showing the first ${limit} conversations in this order. Narrow it with a filter or a search.`);
    } else noteOfList(null);
    // A folder is seen through one court at a time, and its mail can be in another.
    const courts = full.map((court) => `“${COURT_WORDS[court].title}”`).join(' and ');
    const isElsewhere = rows.length === 0 && view.folder !== null && courts !== '';
    hintWhereEmpty(isElsewhere ? `${folderLabel(view.folder ?? '')} has mail under ${courts}.` : null);
  };
}

/** What the list itself says above its rows. While that is nothing, somebody else may say something there. */
let ownNote: string | null = null;

function noteOfList(note: string | null): void {
  if (note !== null || ownNote !== null) noteAboveList(note);
  ownNote = note;
}

const sumOver = <Item>(list: Item[], count: (item: Item) => number): number =>
  list.reduce((sum, item) => sum + count(item), 0);

/** Beside the court's entry in the rail. Answers whether there is anything. */
function paintCount(court: string, count: number): boolean {
  dress($(`n-${court}`), { textContent: count > 0 ? String(count) : '' });
  return count > 0;
}
