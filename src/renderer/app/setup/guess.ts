import type { ProviderGuess } from '../../../bridge/operations/mailboxes.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { signingInWith } from '../signing-in.ts';
import { setPassShape } from './password-shape.ts';
import { paintSteps } from './steps.ts';

/** No password can work for the typed address, and nothing else can be done now. */
export let blockedProvider = false;
/** The typed address signs in on the provider's own page. */
export let microsoftProvider = false;
export let googleProvider = false;

/** What the last guess was for, and what it put into the server boxes. */
let guessed: { address: string; host: string; port: string } | null = null;
/** The newest question, until it is answered. */
let asking: { address: string; answered: Promise<void> } | null = null;

const typedAddress = (): string => $('in-email', HTMLInputElement).value.trim();

/** Asks what the typed address needs, and paints the screen for it. */
export function refreshGuess(): Promise<void> {
  const address = typedAddress();
  if (!address.includes('@')) {
    $('provider-note').hidden = true;
    return Promise.resolve();
  }
  if (asking?.address !== address) {
    const question = { address, answered: askProvider(address) };
    asking = question;
    const over = (): void => {
      if (asking === question) asking = null;
    };
    question.answered.then(over, over);
  }
  return asking?.answered ?? Promise.resolve();
}

/** The screen fits the typed address: nothing may be sent to the server of an earlier one. */
export async function fitToAddress(): Promise<void> {
  if (guessed?.address !== typedAddress()) await refreshGuess();
}

/** The screen as it is before an address is typed. */
export function forgetGuess(): void {
  guessed = null;
  paintGuess('', { host: '', port: 993, label: '', note: '', blocked: false, guessed: true });
}

async function askProvider(address: string): Promise<void> {
  const guess = await call(vtr.guessSettings(address));
  if (typedAddress() === address) paintGuess(address, guess);
}

function paintGuess(address: string, guess: ProviderGuess): void {
  const { blocked, soon = false, microsoft = false, google = false } = guess;
  fillServers(address, guess);
  paintProviderNote(guess);
  blockedProvider = blocked;
  microsoftProvider = microsoft;
  googleProvider = google;
  // No password can be typed where none can work.
  const noPassword = microsoft || google || soon;
  const password = $('in-pass').closest('label');
  if (password) password.hidden = noPassword;
  $('advanced').hidden = noPassword;
  if (address && !guess.host) $('advanced', HTMLDetailsElement).open = true;
  paintConnect();
  paintSteps(blocked ? null : guess);
  setPassShape(blocked ? null : (guess.shape ?? null));
}

/** What was typed by hand stays, unless it was for another address. */
function fillServers(address: string, { host, port }: ProviderGuess): void {
  const [hostBox, portBox] = [$('in-host', HTMLInputElement), $('in-port', HTMLInputElement)];
  const untouched = hostBox.value === guessed?.host && portBox.value === guessed.port;
  if (address !== guessed?.address || untouched) {
    hostBox.value = host;
    portBox.value = String(port || 993);
    guessed = { address, host, port: portBox.value };
  }
}

function paintProviderNote(guess: ProviderGuess): void {
  const box = $('provider-note');
  box.hidden = !guess.note;
  box.className = guess.blocked && !guess.soon ? 'note-box note-blocked' : 'note-box';
  if (guess.note) sayShort(box, guess.note, noteLine(guess));
}

/** Null: the note's own first words will do. */
function noteLine({ note, label, soon, blocked, microsoft, google }: ProviderGuess): string | null {
  const provider = label || 'This provider';
  if (soon) return `${provider} is coming soon.`;
  if (blocked) return 'Microsoft no longer lets mail apps sign in with a password.';
  if (microsoft) return "Sign in on Microsoft's page — Mail never sees the password.";
  if (google) return "Sign in on Google's page — Mail never sees the password.";
  return /app[ -](?:specific[ -])?password/i.test(note)
    ? `${provider} needs an app password, not your normal one.`
    : null;
}

let isAdding = false;

export function setAdding(on: boolean): void {
  isAdding = on;
  paintConnect();
}

/** The one button: its words, its look, and whether it can be pressed. */
export function paintConnect(): void {
  const button = $('btn-connect', HTMLButtonElement);
  button.textContent = connectWords();
  button.dataset.brand = googleProvider && !microsoftProvider && !signingInWith ? 'google' : '';
  button.disabled = !signingInWith && (blockedProvider || isAdding);
}

function connectWords(): string {
  if (signingInWith) return 'Stop waiting';
  if (microsoftProvider) return 'Sign in with Microsoft';
  return googleProvider ? 'Sign in with Google' : 'Connect';
}

for (const event of ['change', 'blur']) {
  $('in-email').addEventListener(event, () => void refreshGuess().catch(() => {}));
}
