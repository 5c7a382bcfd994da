// Cards lie over each other in the order they were opened: a menu, or a link from outside, can open one over another.
// A card that closes gives the keyboard back to where it was.

const LOWEST_CARD = 10;

const coveringCards = [...document.querySelectorAll<HTMLElement>('.cover')];
/** What had the keyboard before each card. */
const openedFrom = new Map<HTMLElement, EventTarget | null>();

function raiseCard(card: HTMLElement): void {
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
  cardWatch.observe(card, { attributeFilter: ['hidden'] });
  card.addEventListener('focusin', ({ relatedTarget }) => {
    // Whoever opens a card puts the keyboard into it at once, before it is raised.
    if (card.style.zIndex === '') openedFrom.set(card, relatedTarget);
  });
}
