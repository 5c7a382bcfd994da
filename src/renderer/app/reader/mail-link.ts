import { $, make } from '../../kit/elements.ts';

/** The main process opens web and mail addresses, and no others. */
export async function openOutside(address: string): Promise<boolean> {
  const answer = await vtr.openLink(address).catch(() => null);
  return answer?.ok === true && answer.data.opened;
}

/** A link of a message. It leads nowhere by itself, says where it goes, and opens in the person's own browser. */
export function mailLink(address: string): HTMLAnchorElement {
  const link = make('a');
  link.setAttribute('href', '#');
  link.title = address;
  link.dataset.url = address;
  link.draggable = false;
  link.addEventListener('click', (event) => {
    event.preventDefault();
    // Many press a link twice.
    if (event.detail < 2) void openOutside(address);
  });
  // The middle button would open a window on the page itself.
  link.addEventListener('auxclick', (event) => {
    if (event.button !== 1) return;
    event.preventDefault();
    void openOutside(address);
  });
  return link;
}

/** The engine copies what it shows. For that moment the links lead where they say, and notices cannot be selected. */
$('reader').addEventListener('copy', ({ currentTarget }) => {
  const reader = currentTarget as HTMLElement;
  const links = [...reader.querySelectorAll<HTMLAnchorElement>('a[data-url]')];
  const bodies = [...reader.querySelectorAll('.read-body')];
  const isOfMessage = bodies.some((body) => getSelection()?.containsNode(body, true));
  for (const link of links) link.href = link.dataset.url ?? '';
  reader.classList.toggle('copying', isOfMessage);
  setTimeout(() => {
    for (const link of links) link.setAttribute('href', '#');
    reader.classList.remove('copying');
  });
});
