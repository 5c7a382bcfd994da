import { call, codeOf, messageOf } from '../../kit/call.ts';
import { $, onPress } from '../../kit/elements.ts';
import { nothingWrong } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { fetchTheRest, syncNow } from '../fetching/get-mail.ts';
import { closeThePasswordBox, openThePasswordBox, passwordFor } from '../rail/mailbox-alert.ts';
import { paintAccounts } from '../rail/mailboxes.ts';
import { refusedSaid, rejectedPassword } from '../refused-sign-in.ts';
import { type SignInProvider, signingInWith } from '../signing-in.ts';
import { accountId, accounts, setAccounts, unified } from '../state.ts';
import { signInAgain, stopSigningIn } from './provider-sign-in.ts';

async function savePassword(): Promise<void> {
  const id = passwordFor;
  const box = $('mailbox-alert-pass', HTMLInputElement);
  const password = box.value;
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
    if (passwordFor !== id) return;
    sayShort(line, messageOf(failure));
    // The next one typed takes its place, unless the person is typing somewhere else by now.
    const typedInto = document.querySelector(':read-write:focus');
    if (typedInto === null || typedInto === box) box.select();
    // In a low window the notices scroll.
    line.scrollIntoView({ block: 'nearest' });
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

onPress($('mailbox-alert-fix'), () => {
  const { account, email, signin } = $('mailbox-alert').dataset;
  const id = Number(account);
  if (signin === 'google' || signin === 'microsoft') void signInAgainFromBanner(id, signin);
  else openThePasswordBox(id, email);
});

$('mailbox-alert-form').addEventListener('submit', (event) => {
  event.preventDefault();
  void savePassword();
});

onPress($('mailbox-alert-cancel'), closeThePasswordBox);
