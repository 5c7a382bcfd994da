import { pathToFileURL } from 'node:url';
import { PRESS } from '../../bridge/operations/print-window.ts';
import { BrowserWindow, type Rectangle, session, WebContentsView } from '../../shell/index.ts';
import { windowIcon } from '../assets.ts';
import { PRINT_BRIDGE } from '../places.ts';
import { BEHIND } from '../switches.ts';
import { behindTheScreen } from '../windows/behind-the-screen.ts';
import { GROUND, refusePermissions, SHUT_IN } from '../windows/window.ts';
import { fitted } from '../windows/work-area.ts';
import { titleFor } from './words.ts';

/** How tall the bar's page makes the bar. The pages begin where it ends. */
export const BAR = 96;

/** In memory only: nothing that the viewer loads outlives the run. */
export const PARTITION = 'vtr-print-pages';

/** One whole page at a time, without the viewer's own tools. */
export const pagesUrl = (file: string): string => `${pathToFileURL(file).href}#toolbar=0&view=Fit`;

export function viewBounds([width = 0, height = 0]: number[], bar = BAR): Rectangle {
  const y = Math.min(bar, height);
  return { x: 0, y, width, height: height - y };
}

/** The Print window, still empty: the bar's page fills it, and the pages lie below the bar in a view of their own. */
export function createPrintWindow(subject: string): { window: BrowserWindow; view: WebContentsView } {
  const view = createPagesView();
  const window = new BrowserWindow({
    ...fitted({ width: 1040, height: 960 }),
    minWidth: 760,
    minHeight: 420,
    show: false,
    title: titleFor(subject),
    backgroundColor: GROUND,
    icon: windowIcon(),
    webPreferences: { ...SHUT_IN, preload: PRINT_BRIDGE, spellcheck: false },
  });
  window.removeMenu();
  window.on('page-title-updated', (event) => event.preventDefault());
  window.once('ready-to-show', () => {
    if (BEHIND) behindTheScreen(window);
    else window.show();
  });

  const place = (): void => view.setBounds(viewBounds(window.getContentSize()));
  window.contentView.addChildView(view);
  place();
  window.on('resize', place);
  hearKeys(window, view);
  return { window, view };
}

/** It can show pages and do nothing else. */
function createPagesView(): WebContentsView {
  lockPagesSession();
  const view = new WebContentsView({ webPreferences: { ...SHUT_IN, plugins: true, partition: PARTITION } });
  const pages = view.webContents;
  pages.on('will-navigate', (event) => event.preventDefault());
  pages.on('will-redirect', (event) => event.preventDefault());
  pages.setWindowOpenHandler(() => ({ action: 'deny' }));
  return view;
}

let locked = false;

function lockPagesSession(): void {
  if (locked) return;
  locked = true;
  const pages = session.fromPartition(PARTITION);
  refusePermissions(pages);
  // The viewer's own Save would write a copy of the mail.
  pages.on('will-download', (event) => event.preventDefault());
}

/** Over the pages the viewer has the keyboard, and the bar's page hears nothing. */
function hearKeys(window: BrowserWindow, view: WebContentsView): void {
  view.webContents.on('before-input-event', (event, { type, key, control, meta }) => {
    if (type !== 'keyDown') return;
    const pressed = key.toLowerCase();
    if (pressed === 'escape') window.close();
    if (!(control || meta) || (pressed !== 'p' && pressed !== 's')) return;
    event.preventDefault();
    if (pressed === 'p') window.webContents.send(PRESS);
  });
}
