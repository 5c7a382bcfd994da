/**
 * Finds where the Tab key stops inside an element. One selector gathers the candidates, the
 * element itself first and the rest in document order, and isStop then drops what is hidden,
 * disabled, inert, taken out of the tab order or passed over as a radio button.
 */
const CONTROLS = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]';

export const canHoldFocus = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && !element.matches(':disabled') && !element.closest('[inert]');

/** Of a group of radio buttons, Tab reaches the chosen one alone. */
function isPassedOver(element: Element): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false;
  // Buttons belong together by name. While none of that name is checked, each of them counts as a
  // stop.
  const group = (element.form ?? document).querySelectorAll<HTMLInputElement>('input[type="radio"]:checked');
  return [...group].some(({ name }) => name === element.name);
}

const isStop = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && element.tabIndex >= 0 && canHoldFocus(element) && !isPassedOver(element);

const controlsIn = (place: Element): Element[] => [
  ...(place.matches(CONTROLS) ? [place] : []),
  ...place.querySelectorAll(CONTROLS),
];

/** Where Tab stops inside an element, itself included. */
export const tabStops = (place: Element): HTMLElement[] => controlsIn(place).filter(isStop);

export const firstTabStop = (place: Element): HTMLElement | undefined => controlsIn(place).find(isStop);
