import { $ } from './elements.ts';
import { savePref } from './preferences.ts';

/** The narrowest the message list is ever made, in pixels. */
export const LIST_MIN = 260;
/** The narrowest a drag leaves the reading pane. */
const READER_MIN = cssPx('--mail-reader-min', 420);
/** In place of a rail that is not on the page. */
const RAIL_WIDTH = 216;
const KEY_STEP = 16;
const LONG_KEY_STEP = 64;

/** The splitters of the mail, calendar and address book views. All that sets them apart stands on them. */
export const GRIPS = ['list-grip', 'cal-grip', 'people-grip'].map((id) => $(id));

/** A style variable of the page in pixels. */
export function cssPx(name: string, otherwise: number): number {
  const value = Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue(name));
  return value > 0 ? value : otherwise;
}

const variableOf = (grip: HTMLElement): string => grip.dataset.var ?? '--mail-list-w';
const WIDTHS = ['list_w', 'cal_day_w', 'people_w'] as const;
export const prefOf = ({ dataset }: HTMLElement) => WIDTHS.find((name) => name === dataset.pref) ?? 'list_w';
const floorOf = ({ dataset }: HTMLElement): number => (dataset.floor ? cssPx(dataset.floor, LIST_MIN) : LIST_MIN);
const againstOf = ({ dataset }: HTMLElement): number =>
  dataset.against ? cssPx(dataset.against, READER_MIN) : READER_MIN;

/** The width a pane may have when it asks for `px`. Its own floor wins over the pane across. */
function roomForList(px: number, floor = LIST_MIN, against = READER_MIN): number {
  const rails = [...document.querySelectorAll<HTMLElement>('.spine > .rail')];
  const rail = rails.find((each) => !each.closest<HTMLElement>('.spine')?.hidden) ?? rails[0];
  const ceiling = Math.round(Math.max(floor, innerWidth - (rail?.offsetWidth ?? RAIL_WIDTH) - against));
  return Math.min(ceiling, Math.max(floor, Math.round(px)));
}

export const paneWidthNow = (grip: HTMLElement): number =>
  Math.round(grip.parentElement?.getBoundingClientRect().width ?? 0);

/** Tells screen readers where a grip stands and how far it goes. */
export function sayWhereTheGripIs(width: number, grip: HTMLElement): void {
  const floor = floorOf(grip);
  grip.ariaValueMin = String(Math.round(floor));
  grip.ariaValueMax = String(roomForList(Number.MAX_SAFE_INTEGER, floor, againstOf(grip)));
  grip.ariaValueNow = String(Math.round(width));
  grip.ariaValueText = `${grip.dataset.what ?? 'Message list'} ${Math.round(width)} pixels wide`;
}

export function setSplit(grip: HTMLElement, px: number): void {
  const width = roomForList(px, floorOf(grip), againstOf(grip));
  document.documentElement.style.setProperty(variableOf(grip), `${width}px`);
  sayWhereTheGripIs(width, grip);
}

/** Keeps a chosen list width inside the room there is now. */
export function clampListWidth(): void {
  const chosen = Number.parseFloat(document.documentElement.style.getPropertyValue('--mail-list-w'));
  if (chosen > 0) setSplit($('list-grip'), chosen);
}

/** Called by whoever changes the view on screen. */
export function vtrSayGrips(): void {
  for (const grip of GRIPS) {
    const width = paneWidthNow(grip);
    if (width > 0) sayWhereTheGripIs(width, grip);
  }
}

const rememberWidth = (grip: HTMLElement): void => savePref(prefOf(grip), String(paneWidthNow(grip)));

function forgetWidth(grip: HTMLElement): void {
  document.documentElement.style.removeProperty(variableOf(grip));
  savePref(prefOf(grip), '');
  requestAnimationFrame(() => sayWhereTheGripIs(paneWidthNow(grip), grip));
}

function wireGrip(grip: HTMLElement): void {
  const onLeft = grip.dataset.edge === 'left';
  let dragging = false;

  grip.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    dragging = true;
    grip.classList.add('dragging');
    // The drag goes on over the panes beside it, and selects no text there.
    event.preventDefault();
    if (event.isTrusted) grip.setPointerCapture(event.pointerId);
  });
  grip.addEventListener('pointermove', ({ clientX }) => {
    const pane = grip.parentElement?.getBoundingClientRect();
    if (dragging && pane) setSplit(grip, onLeft ? pane.right - clientX : clientX - pane.left);
  });
  const release = (): void => {
    if (!dragging) return;
    dragging = false;
    grip.classList.remove('dragging');
    rememberWidth(grip);
  };
  grip.addEventListener('pointerup', release);
  grip.addEventListener('pointercancel', release);
  grip.addEventListener('dblclick', () => forgetWidth(grip));

  grip.addEventListener('keydown', (event) => {
    const { key, shiftKey } = event;
    if (key !== 'Home' && key !== 'ArrowLeft' && key !== 'ArrowRight') return;
    event.preventDefault();
    if (key === 'Home') {
      forgetWidth(grip);
      return;
    }
    const wider = (key === 'ArrowRight') !== onLeft;
    const step = shiftKey ? LONG_KEY_STEP : KEY_STEP;
    setSplit(grip, paneWidthNow(grip) + (wider ? step : -step));
    rememberWidth(grip);
  });
}

for (const grip of GRIPS) wireGrip(grip);
