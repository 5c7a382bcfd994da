import { VTR_BRIEF } from './brief.ts';
import { $, make } from './elements.ts';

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

/** One fact about the list on screen, above its rows. Drawing the rows takes it away, so it comes after them. */
export function noteAboveList(text: string | null): void {
  const list = $('list');
  list.querySelector(':scope > .list-note')?.remove();
  if (!text) return;
  const note = make('p', 'fine list-note');
  sayShort(note, text);
  list.prepend(note);
}

/** Puts a line of another kind above the rows, under the note if there is one. */
export function putAboveRows(line: HTMLElement): void {
  const note = $('list').querySelector(':scope > .list-note');
  if (note) note.after(line);
  else $('list').prepend(line);
}
