import type { CalendarRow } from '@veltrane/desktop-core/records';
import type { CalendarImportResult } from '../../bridge/operations/calendar.ts';
import { call, why } from '../kit/call.ts';
import { $, make, onTyped, relabel, textButton } from '../kit/elements.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { counted } from '../kit/words.ts';
import { sayOnGrid } from './note.ts';
import { paint } from './paint.ts';
import { cal, SUBSCRIBED_KIND } from './state.ts';

/** The colours that the main process accepts. */
let palette: string[] = [];

export async function readPalette(): Promise<string[]> {
  if (palette.length === 0) palette = (await call(vtr.calendarPalette()).catch(() => ({ colours: [] }))).colours;
  return palette;
}

const COLOUR_NAMES: Record<string, string> = {
  '#3b82f6': 'Blue',
  '#10b981': 'Green',
  '#f59e0b': 'Amber',
  '#ef4444': 'Red',
  '#8b5cf6': 'Purple',
  '#14b8a6': 'Teal',
};

export const colourName = (value: string): string => COLOUR_NAMES[value] ?? value;

/** What the rail's changes end with: everything is read anew. The view puts it here, since it draws the rail. */
export const afterRailChange: { reopen(): Promise<void> } = { reopen: () => Promise.resolve() };

function listNote(text: string): void {
  $('cal-list-note').textContent = text;
  $('cal-list-note').hidden = text === '';
}

export function paintCalendarList(): void {
  const own = cal.calendars.filter(({ kind }) => kind !== SUBSCRIBED_KIND);
  $('cal-list').replaceChildren(...own.map((calendar) => calendarRow(calendar, { editable: true })));
}

/** A calendar with its tick. The whole label toggles it, and nothing but the label. */
export function calendarRow(calendar: CalendarRow, { editable = false } = {}): HTMLElement {
  const { id, name, colour } = calendar;
  const tick = make('input');
  tick.type = 'checkbox';
  tick.checked = !cal.hidden.has(id);
  tick.addEventListener('change', () => void showOrHide(id, tick));
  const dot = make('span', 'cal-dot');
  dot.style.setProperty('--colour', colour);
  const row = make('div', 'cal-row', make('label', 'cal-name', tick, dot, make('span', 'rail-label', name)));
  if (!editable) return row;
  const edit = textButton('Edit', 'cal-edit link-btn');
  edit.dataset.action = 'edit-calendar';
  edit.dataset.id = String(id);
  edit.ariaLabel = `Rename, recolour or delete ${name}`;
  edit.addEventListener('click', () => openCalendarEditor(row, calendar));
  row.append(edit);
  return row;
}

/** The screen changes first and goes back when the choice could not be saved. */
async function showOrHide(id: number, tick: HTMLInputElement): Promise<void> {
  const shown = tick.checked;
  const mark = (visible: boolean): void => void (visible ? cal.hidden.delete(id) : cal.hidden.add(id));
  mark(shown);
  listNote('');
  await paint();
  try {
    await call(vtr.updateCalendar(id, { visible: shown }));
  } catch (failure) {
    mark(!shown);
    tick.checked = !shown;
    listNote(why(failure, 'That could not be saved, so it is back as it was.'));
    await paint();
  }
}

/** What was put into a calendar that is hidden would seem lost. */
export async function showCalendar(id: number): Promise<void> {
  if (!cal.hidden.delete(id)) return;
  paintCalendarList();
  await call(vtr.updateCalendar(id, { visible: true })).catch(() => {});
}

/** One swatch for each colour. Answers which is chosen when it is asked. */
function swatches(chosen: string): { row: HTMLElement; colour: () => string } {
  let colour = chosen;
  const buttons = palette.map((value) => {
    const swatch = make('button', 'cal-swatch');
    swatch.type = 'button';
    swatch.title = colourName(value);
    swatch.ariaLabel = swatch.title;
    swatch.style.setProperty('--colour', value);
    swatch.addEventListener('click', () => {
      colour = value;
      mark();
    });
    return swatch;
  });
  const mark = (): void => {
    for (const [index, swatch] of buttons.entries()) swatch.ariaPressed = String(palette[index] === colour);
  };
  mark();
  return { row: make('div', 'cal-swatches', ...buttons), colour: () => colour };
}

