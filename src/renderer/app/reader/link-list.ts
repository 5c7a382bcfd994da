import type { LinkCheck } from '../../../bridge/operations/reading.ts';
import { icon, make, textButton } from '../../kit/elements.ts';
import { openOutside } from './mail-link.ts';

/** Where the message's links really go, and what about them misleads. It warns and never stops anybody. */
export function linkList(links: LinkCheck[]): HTMLElement {
  const heading = links.length === 1 ? 'Link in this message' : `Links in this message (${links.length})`;
  return make(
    'section',
    'links',
    make('h3', 'box-head', icon('link'), heading),
    make('div', 'link-rows', ...links.map(linkRow)),
  );
}

function linkRow({ url, host, safe, warnings }: LinkCheck): HTMLElement {
  const button = textButton(host || url, 'link-btn');
  button.title = url;
  button.addEventListener('click', () => void openOutside(url));
  const lines = warnings.map(({ message }) => make('p', 'link-warning', icon('warning'), make('span', '', message)));
  return make('div', safe ? 'link-row' : 'link-row flagged', button, ...lines);
}
