import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { $ } from '../../kit/elements.ts';
import { refusedSaid, rejectedPassword } from '../refused-sign-in.ts';
import { finishSigningIn, providerName, signingInWith } from '../signing-in.ts';
import { accounts } from '../state.ts';

const STAY = 'our messages stay where they are.';

/** The mailbox whose password is being typed. The alert can be repainted for another one meanwhile. */
export let passwordFor: number | null = null;

/** Says which mailboxes cannot be fetched and offers the fix. */
export function paintMailboxAlert(): void {
  const broken = accounts.filter(({ id, hasPassword }) => !hasPassword || rejectedPassword.has(id));
  const [first] = broken;
  const alert = $('mailbox-alert');
  alert.hidden = !first;
  if (!first || (passwordFor !== null && !broken.some(({ id }) => id === passwordFor))) closeThePasswordBox();
  if (!first) return;
  const one = broken.length === 1;
  $('mailbox-alert-text').textContent = one
    ? `${first.email} is not fetching mail`
    : `${broken.length} mailboxes are not fetching mail`;
  $('mailbox-alert-why').textContent = one
    ? reasonFor(first)
    : `${broken.map(({ email }) => email).join(', ')} — their passwords are not signing in.`;
  Object.assign(alert.dataset, { email: first.email, account: String(first.id), signin: first.signIn ?? '' });
  if (signingInWith && first.signIn) {
    $('mailbox-alert-text').textContent = finishSigningIn(signingInWith);
    $('mailbox-alert-fix').textContent = 'Stop waiting';
  } else $('mailbox-alert-fix').textContent = first.signIn ? 'Sign in again' : 'Enter the password';
}

function reasonFor({ id, hasPassword, signIn }: MailboxRecord): string {
  const provider = signIn && providerName(signIn);
  if (hasPassword) {
    const said = refusedSaid.get(id);
    if (said) return /messages stay where they are/i.test(said) ? said : `${said} Y${STAY}`;
    return provider
      ? `${provider} did not accept Mail's sign-in. Sign in again — y${STAY}`
      : `Its mail server would not accept the saved password. If it was changed recently, enter the new one — y${STAY}`;
  }
  return provider
    ? `Its ${provider} sign-in cannot be read on this computer — sign in again. Y${STAY}`
    : 'Its password cannot be read on this computer — either it was never kept here, or it was kept by a different user of it.';
}

export function openThePasswordBox(id: number, email: string | undefined): void {
  passwordFor = id;
  $('mailbox-alert-label').textContent = `Password for ${email || 'this mailbox'}`;
  $('mailbox-alert-said').hidden = true;
  $('mailbox-alert-form').hidden = false;
  $('mailbox-alert-fix').hidden = true;
  const box = $('mailbox-alert-pass', HTMLInputElement);
  box.value = '';
  box.focus();
}

export function closeThePasswordBox(): void {
  passwordFor = null;
  $('mailbox-alert-pass', HTMLInputElement).value = '';
  $('mailbox-alert-form').hidden = true;
  $('mailbox-alert-said').hidden = true;
  $('mailbox-alert-fix').hidden = false;
}
