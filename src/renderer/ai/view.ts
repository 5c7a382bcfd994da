/*
 * Paints the AI view and the pill in the bar from one question: which account is attached now. The
 * answer decides whether the buttons to connect or the one to disconnect are shown. Connecting
 * only starts here, and its result arrives later through the listener at the end, which paints
 * again or leaves a note. Nothing about the connection is kept in this module.
 */
import type { Capabilities } from '../../bridge/operations/ai.ts';
import { call, messageOf } from '../kit/call.ts';
import { $, iconButton, make } from '../kit/elements.ts';
import { exampleCards } from './examples.ts';

/**
 * The key does three jobs: it is sent when connecting, it is matched against the attached kind for
 * the pill, and it forms the button's id.
 */
const AI_PRODUCTS = [
  { key: 'tandrel', label: 'Connect a Tandrel account', name: 'Tandrel' },
  { key: 'brask', label: 'Connect a Brask workspace', name: 'Brask' },
] as const;

const CAN_DO = 'Summarise, Draft reply and What needs me today? are in your mail.';

/** Connecting happens in the browser, so what is connected is asked anew each time. */
export async function paintAi(): Promise<void> {
  // A failed call counts as nothing attached, so the view is still painted, with the buttons to
  // connect.
  const capabilities = await vtr.capabilities().catch(() => null);
  const attached = capabilities?.attached ?? null;
  paintTier(attached);
  $('ai-state').classList.toggle('on', attached !== null);
  $('ai-state').textContent = attached
    ? `Connected to this ${attached.kind === 'brask' ? 'Brask workspace' : 'Tandrel account'}. ${CAN_DO}`
    : 'Not switched on. This install is free, and nothing below is running.';
  $('ai-examples').replaceChildren(...exampleCards());
  // Replaces everything in this block, any note included, so a note has to be written after
  // painting.
  $('ai-cta').replaceChildren(...(attached ? disconnecting() : connecting()));
}

/** In the bar, whichever view is on screen. */
function paintTier(attached: Capabilities['attached']): void {
  // With nothing attached, or a kind that is not in the list, no product is found and the pill
  // says Free.
  const product = AI_PRODUCTS.find(({ key }) => key === attached?.kind);
  $('tier-pill').textContent = product ? `Connected · ${product.name}` : 'Free';
}

function disconnecting(): HTMLElement[] {
  const leave = iconButton('link', 'Disconnect this account', { cls: 'btn btn-quiet' });
  leave.id = 'ai-disconnect';
  leave.addEventListener('click', async () => {
    // Prevents a second press while the first is under way. Success needs no enabling, since
    // painting replaces this button, so only the failure branch does it.
    leave.disabled = true;
    try {
      await call(vtr.detach());
      await paintAi();
    } catch (failure) {
      leave.disabled = false;
      noteAi(messageOf(failure));
    }
  });
  return [
    leave,
    make(
      'p',
      'fine',
      'Disconnecting switches the paid features back off and forgets the permission this computer was given. Your mail stays on this computer either way, and you can connect the same account again whenever you like.',
    ),
  ];
}

function connecting(): HTMLElement[] {
  const buttons = AI_PRODUCTS.map(({ key, label }) => {
    const button = iconButton('link', label, { cls: 'btn' });
    button.id = `ai-connect-${key}`;
    button.dataset.product = key;
    button.addEventListener('click', () => startAiConnect(key));
    return button;
  });
  return [
    make('div', 'button-row', ...buttons),
    make(
      'p',
      'fine',
      'You sign in on our website in your browser, press Approve, and this app receives permission. Your password is never typed into this app and never stored here.',
    ),
  ];
}

async function startAiConnect(product: string): Promise<void> {
  try {
    // Success here means only that the browser step has begun. The view stays as it is until the
    // attached event comes.
    await call(vtr.beginAttach(product));
    noteAi('Your browser is open. Sign in, approve the connection there, and this window will switch on by itself.');
  } catch (failure) {
    noteAi(messageOf(failure) || 'That did not open. Check your default browser and try again.');
  }
}

/** One line under the buttons. The next one replaces it, and drawing the view takes it away. */
function noteAi(words: string): void {
  $('ai-cta').querySelector('.ai-note')?.remove();
  const note = make('p', 'ai-note note-box', words);
  note.role = 'status';
  $('ai-cta').append(note);
}

// Registered once, when the module loads. Success does not use the result's details but asks for
// the capabilities again, while a failure keeps the buttons in place for another try.
vtr.onAttached((result) => {
  if (result.ok) void paintAi();
  else noteAi(result.reason || 'That connection could not be completed.');
});
