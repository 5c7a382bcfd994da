import { $ } from '../../kit/elements.ts';

/** Cards that cover the page, topmost first, each with the button that closes it. Other views have cards of their own. */
const CARDS: readonly (readonly [card: string, close: string])[] = [
  ['keys-card', 'keys-close'],
  ['leave-card', 'leave-cancel'],
  ['event-editor', 'event-close'],
  ['contact-editor', 'contact-close'],
  ['rule-editor', 'rule-close'],
  ['feed-editor', 'feed-close'],
];

const isShown = (id: string): boolean => document.getElementById(id)?.hidden === false;

/** The card a key belongs to, if any covers the page. */
export const coveringCard = (): string | null =>
  ['composer', 'settings', 'move-picker', 'outbox-view', ...CARDS.map(([card]) => card)].find(isShown) ?? null;

/** Closes one card by its own button, so that it does whatever it does on the way out. */
export function closeTopCard(): boolean {
  const top = CARDS.find(([card]) => isShown(card));
  if (top) $(top[1]).click();
  return top !== undefined;
}
