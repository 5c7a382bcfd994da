import { messageOf } from '../kit/call.ts';
import { $, icon, make } from '../kit/elements.ts';
import { wentWrong } from '../kit/failure.ts';
import { beforeTheEnd } from '../kit/last-words.ts';

// Nothing in Settings has a Save button. A tick, a choice or a date is saved as it changes; typed words when the person
// leaves their box or the card.

const TICK_SHOWN_MS = 2500;

export const settingBox = (id: string): HTMLInputElement => $(id, HTMLInputElement);

/** Answers why it refused, having said so in a line of its own too. */
type Save = () => Promise<string | undefined>;

/** Controls that are written together. */
interface SavedTogether {
  /** Something was typed that is not saved yet: whoever fills the controls must leave them alone. */
  readonly isEdited: boolean;
  saveIfEdited(): Promise<void>;
}

const everyGroup: SavedTogether[] = [];
/** Why the last save of each group wrote nothing. */
const unsaved = new Map<SavedTogether, unknown>();

export function savesItself(ids: readonly string[], save: Save): SavedTogether {
  const controls = ids.map((id) => $(id));
  let underway: Promise<void> = Promise.resolve();
  const saveNow = async (): Promise<void> => {
    try {
      const refusal = await save();
      if (refusal !== undefined) {
        group.isEdited = true;
        unsaved.set(group, refusal);
        return;
      }
      unsaved.delete(group);
      if (controls[0]) savedTick(controls[0]);
    } catch (failure) {
      group.isEdited = true;
      unsaved.set(group, failure);
      if (controls[0]) sayNotSaved(controls[0], failure);
    }
  };
  const group = {
    isEdited: false,
    saveIfEdited(): Promise<void> {
      if (group.isEdited) {
        // Before the wait: what is changed meanwhile is saved again.
        group.isEdited = false;
        underway = saveNow();
      }
      return underway;
    },
  };
  for (const control of controls) {
    control.addEventListener('input', () => {
      group.isEdited = true;
    });
    control.addEventListener('change', () => {
      group.isEdited = true;
      void group.saveIfEdited();
    });
  }
  everyGroup.push(group);
  return group;
}

/** Saves what was typed and not left yet. Every save begins at once: the window may be closing. */
export async function flushSettings(): Promise<void> {
  const at = document.activeElement;
  // A box tells of its change when it is left.
  if (at instanceof HTMLElement && at.closest('#settings')) {
    at.blur();
    at.focus({ preventScroll: true });
  }
  await Promise.all(everyGroup.map((group) => group.saveIfEdited()));
}

export async function closeSettings(): Promise<void> {
  await flushSettings();
  $('settings').hidden = true;
  const [failure] = unsaved.values();
  if (failure !== undefined) wentWrong('Not every setting could be saved.', failure);
}

/** The line of the heading that a control stands under. Each heading has one at most. */
function headingMark(control: Element): HTMLElement | null {
  const headings = [...(control.closest('section')?.querySelectorAll('h3') ?? [])];
  const heading = headings.findLast((each) => each.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING);
  if (!heading) return null;
  const mark = heading.querySelector<HTMLElement>('.saved-mark') ?? make('span', 'saved-mark');
  mark.role = 'status';
  heading.append(mark);
  return mark;
}

const ticksShown = new WeakMap<Element, ReturnType<typeof setTimeout>>();

export function savedTick(control: Element): void {
  const mark = headingMark(control);
  if (!mark) return;
  mark.classList.remove('failed');
  mark.replaceChildren(icon('check'), 'Saved');
  mark.hidden = false;
  clearTimeout(ticksShown.get(mark));
  ticksShown.set(
    mark,
    setTimeout(() => {
      mark.hidden = true;
    }, TICK_SHOWN_MS),
  );
}

/** Stays until a save succeeds. */
function sayNotSaved(control: Element, failure: unknown): void {
  const mark = headingMark(control);
  if (!mark) return;
  clearTimeout(ticksShown.get(mark));
  mark.classList.add('failed');
  mark.replaceChildren(`Not saved: ${messageOf(failure)}`);
  mark.hidden = false;
}

beforeTheEnd(flushSettings);
