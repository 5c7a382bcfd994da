import { $ } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { accounts } from '../state.ts';
import { openSetup } from './setup.ts';

/** Shows the form in place of every view. */
export function addAnotherMailbox(): void {
  // The way back leads to the mail.
  void neighbours.calendar?.showView('mail');
  for (const id of ['mail', 'welcome']) $(id).hidden = true;
  $('setup-back').hidden = accounts.length === 0;
  openSetup();
}

$('setup-back').addEventListener('click', () => {
  $('setup').hidden = true;
  $('mail').hidden = false;
});
