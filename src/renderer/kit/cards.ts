import { confirmFor } from './ask.ts';
import { $ } from './elements.ts';
import { tabStops } from './tab-stops.ts';

// A card covers the page (class `cover`). Cards lie over each other in the order they were opened: a menu, or a link from
// outside, can open one over another. The topmost has the keyboard, and gives it back to where it was. The page behind is
// never made inert: programs go on pressing what is there.

const LOWEST_CARD = 10;

const coveringCards = [...document.querySelectorAll<HTMLElement>('.cover')];
/** What had the keyboard before each card. */
const openedFrom = new Map<HTMLElement, EventTarget | null>();

/** One that was opened just now is not raised yet. */
const heightOf = ({ style }: HTMLElement): number => Number(style.zIndex || Number.POSITIVE_INFINITY);

/** The card that the keys belong to, if any covers the page. */
export const topCard = (): HTMLElement | null =>
  coveringCards
    .filter(({ hidden }) => !hidden)
    .reduce<HTMLElement | null>((top, card) => (top && heightOf(top) > heightOf(card) ? top : card), null);

/** Cards that were typed into since they were opened. */
const unsavedCards = new WeakSet<HTMLElement>();

/** For a card that stays open when it is saved. */
export const nothingIsLostWith = (card: HTMLElement): void => void unsavedCards.delete(card);

/**
 * Presses the card's own way out, so that it does whatever it does there. A card with `data-forgets` loses what was typed:
 * a key that is pressed by habit asks first.
 */
export async function closeTopCard(): Promise<void> {
  const top = topCard();
  const forgets = top?.dataset.forgets !== undefined && unsavedCards.has(top);
  if (forgets && !(await confirmFor('Close this without saving it?', 'Close'))) return;
  if (top === topCard()) top?.querySelector<HTMLElement>('[data-closes]')?.click();
}

/** Of a locked card, only the way out can be pressed. */
export function lockCard(card: HTMLElement, locked: boolean): void {
  for (const part of card.querySelectorAll<HTMLElement>('.card > :not(header)')) part.inert = locked;
}

/** What each card was locked for last. Something earlier may end after the card was opened anew. */
const lockedFor = new WeakMap<HTMLElement, unknown>();

/** Nothing is pressed twice while the main process works on what the card holds. */
export async function whileLocked<Answer>(card: HTMLElement, work: () => Promise<Answer>): Promise<Answer> {
  lockedFor.set(card, work);
  lockCard(card, true);
  try {
    return await work();
  } finally {
    if (lockedFor.get(card) === work) lockCard(card, false);
  }
}

function raiseCard(card: HTMLElement): void {
  nothingIsLostWith(card);
  const others = coveringCards.filter((other) => other !== card).map(({ style }) => Number(style.zIndex));
  card.style.zIndex = String(Math.max(LOWEST_CARD - 1, ...others) + 1);
}

function lowerCard(card: HTMLElement): void {
  card.style.zIndex = '';
  const at = document.activeElement;
  if (at !== document.body && !card.contains(at)) return;
  let before = openedFrom.get(card);
  // The card that this one was opened from may be closed as well.
  for (const other of coveringCards) {
    if (other.hidden && before instanceof Node && other.contains(before)) before = openedFrom.get(other);
  }
  if (before instanceof HTMLElement) before.focus({ preventScroll: true });
}

const cardWatch = new MutationObserver((changes) => {
  for (const card of coveringCards) {
    if (!changes.some(({ target }) => target === card)) continue;
    if (card.hidden) lowerCard(card);
    else raiseCard(card);
  }
});

for (const card of coveringCards) {
  // While its buttons are locked, the card itself holds the keyboard.
  card.tabIndex = -1;
  cardWatch.observe(card, { attributeFilter: ['hidden'] });
  card.addEventListener('focusin', ({ relatedTarget }) => {
    // Whoever opens a card puts the keyboard into it at once, before it is raised.
    if (card.style.zIndex === '') openedFrom.set(card, relatedTarget);
  });
  card.addEventListener('input', () => unsavedCards.add(card));
  // A press beside the card, such as the second one on the button that opened it, leaves the keyboard where it is.
  card.addEventListener('mousedown', (event) => {
    if (event.target === card && card.contains(document.activeElement)) event.preventDefault();
  });
}

/** Tab goes round in the topmost card and the bars that float over it. */
function keepTabInCard(event: KeyboardEvent): void {
  const card = topCard();
  if (event.key !== 'Tab' || event.defaultPrevented || !card) return;
  const round = [card, $('undo'), $('ask-bar')]
    .map((place) => ({ place, stops: tabStops(place) }))
    .filter(({ stops }) => stops.length > 0);
  const at = document.activeElement ?? document.body;
  const here = round.findIndex(({ place }) => place.contains(at));
  const [onward, by] = event.shiftKey ? [Node.DOCUMENT_POSITION_PRECEDING, -1] : [Node.DOCUMENT_POSITION_FOLLOWING, 1];
  // As long as there is a next stop in the same place, the browser finds it.
  if (round[here]?.stops.some((stop) => at.compareDocumentPosition(stop) & onward)) return;
  event.preventDefault();
  const next = here === -1 ? round[0] : round.at((here + by) % round.length);
  next?.stops.at(by === 1 ? 0 : -1)?.focus();
}

addEventListener('keydown', keepTabInCard);
