// The engine has one history for all fields: Undo in one would take words out of another, unseen.

const HISTORY_EVENTS: Readonly<Record<string, string>> = { historyUndo: 'undo', historyRedo: 'redo' };

/** What was typed in them may stand in that history. */
const writtenIn = new Set<Element>();

/** No Undo or Redo brings back what was typed in the other fields until now. */
export function forgetEdits(kept: Element | null = null): void {
  for (const field of writtenIn) {
    if (field === kept) continue;
    // Put in anew, a field loses its part of the history.
    const { scrollTop } = field;
    field.before(field);
    field.scrollTop = scrollTop;
    writtenIn.delete(field);
  }
}

/** "undo" or "redo", in the field that has the keyboard. */
export function undoInField(command: string): void {
  forgetEdits(document.activeElement);
  document.execCommand(command);
}

document.addEventListener('input', ({ target }) => {
  if (target instanceof Element) writtenIn.add(target);
});
document.addEventListener(
  'beforeinput',
  (event) => {
    const command = HISTORY_EVENTS[event.inputType];
    if (!command || event.target === document.activeElement) return;
    event.preventDefault();
    // The editor of a message would answer it with its own history.
    event.stopPropagation();
    undoInField(command);
  },
  { capture: true },
);
