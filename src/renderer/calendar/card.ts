import { VTR_ADDRESSES } from '../kit/addresses.ts';
import { nothingIsLostWith, whileLocked } from '../kit/cards.ts';
import { $ } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { cal } from './state.ts';

// What the event card holds: its fields, its line, and whether anything in it was changed.

export const eventField = (id: string): HTMLInputElement | HTMLTextAreaElement => {
  const found = $(id);
  if (found instanceof HTMLInputElement || found instanceof HTMLTextAreaElement) return found;
  throw new Error(`"${id}" holds no words.`);
};

export const eventPicker = (id: string): HTMLSelectElement => $(id, HTMLSelectElement);

export const EVENT_FIELDS = ['ev-summary', 'ev-location', 'ev-notes', 'ev-guests', 'ev-start', 'ev-end'];
export const EVENT_PICKERS = ['ev-calendar', 'ev-zone', 'ev-repeat', 'ev-reminder'];

/** Every message of the card. What went wrong stands out. */
export function editorError(message: string, look: 'err-box' | 'note-box' | 'fine' = 'err-box'): void {
  const line = $('event-error');
  line.className = look;
  sayShort(line, message);
  line.hidden = message === '';
}

/** The people in "Who else". One address in two spellings is one guest, or their answer would reach one row of two. */
export function guestList(): string[] {
  const typed = VTR_ADDRESSES.splitAddresses(eventField('ev-guests').value);
  const addresses = typed.map(VTR_ADDRESSES.bareAddress);
  return typed.filter((_, index) => addresses.indexOf(addresses[index] ?? '') === index);
}

const heldNow = (): Map<string, string> =>
  new Map([
    ...EVENT_FIELDS.map((id) => [id, eventField(id).value] as const),
    ...EVENT_PICKERS.map((id) => [id, eventPicker(id).value] as const),
  ]);

let heldAtOpening = heldNow();

/** The card holds what is stored. */
export function cardIsSaved(): void {
  heldAtOpening = heldNow();
  nothingIsLostWith($('event-editor'));
}

/** The boxes that hold something else than when the card had opened. */
export const touchedBoxes = (): string[] =>
  [...heldNow()].filter(([id, value]) => value !== heldAtOpening.get(id)).map(([id]) => id);

export const isCardChanged = (): boolean => touchedBoxes().length > 0;

/** Somebody is writing an event, and the card says that another one cannot be opened over it. */
export function keepsUnsaved(): boolean {
  const keeps = !$('event-editor').hidden && isCardChanged();
  if (keeps) editorError('Save or cancel this one first, then open the other meeting.', 'note-box');
  return keeps;
}

/** Chooses a value that the picker may not name, under words of its own. Answers the option it had to add. */
export function chooseOrAdd(id: string, value: string, label: string): void {
  const picker = eventPicker(id);
  picker.querySelector('option[data-added]')?.remove();
  if (value !== '' && ![...picker.options].some((option) => option.value === value)) {
    const option = new Option(label, value);
    option.dataset.added = '';
    picker.append(option);
  }
  picker.value = value;
}

/** Does one thing to the open event, alone. */
export const whileEventLocked = <Answer>(work: () => Promise<Answer>): Promise<Answer> =>
  whileLocked($('event-editor'), work);

export const isEventOpen = (id: number): boolean => cal.editing?.id === id && !$('event-editor').hidden;
