import type { ProviderGuess } from '../../../bridge/operations/mailboxes.ts';
import { $, make, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { openComposer } from '../composer/composer.ts';
import { accounts } from '../state.ts';

/** The steps on screen as plain text, to copy or to send. */
let stepsText = '';

/** How to get in at this provider, step by step. Null when there is nothing to say. */
export function paintSteps(guess: ProviderGuess | null): void {
  const steps = guess?.steps ?? [];
  $('steps-list').replaceChildren();
  $('steps-note').textContent = '';
  $('provider-steps').hidden = steps.length === 0;
  $('steps-mail').hidden = accounts.length === 0;
  const lines = [`Setting up ${guess?.label || 'your mailbox'} in Mail:`];
  for (const [index, { text, link, button = 'Open' }] of steps.entries()) {
    const item = make('li', '', text);
    lines.push(`${index + 1}. ${text}`);
    if (link) {
      const open = textButton(button);
      open.title = link;
      open.addEventListener('click', () => void vtr.openLink(link).catch(() => {}));
      item.append(' ', open);
      lines.push(`   ${link}`);
    }
    $('steps-list').append(item);
  }
  stepsText = steps.length > 0 ? lines.join('\n') : '';
}

$('steps-copy').addEventListener('click', () => {
  vtr.copyText(stepsText).catch(() => {});
  $('steps-note').textContent = 'Copied.';
});

$('steps-mail').addEventListener('click', () => {
  const address = $('in-email', HTMLInputElement).value.trim();
  $('setup').hidden = true;
  $('mail').hidden = false;
  openComposer({ to: address.includes('@') ? address : '', subject: 'Your app password steps', text: stepsText });
  sayShort($('sync-line'), 'When it is sent, add the mailbox again from Settings.');
});
