/*
 * Shows one message in the rail and hides it after six seconds; a newer message restarts the wait,
 * an empty one hides the line.
 */
import { $ } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';

const TOLD_MS = 6000;
let toldTimer: ReturnType<typeof setTimeout> | undefined;

/** The view's one message line, in its rail. */
export function tellPeople(message: string): void {
  sayShort($('c-msg'), message);
  $('c-msg').hidden = message === '';
  clearTimeout(toldTimer);
  toldTimer = setTimeout(() => {
    $('c-msg').hidden = true;
  }, TOLD_MS);
}
