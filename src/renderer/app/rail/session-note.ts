import { $ } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { accounts } from '../state.ts';

/** Mailboxes whose password is gone when the program closes. They work, so this is no alert. */
export function paintSessionNote(): void {
  const held = accounts.filter((mailbox) => mailbox.passwordSessionOnly);
  const [first] = held;
  $('session-note').hidden = !first;
  if (!first) return;
  const who = held.length === 1 ? `${first.email} is` : `${held.length} mailboxes are`;
  const why = 'this computer will not let apps store passwords, so you will be asked again next time you open Mail.';
  sayShort($('session-note'), `${who} signed in for this session only — ${why}`);
}
