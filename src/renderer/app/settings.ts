import { $ } from '../kit/elements.ts';
import { openSetup } from './setup/setup.ts';
import { accounts } from './state.ts';

export function openSettings(): void {
  $('settings').hidden = false;
  $('settings-close').focus();
}

export function closeSettings(): void {
  $('settings').hidden = true;
}

function addAnotherMailbox(): void {
  closeSettings();
  for (const id of ['mail', 'welcome']) $(id).hidden = true;
  $('setup-back').hidden = accounts.length === 0;
  openSetup();
}

function backToMail(): void {
  $('setup').hidden = true;
  $('mail').hidden = false;
}

$('btn-settings').addEventListener('click', openSettings);
$('settings-close').addEventListener('click', closeSettings);
$('set-add').addEventListener('click', addAnotherMailbox);
$('setup-back').addEventListener('click', backToMail);
