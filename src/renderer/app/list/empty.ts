import { $, icon, make } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';

/** What stands in place of rows. Null: there are some. */
export function paintEmpty(text: string | null, iconName = 'inbox'): void {
  const box = $('list-empty');
  box.hidden = text === null;
  if (text === null) return;
  const words = make('p');
  sayShort(words, text);
  box.replaceChildren(icon(iconName), words);
}
