import { call, codeOf, messageOf } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { said, sayShort } from '../../kit/notices.ts';
import { askToBeTheEmailApp } from '../email-app.ts';
import { fetchTheRest, syncNow } from '../fetching/get-mail.ts';
import { paintEmpty } from '../list/empty.ts';
import { refreshList } from '../list/refresh.ts';
import { paintAccounts } from '../rail/mailboxes.ts';
import { finishSigningIn, type SignInProvider, signingInWith } from '../signing-in.ts';
import { accountId, addressOfMailbox, setAccounts } from '../state.ts';
import { switchAccount } from '../switch-mailbox.ts';
import { blockedProvider, fitToAddress, forgetGuess, googleProvider, microsoftProvider, setAdding } from './guess.ts';
import { passShape, passwordShape } from './password-shape.ts';
import { addOnProvidersPage, stopSigningIn } from './provider-sign-in.ts';

/** A wrong or missing server is mended in its own boxes. */
const SERVER_NOT_REACHED = ['HOST_NOT_FOUND', 'CONNECTION_REFUSED', 'NO_HOST'];

const typedInto = (id: string): string => $(id, HTMLInputElement).value.trim();

/** Counts the openings of the form: an answer can come when another mailbox is being typed into it. */
let formsOpened = 0;

async function connect(): Promise<void> {
  if (signingInWith) return stopSigningIn();
  if ($('btn-connect', HTMLButtonElement).disabled) return;
  const form = formsOpened;
  const isStillHere = (): boolean => form === formsOpened;
  const isOnScreen = (): boolean => isStillHere() && !$('setup').hidden;
  const email = typedInto('in-email');
  setAdding(true);
  $('setup-error').hidden = true;
  try {
    $('setup-status').textContent = 'Checking those details with your mail server…';
    await fitToAddress();
    if (blockedProvider || !isStillHere()) return;
    const provider = microsoftProvider ? 'microsoft' : googleProvider ? 'google' : null;
    const { id } = await (provider ? addBySigningIn(provider) : addByPassword());
    setAccounts(await call(vtr.mailboxes()));
    if (isOnScreen()) await showNewMailbox(id);
    else await addQuietly(id);
  } catch (failure) {
    if (isOnScreen()) sayWhyNot(failure);
    else wentWrong(`${email} could not be added.`, failure);
  } finally {
    if (isStillHere()) {
      $('setup-status').textContent = '';
      setAdding(false);
    }
  }
}

function sayWhyNot(failure: unknown): void {
  sayShort($('setup-error'), messageOf(failure));
  $('setup-error').hidden = false;
  if (SERVER_NOT_REACHED.includes(codeOf(failure))) $('advanced', HTMLDetailsElement).open = true;
  $('setup-error').scrollIntoView({ block: 'nearest' });
}

function addByPassword() {
  const encryption = $('in-tls', HTMLSelectElement).value;
  return call(
    vtr.addMailbox({
      email: typedInto('in-email'),
      password: passwordShape($('in-pass', HTMLInputElement).value, passShape).value,
      host: typedInto('in-host'),
      port: Number(typedInto('in-port')),
      tls: encryption === 'tls' || encryption === 'starttls' ? encryption : '',
      user: typedInto('in-user'),
      smtpHost: typedInto('in-smtp-host'),
      smtpPort: Number(typedInto('in-smtp-port')),
    }),
  );
}

function addBySigningIn(provider: SignInProvider) {
  $('setup-status').textContent = finishSigningIn(provider);
  return addOnProvidersPage(provider, typedInto('in-email'));
}

async function showNewMailbox(id: number): Promise<void> {
  $('in-pass', HTMLInputElement).value = '';
  $('setup').hidden = true;
  $('mail').hidden = false;
  await switchAccount(id);
  paintEmpty('Fetching your mail…');
  void syncNow().then(refreshList, () => {});
  void askToBeTheEmailApp();
}

/** The person went back to their mail, or on to the next mailbox, and stays there. */
async function addQuietly(id: number): Promise<void> {
  $('setup-back').hidden = false;
  if (accountId === null) await switchAccount(id);
  else paintAccounts();
  said(`${addressOfMailbox(id)} was added.`);
  void fetchTheRest([id]);
}

/** Opens the form as new: nothing of an earlier mailbox may be sent with the next one. */
export function openSetup(): void {
  formsOpened += 1;
  setAdding(false);
  $('setup-status').textContent = '';
  for (const id of ['in-email', 'in-pass', 'in-smtp-host', 'in-smtp-port', 'in-user'])
    $(id, HTMLInputElement).value = '';
  $('in-tls', HTMLSelectElement).value = '';
  $('advanced', HTMLDetailsElement).open = false;
  $('setup-error').hidden = true;
  forgetGuess();
  $('setup').hidden = false;
  $('in-email').focus();
}

$('btn-connect').addEventListener('click', () => void connect());
$('setup').addEventListener('keydown', ({ key, target }) => {
  if (key !== 'Enter' || !(target instanceof HTMLInputElement)) return;
  const password = $('in-pass', HTMLInputElement);
  const isAsked = password.value === '' && password.offsetHeight > 0;
  if (isAsked && target !== password) password.focus();
  else void connect();
});
