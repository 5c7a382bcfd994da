import type { MailboxRecord } from '../../../main/ipc/operations/mailboxes.ts';
import { call, codeOf, messageOf } from '../call.ts';
import { $ } from '../elements.ts';
import { nothingWrong } from '../failure.ts';
import { refusedSaid, rejectedPassword } from '../refused-sign-in.ts';
import {
  finishSigningIn,
  providerName,
  type SignInProvider,
  signInAgain,
  signingInWith,
  stopSigningIn,
} from '../setup/provider-sign-in.ts';
import { accountId, accounts, setAccounts, unified } from '../state.ts';
import { fetchTheRest, syncNow } from './get-mail.ts';
import { paintAccounts } from './mailboxes.ts';

const STAY = 'our messages stay where they are.';

/** The mailbox whose password is being typed. The alert can be repainted for another one meanwhile. */
let passwordFor: number | null = null;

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
    : 'Its password cannot be read on this computer — either it was never kept here, or it was kept by a different Windows user.';
}

function openThePasswordBox(id: number, email: string | undefined): void {
  passwordFor = id;
  $('mailbox-alert-label').textContent = `Password for ${email || 'this mailbox'}`;
  $('mailbox-alert-said').hidden = true;
  $('mailbox-alert-form').hidden = false;
  $('mailbox-alert-fix').hidden = true;
  const box = $('mailbox-alert-pass', HTMLInputElement);
  box.value = '';
  box.focus();
}

function closeThePasswordBox(): void {
  passwordFor = null;
  $('mailbox-alert-pass', HTMLInputElement).value = '';
  $('mailbox-alert-form').hidden = true;
  $('mailbox-alert-said').hidden = true;
  $('mailbox-alert-fix').hidden = false;
}

async function savePassword(): Promise<void> {
  const id = passwordFor;
  const password = $('mailbox-alert-pass', HTMLInputElement).value;
  const line = $('mailbox-alert-said');
  const save = $('mailbox-alert-save', HTMLButtonElement);
  if (id === null || save.disabled) return;
  line.hidden = false;
  if (!password) {
    line.textContent = 'Please enter the password.';
    return;
  }
  save.disabled = true;
  line.textContent = 'Signing in…';
  try {
    await call(vtr.changePassword(id, password));
    if (passwordFor === id) closeThePasswordBox();
    await itWorksAgain(id);
  } catch (failure) {
    if (passwordFor === id) line.textContent = messageOf(failure);
  } finally {
    save.disabled = false;
  }
}

async function signInAgainFromBanner(id: number, provider: SignInProvider): Promise<void> {
  if (signingInWith) return stopSigningIn();
  try {
    await signInAgain(provider, id);
    await itWorksAgain(id);
  } catch (failure) {
    // The person stopped it.
    if (['MS_CANCELLED', 'G_CANCELLED'].includes(codeOf(failure))) return;
    if ($('mailbox-alert').dataset.account === String(id)) $('mailbox-alert-why').textContent = messageOf(failure);
  }
}

async function itWorksAgain(id: number): Promise<void> {
  rejectedPassword.delete(id);
  refusedSaid.delete(id);
  setAccounts(await call(vtr.mailboxes()).catch(() => accounts));
  paintAccounts();
  if (!unified() && id !== accountId) return fetchTheRest([id]);
  nothingWrong();
  void syncNow();
}

$('mailbox-alert-fix').addEventListener('click', () => {
  const { account, email, signin } = $('mailbox-alert').dataset;
  const id = Number(account);
  if (signin === 'google' || signin === 'microsoft') void signInAgainFromBanner(id, signin);
  else openThePasswordBox(id, email);
});
$('mailbox-alert-form').addEventListener('submit', (event) => {
  event.preventDefault();
  void savePassword();
});
$('mailbox-alert-cancel').addEventListener('click', closeThePasswordBox);
