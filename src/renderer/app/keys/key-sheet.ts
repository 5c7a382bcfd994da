import { $, make } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { isSoloWindow } from '../state.ts';

/**
 * The third says what these keys do in a one-message window, which has no menu to carry them: the menu's command, or
 * nothing more where the page hears them itself. Rows without it mean nothing there.
 */
type KeyRow = readonly [label: string, keys: string, alone?: string];

const BY_PAGE = '';

const OTHER_VIEWS: KeyRow = ['Mail, Calendar, Address book', 'Ctrl+1 / 2 / 3'];

/** Every key here is really handled, by the menu or by this page: one that goes there goes here too. */
export const KEY_SHEET: readonly (readonly [group: string, rows: readonly KeyRow[]])[] = [
  [
    'Answer',
    [
      ['Reply', 'Ctrl+R', 'reply'],
      ['Reply to all', 'Ctrl+Shift+R', 'replyAll'],
      ['Forward', 'Ctrl+F', 'forward'],
      ['Write a message', 'Ctrl+N'],
      ['Send what you wrote', 'Ctrl+Enter', BY_PAGE],
    ],
  ],
  [
    'Tidy up',
    [
      ['Done', 'Backspace or E', BY_PAGE],
      ['Later today', 'H', BY_PAGE],
      ['Delete (press twice)', 'Delete or Ctrl+D', 'delete'],
      ['Star', 'Insert', BY_PAGE],
      ['Mark as read', 'Ctrl+Q', 'markRead'],
      ['Mark as unread', 'Ctrl+U', 'markUnread'],
      ['Move to a folder', 'Ctrl+Shift+V', BY_PAGE],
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
      ['This card', '? or Ctrl+/', 'shortcuts'],
    ],
  ],
];

const isHandled = (row: KeyRow): boolean =>
  isSoloWindow() ? row[2] !== undefined : row !== OTHER_VIEWS || neighbours.calendar !== undefined;

/** What these keys do in a one-message window, by the menu's name for it. */
export const commandAlone = (pressed: string): string | undefined =>
  KEY_SHEET.flatMap(([, rows]) => rows).find(([, keys]) => keys.split(' or ').includes(pressed))?.[2];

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
    const lines = rows.filter(isHandled).map(([label, keys]) => make('div', '', make('dt', '', label), keyCaps(keys)));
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
