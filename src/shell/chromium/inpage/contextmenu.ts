/*
 * Turns a context menu event that the page left unused into one `context-menu` message.
 */
import type { World } from './world.ts';

/** The engine's own menu never shows: the program is told what was under the pointer and draws one. */
export function watchContextMenu(world: World): void {
  world.hearLast('contextmenu', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    // The path runs from the innermost element outwards, so `find` gives the nearest link or
    // field.
    const path = event.composedPath();
    const link = path.find((place) => place instanceof HTMLAnchorElement);
    const field = path.find((place) => place instanceof HTMLTextAreaElement || place instanceof HTMLInputElement);
    const inRichText = path.some((place) => place instanceof HTMLElement && place.isContentEditable);
    // `selectionStart` is null for inputs without a text selection, such as checkboxes. Start 1
    // and end 4 in `abcdef` give `bcd`.
    const chosen =
      field?.selectionStart != null ? field.value.slice(field.selectionStart, field.selectionEnd ?? 0) : '';
    world.post('context-menu', {
      x: event.clientX,
      y: event.clientY,
      isEditable: inRichText || Boolean(field && !field.readOnly && !field.disabled),
      selectionText: chosen || String(getSelection() ?? ''),
      linkURL: link?.href ?? '',
      linkText: link?.textContent ?? '',
    });
  });
}