function openCalendarEditor(row: HTMLElement, { id, name, colour }: CalendarRow): void {
  const field = make('input', 'inline-field');
  field.value = name;
  field.ariaLabel = 'Calendar name';
  const colours = swatches(colour);
  const note = make('p', 'err-box');
  note.role = 'alert';
  note.hidden = true;
  const say = (text: string): void => {
    note.textContent = text;
    note.hidden = text === '';
  };
  const [save, cancel, remove] = [
    textButton('Save', 'btn btn-sm'),
    textButton('Cancel'),
    textButton('Delete', 'btn btn-sm btn-quiet-danger'),
  ];
  save.addEventListener('click', async () => {
    try {
      await call(vtr.updateCalendar(id, { name: field.value, colour: colours.colour() }));
      await afterRailChange.reopen();
    } catch (failure) {
      say(why(failure, 'That could not be saved.'));
    }
  });
  cancel.addEventListener('click', paintCalendarList);
  const removeCalendar = async (): Promise<void> => {
    try {
      await call(vtr.removeCalendar(id));
      cal.hidden.delete(id);
      await afterRailChange.reopen();
    } catch (failure) {
      say(why(failure, 'That could not be deleted.'));
    }
  };
  inTwoPresses(remove, removeCalendar, { asks: 'Delete it and its events — press again' });
  onTyped(field, { enter: () => save.click(), leave: paintCalendarList });
  row.replaceChildren(
    make('div', 'cal-editor', field, colours.row, make('div', 'button-row', save, cancel, remove), note),
  );
  field.focus();
  field.select();
}

$('cal-add').addEventListener('click', () => {
  const list = $('cal-list');
  if (list.querySelector('.cal-new-name')) return;
  const field = make('input', 'inline-field');
  field.placeholder = 'Calendar name';
  field.ariaLabel = 'Calendar name';
  const add = textButton('Add', 'btn btn-sm');
  const row = make('div', 'cal-new-name', field, add);
  const commit = async (): Promise<void> => {
    const name = field.value.trim();
    if (name === '') return row.remove();
    // Enter pressed twice is one calendar.
    if (add.disabled) return;
    add.disabled = true;
    await call(vtr.addCalendar(name, null)).catch((failure) => listNote(why(failure, 'That could not be saved.')));
    await afterRailChange.reopen();
  };
  add.addEventListener('click', () => void commit());
  onTyped(field, { enter: commit, leave: () => row.remove() });
  list.append(row);
  field.focus();
});

const IMPORT_LABEL = 'Open a calendar file';
const RESULT_SHOWN_MS = 6000;
let importResult: ReturnType<typeof setTimeout> | undefined;

/** The button itself says how it went, and a line over the grid where the rail has no room for it. */
$('cal-import').addEventListener('click', async () => {
  const button = $('cal-import', HTMLButtonElement);
  button.disabled = true;
  let said: string | null;
  try {
    const answer = await call(vtr.importCalendar());
    said = 'cancelled' in answer ? null : importWords(answer);
    if (said) await paint();
  } catch (failure) {
    said = why(failure, 'That file could not be read.');
  }
  button.disabled = false;
  if (said === null) return;
  relabel(button, said);
  sayOnGrid(said);
  clearTimeout(importResult);
  importResult = setTimeout(() => relabel(button, IMPORT_LABEL), RESULT_SHOWN_MS);
});

function importWords({ added, skipped, unreadable = 0 }: CalendarImportResult): string {
  const known = skipped - unreadable;
  return [
    `Added ${counted(added, 'event')}`,
    ...(known > 0 ? [`left ${known} already in your calendars`] : []),
    ...(unreadable > 0 ? [`could not read ${unreadable}`] : []),
  ].join(', ');
}
