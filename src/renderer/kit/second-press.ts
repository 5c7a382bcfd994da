const LAPSES_AFTER_MS = 6000;

/** What is too grave for one press: it is done by a second one within six seconds, and only to the very same thing. */
export class SecondPress {
  #armedFor: string | null = null;
  #lapse: ReturnType<typeof setTimeout> | undefined;
  readonly #changed: () => void;

  /** `changed` repaints the button. */
  constructor(changed: () => void) {
    this.#changed = changed;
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
    this.#lapse = setTimeout(() => this.disarm(), LAPSES_AFTER_MS);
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
