import { VTR_ICONS } from './icons.ts';
import { hueFor, initials, justTheAddress } from './words.ts';

// Everything on screen is built element by element, never from markup: subjects, senders and bodies are written by
// strangers.

/** The element of the page's markup with this id. */
export function $(id: string): HTMLElement;
export function $<Kind extends HTMLElement>(id: string, kind: new () => Kind): Kind;
export function $(id: string, kind = HTMLElement): HTMLElement {
  const found = document.getElementById(id);
  if (!(found instanceof kind)) throw new Error(`The page has no ${kind.name} "${id}".`);
  return found;
}

/** A new element with its class and what is in it. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  element.append(...content);
  return element;
}

const SVG = 'http://www.w3.org/2000/svg';

export function icon(name: string, cls = 'ico'): SVGSVGElement {
  const drawing = document.createElementNS(SVG, 'svg');
  const look = { viewBox: '0 0 24 24', fill: 'none', stroke: 'currentColor', 'stroke-width': '1.75' };
  const ends = { 'stroke-linecap': 'round', 'stroke-linejoin': 'round', 'aria-hidden': 'true', class: cls };
  for (const [attribute, value] of Object.entries({ ...look, ...ends })) drawing.setAttribute(attribute, value);
  for (const { tag, attrs } of VTR_ICONS[name] ?? []) {
    const shape = document.createElementNS(SVG, tag);
    for (const [attribute, value] of Object.entries(attrs)) shape.setAttribute(attribute, value);
    drawing.append(shape);
  }
  return drawing;
}

interface IconButtonOptions {
  cls?: string;
  /** The label becomes the tooltip. */
  iconOnly?: boolean;
  /** Its `data-action`, by which keys, menus and checks press it. */
  action?: string;
}

export function iconButton(
  name: string,
  label: string,
  { cls = 'btn btn-sm', iconOnly = false, action }: IconButtonOptions = {},
): HTMLButtonElement {
  const button = make('button', iconOnly ? `${cls} btn-icon` : cls, icon(name));
  button.type = 'button';
  if (action) button.dataset.action = action;
  if (iconOnly) {
    button.title = label;
    button.ariaLabel = label;
  } else button.append(make('span', '', label));
  return button;
}

/** A button of words alone. */
export function textButton(label: string, cls = 'btn btn-sm btn-quiet'): HTMLButtonElement {
  const button = make('button', cls, label);
  button.type = 'button';
  return button;
}

/** Other words on a button. Its icon stays. */
export function relabel(button: HTMLElement, words: string): void {
  (button.querySelector('span') ?? button).textContent = words;
}

/**
 * For a button that may ask first, or whose deed takes its own row or line away: the second click of a double click is no
 * answer to what nobody has read yet, and meets whatever has moved up. What is pressed again and again, such as an arrow
 * or a switch, hears every click.
 */
export function onPress(button: HTMLElement, press: () => unknown): void {
  button.addEventListener('click', ({ detail }) => {
    if (detail < 2) press();
  });
}

const drawnLooks = new WeakMap<Element, string>();

/** Fills an element only when it is to look otherwise: somebody may be reading, selecting or pressing what is in it. */
export function fillIfChanged(element: Element, look: unknown, fill: () => unknown): void {
  const looks = JSON.stringify(look);
  if (drawnLooks.get(element) === looks) return;
  drawnLooks.set(element, looks);
  fill();
}

/** Writes what differs: the engine lays out and paints anew even for what already stood there. */
export function dress<Kind extends Element>(element: Kind, look: Partial<Kind>): void {
  for (const [name, value] of Object.entries(look)) {
    if (Reflect.get(element, name) !== value) Reflect.set(element, name, value);
  }
}

/** Puts these one after the other, from `place` on. What stands where it belongs is not touched. */
export function putInOrder(parent: Element, elements: Element[], place: Element | null): void {
  let next = place;
  for (const element of elements) {
    if (element === next) next = next.nextElementSibling;
    else parent.insertBefore(element, next);
  }
}

/** A press starts nothing while the last one is still at work. */
export function oneAtATime(button: HTMLButtonElement, deed: () => Promise<unknown>): void {
  button.addEventListener('click', async () => {
    button.disabled = true;
    try {
      await deed();
    } finally {
      button.disabled = false;
    }
  });
}

/** Enter and Escape mean the field's own buttons, and nothing around it. */
export function onTyped(field: HTMLElement, { enter, leave }: { enter: () => unknown; leave: () => unknown }): void {
  field.addEventListener('keydown', (event) => {
    const act = { Enter: enter, Escape: leave }[event.key];
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    act();
  });
}

/** Escape empties a search box that holds words, and means something else only after that. */
export function emptyOnEscape(box: HTMLInputElement, emptied: () => unknown): void {
  box.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape' || box.value === '') return;
    event.preventDefault();
    event.stopPropagation();
    box.value = '';
    emptied();
  });
}

/** What a pane shows while there is nothing in it. */
export const emptyPane = (picture: string, words: string): HTMLDivElement =>
  make('div', 'empty', icon(picture), make('p', '', words));

/** Never fetched from anywhere: the colour comes from the address itself. */
export function avatar(address: string, { outbound = false } = {}): HTMLSpanElement {
  const disc = make('span', outbound ? 'avatar avatar-me' : 'avatar', initials(address));
  disc.ariaHidden = 'true';
  if (outbound) return disc;
  const hue = hueFor(justTheAddress(address).toLowerCase());
  disc.style.background = `hsl(${hue} 62% 92%)`;
  disc.style.color = `hsl(${hue} 55% 28%)`;
  return disc;
}
