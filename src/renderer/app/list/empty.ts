import { $, fillIfChanged, icon, make } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';

/** What stands in place of rows. Null: there are some. */
export function paintEmpty(text: string | null, iconName = 'inbox'): void {
  const box = $('list-empty');
  box.hidden = text === null;
  if (text === null) return;
  fillIfChanged(box, [text, iconName], () => {
    const words = make('p');
    sayShort(words, text);
    box.replaceChildren(icon(iconName), words);
  });
}

/** Where to look instead, under those words. */
export function hintWhereEmpty(hint: string | null): void {
  const standing = $('list-empty').querySelector(':scope > .fine');
  if (standing?.textContent === hint) return;
  standing?.remove();
  if (hint !== null) $('list-empty').append(make('p', 'fine', hint));
}
