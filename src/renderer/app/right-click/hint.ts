import type { ContextHint } from '../../../bridge/operations/context-hint.ts';
import { deletesForGood } from '../on-screen.ts';
import { rowKeyOf } from '../row-keys.ts';
import { items } from '../state.ts';

/** The row under the pointer when the right button last went down. The list can be redrawn while the menu is open. */
let pointedRow: { key: string | null } | null = null;

export function takePointedRow(): typeof pointedRow {
  const row = pointedRow;
  pointedRow = null;
  return row;
}

const folderKindOf = (kind: string | undefined): ContextHint['folderKind'] =>
  kind === 'trash' || kind === 'junk' ? kind : null;

function hintFor(target: Element): Partial<ContextHint> {
  const outward = (selector: string): HTMLElement | null => target.closest<HTMLElement>(selector);
  const link = outward('a[href]');
  // The links of a message lead nowhere by themselves: where they go stands beside.
  if (link) return { kind: 'link', url: link.dataset.url ?? link.getAttribute('href') };
  // A draft's row has no place among the messages: nothing in their menu would do anything.
  const row = outward('.msg[data-index]');
  if (row) {
    const index = Number(row.dataset.index);
    return { kind: 'message', index, inBin: deletesForGood(items[index]) };
  }
  const folder = outward('.rail-item[data-folder]');
  if (folder) {
    return { kind: 'folder', folder: folder.dataset.folder, folderKind: folderKindOf(folder.dataset.kind) };
  }
  const event = outward('[data-event-id]');
  if (event) return { kind: 'event', id: event.dataset.eventId };
  const person = outward('.person');
  return person ? { kind: 'person', id: person.dataset.id } : { kind: 'none' };
}

function sendHint(target: EventTarget | null): void {
  if (!(target instanceof Element)) return;
  const hint = hintFor(target);
  const row = hint.kind === 'message' ? items[hint.index ?? -1] : undefined;
  pointedRow = row ? { key: rowKeyOf(row) } : null;
  vtr.contextHint({ ...hint, rich: target.closest('#c-body') !== null });
}

// The pointer or the key goes down before the menu is asked for, so the main process knows in time what it is for.
document.addEventListener('pointerdown', ({ button, pointerType, target }) => {
  // A long press of a finger asks for the menu as well.
  if (button === 2 || pointerType === 'touch') sendHint(target);
});
document.addEventListener('keydown', ({ key, shiftKey, target }) => {
  if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) sendHint(target);
});
