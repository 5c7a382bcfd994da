import { onPress } from './elements.ts';

const LAPSES_AFTER_MS = 6000;

/** What is too grave for one press: it is done by a second one within six seconds, and only to the very same thing. */
export class SecondPress {
  #armedFor: string | null = null;
  #lapse: ReturnType<typeof setTimeout> | undefined;
  readonly #changed: () => void;
  readonly #lapsesAfter: number;

  /** `changed` repaints the button. */
  constructor(changed: () => void, lapsesAfter = LAPSES_AFTER_MS) {
    this.#changed = changed;
    this.#lapsesAfter = lapsesAfter;
  }

  /** What the next press would do it to. */
  get armedFor(): string | null {
    return this.#armedFor;
  }

  /** True for the second press. */
  press(thing: string): boolean {
    const second = this.#armedFor === thing;
    this.disarm();
    if (second) return true;
    this.#armedFor = thing;
    this.#lapse = setTimeout(() => this.disarm(), this.#lapsesAfter);
    this.#changed();
    return false;
  }

  disarm(): void {
    clearTimeout(this.#lapse);
    if (this.#armedFor === null) return;
    this.#armedFor = null;
    this.#changed();
  }
}

interface Asking {
  /** Says what the second press does. */
  asks?: string;
  lapsesAfter?: number;
  onFirst?: () => void;
}

/** Lets a button do its deed at the second press only. */
export function inTwoPresses(
  button: HTMLButtonElement,
  deed: () => unknown,
  { asks, lapsesAfter, onFirst }: Asking = {},
): SecondPress {
  const rests = button.textContent;
  const armed = new SecondPress(() => {
    const isArmed = armed.armedFor !== null;
    button.textContent = isArmed ? (asks ?? `${rests} — press again`) : rests;
    button.classList.toggle('armed', isArmed);
  }, lapsesAfter);
  onPress(button, () => {
    if (armed.press('this')) deed();
    else onFirst?.();
  });
  return armed;
}
