import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { call } from '../../kit/call.ts';
import { $ } from '../../kit/elements.ts';
import { mail, mailboxAddress } from '../mail.ts';
import { savesItself } from '../saving.ts';

/** Whose name stands in the box. It is saved to that mailbox, whichever is in hand by then. */
let nameOf: number | null = null;

const fromNameBox = $('from-name', HTMLInputElement);
const nameControls = savesItself(['from-name'], saveFromName);

export function paintName({ id, email, identities }: MailboxRecord): void {
  if (nameControls.isEdited) return;
  nameOf = id;
  $('name-for').textContent = `Send as, from ${email}`;
  fromNameBox.value = identities.find(({ own }) => own)?.name ?? '';
  paintFromPreview();
}

/** As it will stand in the message: a name with a comma is quoted. */
function paintFromPreview(): void {
  const address = mailboxAddress(nameOf);
  $('from-preview').textContent = address
    ? `They will see: ${VTR_ADDRESSES.fromHeader(address, fromNameBox.value.trim())}`
    : '';
}

async function saveFromName(): Promise<undefined> {
  const mailbox = nameOf;
  // It may have been removed meanwhile.
  if (mailbox === null || !mailboxAddress(mailbox)) return;
  const { name } = await call(vtr.setDisplayName(mailbox, fromNameBox.value));
  // The main process tidies what it stores. What was typed since stays.
  if (mailbox === nameOf && !nameControls.isEdited) {
    fromNameBox.value = name;
    paintFromPreview();
    $('from-name-note').textContent = name ? '' : 'Cleared — your messages will show just your address.';
  }
  await mail().refreshMailboxes();
}

fromNameBox.addEventListener('input', paintFromPreview);
