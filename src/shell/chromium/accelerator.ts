const MODIFIERS: Record<string, 'Ctrl' | 'Alt' | 'Shift'> = {
  commandorcontrol: 'Ctrl',
  cmdorctrl: 'Ctrl',
  control: 'Ctrl',
  ctrl: 'Ctrl',
  alt: 'Alt',
  shift: 'Shift',
};

/** Keys whose name in an accelerator is not the one a key event gives. */
const KEYS: Record<string, string> = {
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  plus: '+',
  space: 'Space',
  esc: 'Escape',
  return: 'Enter',
};

function split(accelerator: string): { modifiers: Set<string>; key: string } {
  const parts = accelerator.split('+');
  const key = parts.pop() ?? '';
  return { modifiers: new Set(parts.map((part) => MODIFIERS[part.toLowerCase()] ?? part)), key };
}

const join = (modifiers: Set<string>, key: string): string =>
  [...['Ctrl', 'Alt', 'Shift'].filter((modifier) => modifiers.has(modifier)), key].join('+');

/**
 * The chords that fire an accelerator. Signs have two: whether one needs Shift depends on the keyboard's layout. Plus is
 * also heard without Shift, as the "=" it shares a key with on most of them.
 */
export function chordsOf(accelerator: string): string[] {
  const { modifiers, key: written } = split(accelerator);
  const key = KEYS[written.toLowerCase()] ?? (written.length === 1 ? written.toUpperCase() : written);
  if (key.length > 1 || /[A-Z0-9]/.test(key)) return [join(modifiers, key)];
  const chords = [join(modifiers, key), join(new Set([...modifiers, 'Shift']), key)];
  return key === '+' ? [...chords, join(modifiers, '=')] : chords;
}

/** An accelerator as a menu shows it. */
export function shownKeys(accelerator: string): string {
  const { modifiers, key } = split(accelerator);
  return join(modifiers, key === 'Plus' ? '+' : key);
}
