import { app, Menu, type MenuItemConstructorOptions } from '../../shell/index.ts';
import { UPDATE_HOST } from '../config.ts';
import { openExternally } from '../desktop/open-externally.ts';

export interface MenuOptions {
  compose: () => void;
  sync: () => void;
  settings: () => void;
  quit: () => void;
  /** Every other item, by its command's name; "key:" before it when its key was pressed. */
  command?: (name: string) => void;
  /** Reload and the developer tools. Null: only in a copy run from its sources. */
  dev?: boolean | null;
}

const SEPARATOR: MenuItemConstructorOptions = { type: 'separator' };

/** The program's one menu, and with it most of its keys. It never changes: what it acts on is known to the page alone. */
export function installMenu({ compose, sync, settings, quit, command = () => {}, dev = null }: MenuOptions): void {
  /** Several keys mean something else while a card covers the page, so the page is told which it was. */
  const item = (label: string, name: string, accelerator?: string): MenuItemConstructorOptions => ({
    label,
    accelerator,
    click: (_item, _window, event) => command(event?.triggeredByAccelerator ? `key:${name}` : name),
  });
  /** The key types or edits in a text field. Elsewhere the page hears it. */
  const shown = (label: string, name: string, accelerator: string): MenuItemConstructorOptions => ({
    ...item(label, name, accelerator),
    registerAccelerator: false,
  });
  const developer: MenuItemConstructorOptions[] = [
    SEPARATOR,
    // Its usual key answers the open conversation here.
    { role: 'reload', accelerator: 'Ctrl+F5' },
    { role: 'toggleDevTools' },
  ];

  const menus: MenuItemConstructorOptions[] = [
    {
      label: '&Mail',
      submenu: [
        { label: 'Write a message', accelerator: 'Ctrl+N', click: compose },
        { label: 'Get mail now', accelerator: 'F9', click: sync },
        SEPARATOR,
        { label: 'Settings', accelerator: 'Ctrl+,', click: settings },
        SEPARATOR,
        // Without a key, so that none pressed while tidying ends the program.
        { label: 'Quit', click: quit },
      ],
    },
    {
      label: '&Edit',
      submenu: [
        // The editor of a message has a history of its own, which the engine's commands do not reach.
        shown('Undo', 'undo', 'Ctrl+Z'),
        shown('Redo', 'redo', 'Ctrl+Shift+Z'),
        SEPARATOR,
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        SEPARATOR,
        { role: 'selectAll' },
        SEPARATOR,
        item('Find in your mail', 'find', 'Ctrl+E'),
      ],
    },
    {
      label: 'Me&ssage',
      submenu: [
        item('Reply', 'reply', 'Ctrl+R'),
        item('Reply to all', 'replyAll', 'Ctrl+Shift+R'),
        item('Forward', 'forward', 'Ctrl+F'),
        SEPARATOR,
        item('Open in a new window', 'openWindow', 'Ctrl+Shift+O'),
        item('Print…', 'print', 'Ctrl+P'),
        SEPARATOR,
        shown('Mark as done', 'done', 'Backspace'),
        item('Later', 'later'),
        item('Delete', 'delete', 'Ctrl+D'),
        SEPARATOR,
        item('Mark as read', 'markRead', 'Ctrl+Q'),
        item('Mark as unread', 'markUnread', 'Ctrl+U'),
        shown('Star', 'star', 'Insert'),
        shown('Move to a folder…', 'move', 'Ctrl+Shift+V'),
        SEPARATOR,
        item('Next message', 'nextMessage', 'Ctrl+Down'),
        item('Previous message', 'previousMessage', 'Ctrl+Up'),
      ],
    },
    {
      label: '&Go',
      submenu: [
        item('Mail', 'go:mail', 'Ctrl+1'),
        item('Calendar', 'go:calendar', 'Ctrl+2'),
        item('Address book', 'go:contacts', 'Ctrl+3'),
        SEPARATOR,
        item('Needs your reply', 'view:yours', 'Alt+1'),
        item('Waiting on them', 'view:theirs', 'Alt+2'),
        item('No reply needed', 'view:none', 'Alt+3'),
        SEPARATOR,
        item('Starred', 'view:starred', 'Alt+4'),
        item('Later', 'view:later', 'Alt+5'),
        SEPARATOR,
        item('Reading pane on and off', 'readerPane', 'F8'),
        item('Next pane', 'nextPane', 'F6'),
        item('Previous pane', 'previousPane', 'Shift+F6'),
      ],
    },
    {
      label: 'F&ormat',
      submenu: [
        item('Bold', 'format:bold', 'Ctrl+B'),
        item('Italic', 'format:italic', 'Ctrl+I'),
        shown('Underline', 'format:underline', 'Ctrl+U'),
        item('Strikethrough', 'format:strikeThrough'),
        SEPARATOR,
        item('Bulleted list', 'format:insertUnorderedList'),
        item('Numbered list', 'format:insertOrderedList'),
        item('Quote', 'format:blockquote'),
        item('Code block', 'format:code'),
        SEPARATOR,
        item('Add link…', 'format:link', 'Ctrl+K'),
        item('Clear formatting', 'format:removeFormat'),
      ],
    },
    {
      label: '&View',
      submenu: [
        { role: 'resetZoom' },
        { role: 'zoomIn' },
        { role: 'zoomOut' },
        SEPARATOR,
        { role: 'togglefullscreen' },
        ...((dev ?? !app.isPackaged) ? developer : []),
      ],
    },
    {
      label: '&Help',
      submenu: [
        item('Keyboard shortcuts', 'shortcuts', 'Ctrl+/'),
        SEPARATOR,
        { label: 'Your mail stays on this computer', enabled: false },
        SEPARATOR,
        { label: 'Veltrane', click: () => void openExternally(UPDATE_HOST) },
        { label: `Version ${app.getVersion()}`, enabled: false },
      ],
    },
  ];
  Menu.setApplicationMenu(Menu.buildFromTemplate(menus));
}
