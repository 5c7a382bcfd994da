import { number, type ShapesOf, text, textOrNull } from './shapes.ts';

export type PrintShown = { shown: true; pages: number; versions: number } | { shown: false; why: string };

export interface WindowOperations {
  /** One conversation in a window of its own. */
  openMessageWindow(accountId: number, threadId: string, title?: string): { opened: true };
  /** Opens the Print window. */
  printMessage(accountId: number, threadId: string | null, title?: string): PrintShown;
}

export const windowOperations: ShapesOf<WindowOperations> = {
  openMessageWindow: [number, text, text],
  printMessage: [number, textOrNull, text],
};
