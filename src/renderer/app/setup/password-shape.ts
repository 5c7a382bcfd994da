import type { ProviderGuess } from '../../../bridge/operations/mailboxes.ts';
import { $ } from '../../kit/elements.ts';
import { counted } from '../../kit/words.ts';

export type PasswordShape = NonNullable<ProviderGuess['shape']>;

/** How the provider's app passwords look, when it has such passwords. */
export let passShape: PasswordShape | null = null;

interface Judgement {
  /** What is sent. The check only warns: the server has the last word. */
  value: string;
  line: string;
  ok: boolean;
  /** Still too short to be judged while it is being typed. */
  short?: boolean;
}

export function passwordShape(typed: string, shape: PasswordShape | null): Judgement {
  if (!shape || typed === '') return { value: typed, line: '', ok: true };
  return shape === 'apple' ? fourGroups(typed) : sixteenLetters(typed);
}

function sixteenLetters(typed: string): Judgement {
  const letters = typed.replace(/\s/g, '');
  if (/^[a-z]{16}$/i.test(letters)) {
    const line = letters === typed ? '16 letters — the right shape.' : 'Spaces taken out — 16 letters.';
    return { value: letters, line, ok: true };
  }
  const line = `An app password is 16 letters, no spaces. This is ${counted(letters.length, 'character')}.`;
  return { value: typed, line, ok: false, short: letters.length < 16 };
}

function fourGroups(typed: string): Judgement {
  const value = typed.trim();
  if (/^[a-z]{4}(?:-[a-z]{4}){3}$/i.test(value)) return { value, line: 'The right shape.', ok: true };
  const line = 'An app-specific password looks like abcd-efgh-ijkl-mnop.';
  return { value: typed, line, ok: false, short: value.length < 19 };
}

export function setPassShape(shape: PasswordShape | null): void {
  // Leaving the address box asks again, and what was said of a password pasted meanwhile stands.
  if (shape === passShape && !$('pass-shape').hidden) return;
  passShape = shape;
  checkPassShape(false);
}

/** `done` after a paste and on leaving the box: a password still being typed is not yet wrong. */
function checkPassShape(done: boolean): void {
  const line = $('pass-shape');
  const box = $('in-pass', HTMLInputElement);
  const judged = passwordShape(box.value, passShape);
  if (judged.value !== box.value) box.value = judged.value;
  line.className = 'fine pass-shape';
  if (box.value === '') {
    line.textContent =
      passShape === 'apple' ? 'Looks like abcd-efgh-ijkl-mnop.' : 'An app password: 16 letters, no spaces.';
  } else {
    line.classList.add(judged.ok ? 'ok' : 'warn');
    line.textContent = judged.short && !done ? '' : judged.line;
  }
  line.hidden = passShape === null || line.textContent === '';
}

$('in-pass').addEventListener('input', (event) =>
  checkPassShape(event instanceof InputEvent && event.inputType === 'insertFromPaste'),
);
$('in-pass').addEventListener('change', () => checkPassShape(true));
