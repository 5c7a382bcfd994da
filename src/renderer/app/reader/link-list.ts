import type { LinkCheck } from '../../../bridge/operations/reading.ts';
import { icon, make, onPress, textButton } from '../../kit/elements.ts';
import { openOutside } from './mail-link.ts';

/** Each time. A message can hold tens of thousands, and would keep the window busy with them for minutes. */
const SHOWN_AT_ONCE = 200;

/** Where the message's links really go, and what about them misleads. It warns and never stops anybody. */
export function linkList(links: LinkCheck[]): HTMLElement {
  const heading = links.length === 1 ? 'Link in this message' : `Links in this message (${links.length})`;
  // Those that mislead stand first on the screen, and must not wait behind the others.
  const rows = make('div', 'link-rows');
  addRows(rows, [...links.filter(({ safe }) => !safe), ...links.filter(({ safe }) => safe)]);
  return make('section', 'links', make('h3', 'box-head', icon('link'), heading), rows);
}

function addRows(rows: HTMLElement, links: LinkCheck[]): void {
  rows.append(...links.slice(0, SHOWN_AT_ONCE).map(linkRow));
  const others = links.slice(SHOWN_AT_ONCE);
  if (others.length === 0) return;
  const more = textButton(`and ${others.length} more`, 'link-btn');
  onPress(more, () => {
    more.remove();
    addRows(rows, others);
  });
  rows.append(more);
}

function linkRow({ url, host, safe, warnings }: LinkCheck): HTMLElement {
  const button = textButton(host || url, 'link-btn');
  button.title = url;
  onPress(button, () => void openOutside(url));
  const lines = warnings.map(({ message }) => make('p', 'link-warning', icon('warning'), make('span', '', message)));
  return make('div', safe ? 'link-row' : 'link-row flagged', button, ...lines);
}
