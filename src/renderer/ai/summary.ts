/*
 * Puts a card at the top of the reader, asks for the conversation's summary and fills the card
 * with what comes back.
 */
import { $ } from '../kit/elements.ts';
import { type Conversation, neighbours } from '../kit/neighbours.ts';
import { aiCard } from './card.ts';

/** Opening another conversation takes the card away, and the answer with it. */
export async function summariseInReader(
  { threadId, accountId }: Conversation,
  button: HTMLButtonElement,
): Promise<void> {
  const mailbox = accountId ?? neighbours.mail?.mailbox();
  if (!mailbox) return;
  const reader = $('reader');
  // A second summary replaces the first instead of stacking above it.
  reader.querySelector('.ai-answer')?.remove();
  const card = aiCard('Summary');
  const head = reader.querySelector('.read-head');
  if (head) head.after(card.element);
  else reader.prepend(card.element);
  // Reading begins further down.
  reader.scrollTop = 0;
  button.disabled = true;
  // A failed call becomes null, for which the card shows its own message, and the button is
  // enabled again either way.
  const answer = await vtr.aiSummarise(mailbox, threadId).catch(() => null);
  button.disabled = false;
  card.fill(answer);
}
