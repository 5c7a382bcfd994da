import { type BrowserWindow, isTrayShown, Menu, Tray } from '../../shell/index.ts';
import { trayIcon } from '../assets.ts';
import { PRODUCT } from '../name.ts';
import { quit as quitProgram } from '../quit.ts';

export interface TrayActions {
  show: () => void;
  compose: () => void;
  sync: () => void;
  quit: () => void;
}

type Item = { label: string; act: () => void } | 'separator';

/** The icon in the notification area: the way back to a closed window. */
export class MailTray {
  /** Null without an icon file, and on a desktop that knows no such icons. */
  tray: Tray | null;
  readonly #template: readonly Item[];
  #told = false;

  constructor({ show, compose, sync, quit }: TrayActions) {
    this.#template = [
      { label: `Open ${PRODUCT}`, act: show },
      'separator',
      { label: 'Get mail now', act: sync },
      { label: 'Write a message', act: compose },
      'separator',
      { label: 'Quit', act: quit },
    ];
    this.tray = makeTray();
    if (!this.tray) return;
    this.tray.setToolTip(PRODUCT);
    this.tray.setContextMenu(
      Menu.buildFromTemplate(
        this.#template.map((item) =>
          item === 'separator' ? { type: 'separator' } : { label: item.label, click: item.act },
        ),
      ),
    );
    this.tray.on('click', show);
  }

  /** Whether a person can see it now: panels come and go. */
  hasIcon(): boolean {
    return this.tray !== null && isTrayShown(this.tray);
  }

  /** How many conversations wait on the person, never how many are unread. */
  setWaiting(count: number): void {
    this.tray?.setToolTip(`${PRODUCT} — ${count || 'nothing'} waiting on you`);
  }

  labels(): string[] {
    return this.#items.map(({ label }) => label);
  }

  press(label: string): true {
    const item = this.#items.find((each) => each.label === label);
    if (!item) throw new Error(`no tray menu item called ${label}`);
    item.act();
    return true;
  }

  /** Says once a run that the program goes on here. Never a dialog: nobody closes a window to be asked something. */
  explainOnce(): void {
    if (!this.hasIcon() || this.#told) return;
    this.#told = true;
    try {
      this.tray?.displayBalloon({
        title: 'Still running',
        content: `${PRODUCT} is still fetching your mail. Click the icon here to open it again, or right-click and choose Quit to stop it completely.`,
      });
    } catch {
      // This desktop has no balloons.
    }
  }

  destroy(): void {
    this.tray?.destroy();
    this.tray = null;
  }

  get #items(): { label: string; act: () => void }[] {
    return this.tray ? this.#template.filter((item) => item !== 'separator') : [];
  }
}

function makeTray(): Tray | null {
  const icon = trayIcon();
  try {
    return icon === null ? null : new Tray(icon);
  } catch {
    return null;
  }
}

/**
 * Closing the window hides it and mail goes on being fetched. Without an icon to come back through, it quits: nobody
 * could reach the program any more.
 */
export function closeToTray(
  window: BrowserWindow,
  tray: Pick<MailTray, 'hasIcon' | 'explainOnce'> | null,
  state: { quitting: boolean },
  quit = quitProgram,
): void {
  window.on('close', (event) => {
    if (state.quitting) return;
    if (!tray?.hasIcon()) {
      quit();
      // It was held back.
      if (!state.quitting) event.preventDefault();
      return;
    }
    event.preventDefault();
    window.hide();
    tray.explainOnce();
  });
}
