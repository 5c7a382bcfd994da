import { $ } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { cal } from './state.ts';

const SHOWN_MS = 9000;

/** One line over the grid, about the last thing that was done there. Empty takes it down. */
export function sayOnGrid(message: string): void {
  clearTimeout(cal.noteTimer);
  sayShort($('cal-note'), message);
  $('cal-note').hidden = message === '';
  if (message) cal.noteTimer = setTimeout(() => sayOnGrid(''), SHOWN_MS);
}
