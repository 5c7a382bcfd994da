import { VTR_BRIEF } from './brief.ts';
import { $, fillIfChanged, make } from './elements.ts';

/** A passing confirmation, in the status line at the rail's foot. The next one replaces it. */
export function said(message: string): void {
  const line = $('sync-line');
  line.className = 'fine sync-line';
  line.textContent = message;
}

/** Takes back what no longer holds, and nothing that was said since. */
export function unsaid(message: string): void {
  if ($('sync-line').textContent === message) said('');
}

/** Any message that may run long: one line of it, with the whole behind "Why?". `line` is a short line of your own. */
export function sayShort(element: Element | null, text: unknown, line: string | null = null): void {
  VTR_BRIEF.into(element, text, line);
}

/** One fact, above the rows of the list on screen. It goes with the list. */
export function noteAboveList(text: string | null): void {
  const list = $('list');
  const standing = list.querySelector(':scope > .list-note');
  if (!text) {
    standing?.remove();
    return;
  }
  const note = standing ?? make('p', 'fine list-note');
  fillIfChanged(note, text, () => sayShort(note, text));
  if (!standing) list.prepend(note);
}

/** Puts a line of another kind above the rows, under the note if there is one. */
export function putAboveRows(line: HTMLElement): void {
  const note = $('list').querySelector(':scope > .list-note');
  if (note) note.after(line);
  else $('list').prepend(line);
}
