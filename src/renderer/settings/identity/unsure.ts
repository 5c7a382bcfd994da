/*
 * Asks the person to settle messages whose sending ended in doubt. The outbox is read, its entries
 * in state unknown become rows, and each row offers three answers. An answer goes to the main
 * process; then either the list is drawn again or the row says that the message is in drafts.
 */
import type { OutboxRow } from '@veltrane/desktop-core/records';
import { call, messageOf } from '../../kit/call.ts';
import { $, make, onPress, textButton } from '../../kit/elements.ts';
import { IN_DRAFTS } from '../../kit/words.ts';
import { mail } from '../mail.ts';

const FOUND = [
  ['It was there', 'sent'],
  ['It was not — send it', 'resend'],
  ['Do not send it', 'discard'],
] as const;

/** Messages of the mailbox in hand that may or may not have gone. */
export async function refreshUnsure(): Promise<void> {
  const mailbox = mail().mailbox();
  const entries = mailbox === null ? [] : await call(vtr.outbox(mailbox));
  // Another mailbox may have been picked while the outbox was read. These rows would then stand
  // under the wrong one.
  if (mailbox !== mail().mailbox()) return;
  const rows = entries.filter(({ state }) => state === 'unknown').map(unsureRow);
  $('set-unsure').replaceChildren(...rows);
  $('set-unsure-block').hidden = rows.length === 0;
}

function unsureRow({ account_id, id, subject, to_addrs }: OutboxRow): HTMLElement {
  const line = make('p', '', `${subject || '(no subject)'} — to ${to_addrs}`);
  const buttons = FOUND.map(([label, outcome]) => {
    const button = textButton(label);
    onPress(button, async () => {
      // All three are shut while one answer is on its way, so a message cannot be given two
      // answers at once.
      for (const each of buttons) each.disabled = true;
      try {
        const { inDrafts } = await call(vtr.resolveUnknown(account_id, id, outcome));
        if (inDrafts) {
          line.textContent = `${subject || '(no subject)'} — ${IN_DRAFTS}`;
          // This row is not redrawn, so that the person can read where the message went. Without
          // its buttons it cannot be answered again.
          deeds.remove();
        } else await refreshUnsure();
        await mail().refreshOutbox();
      } catch (failure) {
        line.textContent = messageOf(failure);
        for (const each of buttons) each.disabled = false;
      }
    });
    return button;
  });
  const deeds = make('div', 'button-row', ...buttons);
  return make('li', '', line, deeds);
}
