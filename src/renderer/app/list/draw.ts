import { $, putInOrder } from '../../kit/elements.ts';
import { mailboxOnScreen, searchedFor } from '../on-screen.ts';
import { folder, localView, state } from '../state.ts';
import { arrangement } from './arrangement.ts';

/** A row as it is to be drawn. */
interface DrawnRow {
  /** Names it across redraws. */
  key: string;
  /** Names what it is about where several rows can be about the same; else its key does. */
  about?: string;
  /** Everything that its content shows. */
  look: unknown;
  content: () => Node[];
}

/** Stands above the rows and is looked after by whoever put it there. */
const KEPT = '.ai-today, .list-note, .server-search';
/** Of these, what was said of one list alone. */
const OF_ONE_LIST = ':scope > :is(.list-note, .server-search)';

const drawnRows = new WeakMap<Element, { key: string; about: string; look: string }>();
let drawnList = '';
/** Asking the list itself would lay it out. */
let isScrolled = false;

/** Another one begins at its top. */
const listOnScreen = (): string =>
  JSON.stringify([
    mailboxOnScreen(),
    state,
    folder,
    localView,
    searchedFor(),
    arrangement.sort,
    ...arrangement.filters,
  ]);

/** The folder on screen has another name now, and the list is the same. */
export function keepPlace(): void {
  drawnList = listOnScreen();
}

/**
 * Makes the list hold these rows and nothing else, and answers their elements. A row that was there before keeps its
 * element: the pointer, a drag, the keyboard or a press under way can be on it.
 */
export function drawRows(rows: DrawnRow[]): HTMLElement[] {
  const list = $('list');
  const held = heldControl();
  const which = listOnScreen();
  // Before the new rows are there: they would have to be laid out for it, all of them.
  if (which !== drawnList && isScrolled) list.scrollTop = 0;
  if (which !== drawnList) for (const line of list.querySelectorAll(OF_ONE_LIST)) line.remove();
  drawnList = which;
  const before = new Map<string, HTMLElement>();
  for (const child of [...list.children]) {
    const key = drawnRows.get(child)?.key;
    if (child instanceof HTMLElement && key !== undefined && !before.has(key)) before.set(key, child);
    else if (!child.matches(KEPT)) child.remove();
  }
  const elements = rows.map(({ key, about = key, look, content }) => {
    const element = before.get(key) ?? document.createElement('div');
    before.delete(key);
    const looks = JSON.stringify(look);
    if (drawnRows.get(element)?.look !== looks) element.replaceChildren(...content());
    drawnRows.set(element, { key, about, look: looks });
    return element;
  });
  for (const gone of before.values()) gone.remove();
  putInOrder(list, elements, list.querySelector(`:scope > :not(${KEPT})`));
  if (held) holdAgain(held, elements);
  return elements;
}

interface HeldControl {
  key: string;
  about: string;
  /** Empty for the row itself. */
  control: string;
  /** It is being read. */
  isOpen: boolean;
}

/** Where in the list the keyboard is. */
function heldControl(): HeldControl | null {
  const focused = document.activeElement;
  const row = focused?.closest('#list > *');
  const drawn = row && drawnRows.get(row);
  if (!(focused instanceof HTMLElement) || !drawn) return null;
  const { act } = focused.dataset;
  const control = focused === row ? '' : act ? `[data-act="${act}"]` : `.${focused.classList[0]}`;
  return { ...drawn, control, isOpen: row.matches('.open') };
}

/** Moving or refilling a row takes the keyboard from it. */
function holdAgain({ key, about, control, isOpen }: HeldControl, elements: HTMLElement[]): void {
  if (document.activeElement !== document.body) return;
  // A search lists messages and the other lists conversations: the same one is another row there.
  const row =
    elements.find((element) => drawnRows.get(element)?.key === key) ??
    elements.find((element) => drawnRows.get(element)?.about === about);
  const found = control ? row?.querySelector<HTMLElement>(control) : row;
  // A row that is new gets this from whoever draws it, and cannot hold the keyboard before.
  if (found && found === row) found.tabIndex = 0;
  // What is read goes on being what the keys act on. On the next row they would act on that.
  const instead = !row && isOpen ? $('list') : null;
  (found ?? instead)?.focus({ preventScroll: true });
}

$('list').addEventListener('scroll', () => {
  isScrolled = $('list').scrollTop > 0;
});
