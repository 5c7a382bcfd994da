import { $, make, textButton } from './elements.ts';

// Questions are asked in place, never in a dialog box: in the composer's own line while it is open, else in the bar at
// the foot of the window.

/** Puts the open question away; whoever asked it hears null. */
let withdraw: (() => void) | null = null;

/** The line it stands in is needed for something else, or what it asks about has gone. */
export const withdrawQuestion = (): void => withdraw?.();

let isYesOrNo = false;

/** The person looks at something else now, and would take "this conversation" for that. Words being typed stay. */
export function withdrawYesOrNo(): void {
  if (isYesOrNo) withdraw?.();
}

/** Shows a question until it is answered. A newer question answers the older with null. */
function ask<Answer>(host: HTMLElement, build: (answer: (given: Answer) => void) => Element[]): Promise<Answer | null> {
  withdraw?.();
  const before = document.activeElement;
  return new Promise((resolve) => {
    const settle = (given: Answer | null): void => {
      removeEventListener('keydown', onEscape, true);
      withdraw = null;
      isYesOrNo = false;
      if (host.contains(document.activeElement) && before instanceof HTMLElement) before.focus({ preventScroll: true });
      host.replaceChildren();
      host.hidden = true;
      resolve(given);
    };
    // Taken before every other key handler: the page's own Escape closes the card behind the question.
    const onEscape = (event: KeyboardEvent): void => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      settle(null);
    };
    addEventListener('keydown', onEscape, true);
    withdraw = () => settle(null);
    host.replaceChildren(...build(settle));
    host.hidden = false;
  });
}

function cancelButton(): HTMLButtonElement {
  const cancel = textButton('Cancel');
  cancel.addEventListener('click', () => withdraw?.());
  return cancel;
}

/** A typed line, trimmed. Null when it was cancelled or left empty. */
export async function promptFor(
  label: string,
  placeholder = '',
  { ok = 'Add', value = '' }: { ok?: string; value?: string } = {},
): Promise<string | null> {
  const writing = !$('composer').hidden;
  const field = make('input', 'inline-field');
  Object.assign(field, { type: 'text', value, placeholder, ariaLabel: label });
  const typed = ask<string>($(writing ? 'composer-error' : 'ask-bar'), (answer) => {
    const give = (): void => answer(field.value.trim());
    const button = textButton(ok, 'btn btn-sm');
    button.addEventListener('click', give);
    field.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return;
      // With Ctrl it would send the message behind the question.
      event.preventDefault();
      event.stopPropagation();
      give();
    });
    // In the composer, the composer itself is the way out.
    return [make('span', 'ask-label', `${label}: `), field, button, ...(writing ? [] : [cancelButton()])];
  });
  field.focus();
  field.select();
  return (await typed) || null;
}

/** True only when the named button was pressed. Enter alone never says yes. */
export async function confirmFor(question: string, yes: string): Promise<boolean> {
  const cancel = cancelButton();
  const answered = ask<true>($('ask-bar'), (answer) => {
    const button = textButton(yes, 'btn btn-sm btn-danger');
    button.addEventListener('click', () => answer(true));
    return [make('span', 'ask-label', question), button, cancel];
  });
  cancel.focus();
  isYesOrNo = true;
  return (await answered) === true;
}
