import { call } from '../../kit/call.ts';
import { $, iconButton, make, textButton } from '../../kit/elements.ts';
import { focusHome } from '../../kit/focus.ts';
import { folderPath, heldFolders } from '../../kit/folder-names.ts';
import { moreMenu } from '../../kit/more-menu.ts';
import { paintRail } from '../rail/rail.ts';
import { localView, setView } from '../state.ts';
import { typingBegins } from '../typing-on.ts';
import { mailboxesOnScreen } from './every-mailbox.ts';
import { refreshList } from './refresh.ts';
import { DATE_KEYS, dateChoices, hasAttachmentAsked, opValue, withOperator } from './search-words.ts';

/** After the last key: a burst of letters is one search. */
const SEARCH_AFTER_MS = 180;

const queryBox = $('q', HTMLInputElement);
const searchButtons = $('q-buttons');
const searchHints = $('q-hints');
let searchTimer: ReturnType<typeof setTimeout> | undefined;

/** Called when another list is chosen. */
export function emptySearch(): void {
  clearTimeout(searchTimer);
  queryBox.value = '';
  paintSearchButtons();
}

/** A button press is the search: it does not wait for more letters. */
export function searchFor(query: string): void {
  queryBox.value = query;
  paintSearchButtons();
  searchNow().catch(() => {});
}

function searchNow(): Promise<void> {
  clearTimeout(searchTimer);
  if (localView !== null) {
    // Drafts and Recently done cannot be searched: the mail is.
    setView({ localView: null });
    paintRail();
  }
  return refreshList();
}

function paintSearchButtons(): void {
  const wanted = queryBox.value.trim() !== '' || Boolean(document.activeElement?.closest('.list-head'));
  if (wanted && !searchButtons.hasChildNodes()) buildSearchButtons();
  searchButtons.hidden = !wanted;
  const attachment = searchButtons.querySelector('[data-action="q-attach"]');
  const asked = hasAttachmentAsked(queryBox.value);
  attachment?.classList.toggle('on', asked);
  if (attachment) attachment.ariaPressed = String(asked);
}

const replaceOperator = (keys: readonly string[], token: string): void =>
  searchFor(withOperator(queryBox.value, keys, token));

function buildSearchButtons(): void {
  const button = (iconName: string, label: string, action: string): HTMLButtonElement =>
    iconButton(iconName, label, { cls: 'btn btn-sm btn-quiet', action });
  const from = button('user', 'From', 'q-from');
  from.addEventListener('click', () => {
    queryBox.value = withOperator(queryBox.value, ['from'], 'from:');
    queryBox.focus();
    queryBox.setSelectionRange(queryBox.value.length, queryBox.value.length);
    paintSearchButtons();
  });
  const attachment = button('attachment', 'Has attachment', 'q-attach');
  attachment.addEventListener('click', () =>
    replaceOperator(['has'], hasAttachmentAsked(queryBox.value) ? '' : 'has:attachment'),
  );
  const date = moreMenu([], { label: 'Date', iconName: 'calendar', action: 'q-date', fill: dateItems });
  const folder = moreMenu([], { label: 'Folder', iconName: 'folder', action: 'q-folder', fill: folderItems });
  const menus = [date, folder].map(({ button: opener, menu }) => make('span', '', opener, menu));
  searchButtons.append(from, attachment, ...menus);
}

function menuItem(label: string, press: () => void): HTMLButtonElement {
  const item = textButton(label);
  item.addEventListener('click', press);
  return item;
}

const dateItems = (): HTMLElement[] =>
  dateChoices().map(([label, token]) => menuItem(label, () => replaceOperator(DATE_KEYS, token)));

async function folderItems(): Promise<HTMLElement[]> {
  const held = await Promise.all(mailboxesOnScreen().map((id) => heldFolders(id).catch(() => [])));
  const names = [...new Set(held.flat().map(({ name }) => name))];
  return names
    .sort((one, other) => folderPath(one).localeCompare(folderPath(other)))
    .map((name) => {
      const item = menuItem(folderPath(name), () => replaceOperator(['in', 'folder'], `in:${opValue(name)}`));
      item.title = name;
      return item;
    });
}

function showHints(shown: boolean): void {
  searchHints.hidden = !shown;
  $('q-help').ariaExpanded = String(shown);
}

/** Built once, from the operators that the main process honours. */
async function paintSearchHints(): Promise<void> {
  if (searchHints.hasChildNodes()) return;
  const rows = await call(vtr.searchHelp()).catch(() => []);
  if (searchHints.hasChildNodes()) return;
  for (const { syntax, means } of rows) {
    const row = make('button', 'q-hint', make('code', '', syntax), make('span', '', means));
    row.type = 'button';
    row.addEventListener('click', () => {
      const gap = queryBox.value && !queryBox.value.endsWith(' ') ? ' ' : '';
      showHints(false);
      queryBox.focus();
      searchFor(`${queryBox.value}${gap}${syntax.replaceAll('"', '')}`);
    });
    searchHints.append(row);
  }
}

queryBox.placeholder = 'Search your mail  ·  try from:ann is:unread';
queryBox.addEventListener('input', () => {
  clearTimeout(searchTimer);
  searchTimer = setTimeout(() => searchNow().catch(() => {}), SEARCH_AFTER_MS);
  paintSearchButtons();
});
$('q-help').addEventListener('click', () => {
  const shown = searchHints.hidden === true;
  void paintSearchHints().then(() => showHints(shown));
});
const listHead = $('q').closest<HTMLElement>('.list-head');
// From the box into the list. The people suggested under it take their keys first.
listHead?.addEventListener('keydown', (event) => {
  const { key, target } = event;
  // The first Escape empties the box.
  const leaves = key === 'Enter' || key === 'ArrowDown' || (key === 'Escape' && queryBox.value === '');
  if (target !== queryBox || !leaves) return;
  event.preventDefault();
  if (key !== 'Enter') focusHome();
  else {
    // The words of the search can go on after the key.
    typingBegins();
    searchNow().then(
      // Meanwhile the person can have gone on to write.
      () => document.activeElement === queryBox && focusHome(),
      () => {},
    );
  }
});
listHead?.addEventListener('focusin', paintSearchButtons);
// Once the keyboard has landed: a press on one of the buttons must not hide it under the pointer.
listHead?.addEventListener('focusout', () =>
  setTimeout(() => {
    paintSearchButtons();
    if (!document.activeElement?.closest('#q, #q-help, #q-hints')) showHints(false);
  }),
);
