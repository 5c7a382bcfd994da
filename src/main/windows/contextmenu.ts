import type { ContextHint } from '../../bridge/operations/context-hint.ts';
import {
  type BrowserWindow,
  clipboard,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from '../../shell/index.ts';
import { openExternally } from '../desktop/open-externally.ts';

export interface ContextMenuOptions {
  /** What the page last said about the place under the pointer. */
  hint: () => Partial<ContextHint> | null;
  /** Hands the page what was chosen. Absent: no item of this window acts on the page. */
  send?: (action: string, hint: object) => void;
  openExternal?: (address: string) => unknown;
}

/** An action's label, or a line between two groups. Every word is written here: no page puts its own into a menu. */
type Item = { action: string; label: string; accelerator?: string; enabled?: boolean } | 'separator';

const MOST_SUGGESTIONS = 5;
const SHOWN_OF_SELECTION = 24;
const LONGEST_QUERY = 200;

export const KINDS = ['message', 'folder', 'link', 'event', 'person', 'none'] as const;

export const MESSAGE_ITEMS: readonly Item[] = [
  { action: 'msg:open', label: 'Open in a new window' },
  'separator',
  { action: 'msg:copy-address', label: "Copy sender's address" },
  { action: 'msg:copy-subject', label: 'Copy subject' },
  { action: 'msg:copy-message', label: 'Copy the whole message' },
  'separator',
  { action: 'msg:print', label: 'Print…' },
  { action: 'msg:save', label: 'Save as file…' },
  'separator',
  { action: 'msg:reply', label: 'Reply' },
  { action: 'msg:replyAll', label: 'Reply to all' },
  { action: 'msg:forward', label: 'Forward' },
  'separator',
  { action: 'msg:done', label: 'Mark as done' },
  { action: 'msg:unread', label: 'Mark as unread' },
  { action: 'msg:star', label: 'Star' },
  { action: 'msg:snooze', label: 'Snooze until tomorrow' },
  { action: 'msg:mute', label: 'Mute' },
  'separator',
  { action: 'msg:move', label: 'Move to…' },
  { action: 'msg:delete', label: 'Move to Trash' },
];

export const FOLDER_ITEMS: readonly Item[] = [
  { action: 'folder:open', label: 'Open' },
  { action: 'folder:sync', label: 'Get mail now' },
];

export const EVENT_ITEMS: readonly Item[] = [
  { action: 'event:open', label: 'Edit this event' },
  'separator',
  { action: 'event:copy-title', label: 'Copy title' },
  { action: 'event:copy-when', label: 'Copy date and time' },
  'separator',
  { action: 'event:invite', label: 'Send invitations…' },
  { action: 'event:delete', label: 'Delete this event' },
];

export const PERSON_ITEMS: readonly Item[] = [
  { action: 'person:open', label: 'Open' },
  { action: 'person:write', label: 'Write to them' },
  'separator',
  { action: 'person:copy-address', label: 'Copy email address' },
  { action: 'person:copy-name', label: 'Copy name' },
  'separator',
  { action: 'person:edit', label: 'Edit contact' },
  { action: 'person:delete', label: 'Delete contact' },
];

/** The editor of a message has a history of its own, which the engine's commands do not reach. */
const HISTORY_ITEMS: readonly Item[] = [
  { action: 'format:undo', label: 'Undo', accelerator: 'Ctrl+Z' },
  { action: 'format:redo', label: 'Redo', accelerator: 'Ctrl+Shift+Z' },
];

export const FORMAT_ITEMS: readonly Item[] = [
  { action: 'format:bold', label: 'Bold', accelerator: 'Ctrl+B' },
  { action: 'format:italic', label: 'Italic', accelerator: 'Ctrl+I' },
  { action: 'format:underline', label: 'Underline', accelerator: 'Ctrl+U' },
  { action: 'format:link', label: 'Add link…', accelerator: 'Ctrl+K' },
  { action: 'format:removeFormat', label: 'Clear formatting' },
];

/** What is deleted in Trash or Junk does not come back. */
export const messageItems = ({ inBin }: Partial<ContextHint>): readonly Item[] =>
  inBin === true ? [...MESSAGE_ITEMS.slice(0, -1), { action: 'msg:delete', label: 'Delete for good…' }] : MESSAGE_ITEMS;

export function folderItems({ folder, folderKind }: Partial<ContextHint>): readonly Item[] {
  const bin = folderKind === 'trash' ? 'Trash' : folderKind === 'junk' ? 'Junk' : null;
  const changing: readonly Item[] = [
    { action: 'folder:rename', label: 'Rename…' },
    { action: 'folder:delete', label: 'Delete folder…' },
  ];
  return [
    ...FOLDER_ITEMS,
    'separator',
    { action: 'folder:mark-read', label: 'Mark all read' },
    ...(bin ? [{ action: 'folder:empty', label: `Empty ${bin}…` }] : []),
    'separator',
    { action: 'folder:new', label: 'New folder inside…' },
    ...(folder?.toUpperCase() === 'INBOX' ? [] : changing),
  ];
}

export const build = (items: readonly Item[], fire: (action: string) => void): MenuItemConstructorOptions[] =>
  items.map((item) =>
    item === 'separator'
      ? { type: 'separator' }
      : {
          label: item.label,
          accelerator: item.accelerator,
          // Shown only: the keys belong to the program's menu and to the page.
          registerAccelerator: false,
          enabled: item.enabled !== false,
          click: () => fire(item.action),
        },
  );

/** Gives a window its right-click menu, made anew at every press. */
export function install(
  window: BrowserWindow,
  { hint: lastHint, send, openExternal = openExternally }: ContextMenuOptions,
): void {
  const { webContents } = window;
  webContents.on('context-menu', (_event, place) => {
    const { isEditable, linkURL, selectionText } = place;
    const hint = lastHint() ?? {};
    const kind = KINDS.find((known) => known === hint.kind) ?? 'none';
    const own = (items: readonly Item[]) => build(items, (action) => send?.(action, hint));

    const forPlace = (): MenuItemConstructorOptions[] => {
      if (isEditable && hint.rich) return [...own(HISTORY_ITEMS), ...EDITING.slice(2), SEPARATOR, ...own(FORMAT_ITEMS)];
      if (isEditable) return [...EDITING];
      // A message's links point nowhere by themselves; the page knows where each one goes.
      if (linkURL || kind === 'link') {
        return linkItems((kind === 'link' && hint.url) || linkURL || hint.url || '', openExternal);
      }
      if (kind === 'message') return own(messageItems(hint));
      if (kind === 'folder') return own(folderItems(hint));
      if (kind === 'event') return own(EVENT_ITEMS);
      return kind === 'person' ? own(PERSON_ITEMS) : [];
    };

    const items = [...spellingItems(webContents, place), ...forPlace()];
    const selection = isEditable ? '' : selectionText.trim();
    if (selection) {
      if (items.length > 0) items.push(SEPARATOR);
      items.push({ role: 'copy' });
      if (send) items.push(searchItem(selection, send));
    }
    if (items.length > 0) Menu.buildFromTemplate(items).popup({ window });
  });
}

const SEPARATOR: MenuItemConstructorOptions = { type: 'separator' };

const EDITING: readonly MenuItemConstructorOptions[] = [
  { role: 'undo' },
  { role: 'redo' },
  SEPARATOR,
  { role: 'cut' },
  { role: 'copy' },
  { role: 'paste' },
  { role: 'pasteAndMatchStyle', label: 'Paste without formatting' },
  SEPARATOR,
  { role: 'selectAll' },
];

const linkItems = (address: string, openExternal: (address: string) => unknown): MenuItemConstructorOptions[] => [
  { label: 'Open link in your browser', click: () => void openExternal(address) },
  { label: 'Copy link address', click: () => void clipboard.writeText(address) },
];

/** For a misspelt word under the pointer. */
function spellingItems(
  webContents: WebContents,
  { misspelledWord, dictionarySuggestions }: { misspelledWord: string; dictionarySuggestions: string[] },
): MenuItemConstructorOptions[] {
  if (!misspelledWord) return [];
  const suggestions = dictionarySuggestions.slice(0, MOST_SUGGESTIONS).map((word) => ({
    label: asLabel(word),
    click: () => webContents.replaceMisspelling(word),
  }));
  return [
    ...(suggestions.length > 0 ? suggestions : [{ label: 'No suggestions', enabled: false }]),
    SEPARATOR,
    {
      label: 'Add to dictionary',
      click: () => void webContents.session.addWordToSpellCheckerDictionary(misspelledWord),
    },
    SEPARATOR,
  ];
}

function searchItem(selection: string, send: NonNullable<ContextMenuOptions['send']>): MenuItemConstructorOptions {
  const cut = selection.length > SHOWN_OF_SELECTION ? `${selection.slice(0, SHOWN_OF_SELECTION)}…` : selection;
  return {
    label: `Search your mail for “${asLabel(cut)}”`,
    click: () => send('search', { query: selection.slice(0, LONGEST_QUERY) }),
  };
}

/** In a label, a single ampersand marks the next letter. */
const asLabel = (text: string): string => text.replaceAll('&', '&&');
