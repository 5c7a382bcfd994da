import { findBrowser } from './engine.ts';
import type { BrowserWindow } from './window.ts';

export interface Role {
  label: string;
  accelerator?: string;
  run(window: BrowserWindow): void;
}

/** As the engine counts the keys held down. */
const CTRL = 2;

/** A command of the engine's own editor; it acts on the focused field, with the system's clipboard. */
const edit = (label: string, accelerator: string, command: string): Role => ({
  label,
  accelerator,
  run: ({ webContents }) =>
    webContents.page.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }),
});

/**
 * The engine's own zoom, which lays the page out anew and remembers the size; only its keys reach it. Given as a bare
 * code of the number pad, the press means nothing to the page or to our menu. A headless engine has no zoom.
 */
const zoom = (label: string, accelerator: string, code: number): Role => ({
  label,
  accelerator,
  run({ webContents }) {
    const key = { modifiers: CTRL, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code };
    webContents.page.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
    webContents.page.tell('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  },
});

export const ROLES = {
  undo: edit('Undo', 'Ctrl+Z', 'undo'),
  redo: edit('Redo', 'Ctrl+Shift+Z', 'redo'),
  cut: edit('Cut', 'Ctrl+X', 'cut'),
  copy: edit('Copy', 'Ctrl+C', 'copy'),
  paste: edit('Paste', 'Ctrl+V', 'paste'),
  pasteAndMatchStyle: edit('Paste and Match Style', 'Ctrl+Shift+V', 'pasteAndMatchStyle'),
  selectAll: edit('Select All', 'Ctrl+A', 'selectAll'),
  resetZoom: zoom('Actual Size', 'Ctrl+0', 0x60),
  zoomIn: zoom('Zoom In', 'Ctrl+Plus', 0x6b),
  zoomOut: zoom('Zoom Out', 'Ctrl+-', 0x6d),
  togglefullscreen: {
    label: 'Toggle Full Screen',
    accelerator: 'F11',
    run: (window) => window.setFullScreen(!window.isFullScreen()),
  },
  reload: { label: 'Reload', accelerator: 'Ctrl+R', run: ({ webContents }) => webContents.reload() },
  toggleDevTools: {
    label: 'Toggle Developer Tools',
    accelerator: 'Ctrl+Shift+I',
    run: ({ webContents }) => void openDevTools(webContents.page),
  },
} satisfies Record<string, Role>;

export type RoleName = keyof typeof ROLES;

async function openDevTools(page: BrowserWindow['webContents']['page']): Promise<void> {
  const [{ targetId }, browser] = await Promise.all([page.opened, findBrowser()]);
  browser.tell('Target.openDevTools', { targetId });
}
