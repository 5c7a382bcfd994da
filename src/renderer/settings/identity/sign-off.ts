import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { mailboxAddress } from '../mail.ts';
import { savesItself } from '../saving.ts';
import { refreshAliases } from './send-as.ts';

/** Whose sign-off stands in the box. It is saved to that mailbox, whichever is in hand by then. */
let signOffOf: number | null = null;

const signOffBox = $('sig-text', HTMLTextAreaElement);
const signOffControls = savesItself(['sig-text'], saveSignature);

export function paintSignOff({ id, email, identities }: MailboxRecord): void {
  if (signOffControls.isEdited) return;
  signOffOf = id;
  $('sig-for').textContent = `Sign-off for ${email}`;
  signOffBox.value = identities.find(({ own }) => own)?.signature ?? '';
}

async function saveSignature(): Promise<undefined> {
  const mailbox = signOffOf;
  // It may have been removed meanwhile.
  if (mailbox === null || !mailboxAddress(mailbox)) return;
  const { length } = await call(vtr.setSignature(mailbox, signOffBox.value));
  $('sig-note').textContent = length > 0 ? '' : 'Cleared — nothing will be added.';
  // Other addresses of the mailbox may sign off with the same words.
  await refreshAliases();
}
