import { $ } from '../../kit/elements.ts';
import { mail, mailboxRecord } from '../mail.ts';
import { paintMailboxes } from './mailboxes.ts';
import { paintName } from './name.ts';
import { paintSavedReplies } from './saved-replies.ts';
import { paintAliases } from './send-as.ts';
import { paintSignOff } from './sign-off.ts';
import { refreshUnsure } from './unsure.ts';

/** What the page knows is shown at once: nobody types into a box that is still to be filled. */
export async function fillIdentity(): Promise<void> {
  for (const line of ['from-name-note', 'alias-note', 'sig-note', 'saved-note']) $(line).replaceChildren();
  paintIdentity();
  await Promise.all([mail().refreshMailboxes().then(paintIdentity), paintSavedReplies(), refreshUnsure()]);
}

function paintIdentity(): void {
  const record = mailboxRecord(mail().mailbox());
  if (record) {
    paintName(record);
    paintSignOff(record);
    paintAliases(record);
  }
  paintMailboxes();
}
