import { onPress } from '../kit/elements.ts';
import { SecondPress } from '../kit/second-press.ts';

/** For what cannot be fetched back: the first press only says that another will do it. */
export function inTwoPresses(button: HTMLButtonElement, deed: () => unknown): SecondPress {
  const resting = button.textContent;
  const armed = new SecondPress(() => {
    const isArmed = armed.armedFor !== null;
    button.textContent = isArmed ? `${resting} — press again` : resting;
    button.classList.toggle('armed', isArmed);
  });
  onPress(button, () => {
    if (armed.press(resting)) deed();
  });
  return armed;
}
