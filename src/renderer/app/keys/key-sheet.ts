import { $, make } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';

type KeyRow = readonly [label: string, keys: string];

const OTHER_VIEWS: KeyRow = ['Mail, Calendar, Address book', 'Ctrl+1 / 2 / 3'];

/** Every key here is really handled, by the menu or by this page: one that goes there goes here too. */
export const KEY_SHEET: readonly (readonly [group: string, rows: readonly KeyRow[]])[] = [
  [
    'Answer',
    [
      ['Reply', 'Ctrl+R'],
      ['Reply to all', 'Ctrl+Shift+R'],
      ['Forward', 'Ctrl+F'],
      ['Write a message', 'Ctrl+N'],
      ['Send what you wrote', 'Ctrl+Enter'],
    ],
  ],
  [
    'Tidy up',
    [
      ['Done', 'Backspace or E'],
      ['Later today', 'H'],
      ['Delete (press twice)', 'Delete or Ctrl+D'],
      ['Star', 'Insert'],
      ['Mark as read', 'Ctrl+Q'],
      ['Mark as unread', 'Ctrl+U'],
      ['Move to a folder', 'Ctrl+Shift+V'],
    ],
  ],
  [
    'Get around',
    [
      ['Next or previous', '↓ or ↑'],
      ['Search your mail', 'Ctrl+E or F3'],
      ['Get mail now', 'F9'],
      OTHER_VIEWS,
      ['Needs your reply … Later', 'Alt+1 to 5'],
      ['Next pane', 'F6'],
      ['Reading pane on or off', 'F8'],
      ['This card', '? or Ctrl+/'],
    ],
  ],
];

const keyCaps = (keys: string): HTMLElement => {
  const shown = make('dd');
  for (const [index, key] of keys.split(' or ').entries()) {
    if (index > 0) shown.append(' or ');
    shown.append(make('kbd', '', key));
  }
  return shown;
};

export function openKeySheet(): void {
  const groups = KEY_SHEET.map(([group, rows]) => {
    const handled = rows.filter((row) => row !== OTHER_VIEWS || neighbours.calendar);
    const lines = handled.map(([label, keys]) => make('div', '', make('dt', '', label), keyCaps(keys)));
    const list = make('dl', '', ...lines);
    return make('section', '', make('h3', '', group), list);
  });
  $('keys-list').replaceChildren(...groups);
  $('keys-card').hidden = false;
  $('keys-close').focus();
}

$('keys-close').addEventListener('click', () => {
  $('keys-card').hidden = true;
});
