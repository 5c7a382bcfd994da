import type { Display, Rectangle } from 'electron';

/** The answer to one file dialog: what an open dialog or a save dialog gives back, or the person's refusal. */
export type DialogAnswer = { filePaths: string[] } | { filePath: string } | 'cancel';

export interface DesktopRecord {
  kind: 'dialog' | 'error' | 'notification' | 'balloon' | 'openExternal' | 'print' | 'overlay';
  [field: string]: unknown;
}

/** What checks may steer and look at. */
export interface Testing {
  /** Before ready: headless whatever the display, sealing by a key in memory, nothing leaves the process. */
  begin(): void;
  /** The next dialog answers this; the queue is served in order, then dialogs answer "cancelled". */
  answerDialog(answer: DialogAnswer): void;
  /** Everything that would have reached the desktop, in order. */
  readonly log: DesktopRecord[];
  /** What `screen` answers in a headless run; change it to test where windows go. */
  displays: Pick<Display, 'bounds' | 'workArea'>[];
}

/** A headless program may run for months; only the latest records are kept. */
const RECORDS_KEPT = 1000;

const FULL_HD: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 };

let begun = false;
const answers: DialogAnswer[] = [];

export const testing: Testing = {
  begin() {
    begun = true;
  },
  answerDialog(answer) {
    answers.push(answer);
  },
  log: [],
  displays: [{ bounds: FULL_HD, workArea: { ...FULL_HD, height: 1040 } }],
};

/** A check run has begun: nothing may reach the desktop, its keyring included. */
export const isTesting = (): boolean => begun;

/** Nothing is drawn for anybody: there is no display, or a check run has begun. */
export const isHeadless = (): boolean => begun || !(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

export function record(entry: DesktopRecord): void {
  testing.log.push(entry);
  if (testing.log.length > RECORDS_KEPT) testing.log.shift();
}

export const takeDialogAnswer = (): DialogAnswer => answers.shift() ?? 'cancel';
