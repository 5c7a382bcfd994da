/*
 * Builds the folded panel in which a mailbox's servers are changed. The boxes are filled once from
 * the record, and one button sends all of them to be tested and stored together. If that works,
 * the mailboxes are read again and the caller gets the changed record; if not, the reason stands
 * in the note and the boxes keep what was typed.
 */
import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { call, messageOf } from '../../kit/call.ts';
import { make, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { mail, mailboxRecord } from '../mail.ts';

const IMAP_PORT = 993;
const SUBMISSION_PORT = 587;

/** A mailbox's servers, folded up. Nothing is saved that did not connect. */
export function serverPanel(record: MailboxRecord, saved: (changed: MailboxRecord) => void): HTMLElement {
  const { id, email, host, port, user, smtpHost, smtpPort, guessedSmtpHost, guessedSmtpPort } = record;
  // A guess stands behind the box, never in it: saved, it would be worked out no more.
  const worked = guessedSmtpHost ? `${guessedSmtpHost} (worked out)` : 'Worked out';
  const incoming = serverBox(host ?? '');
  // A port of 0 counts as not set, so the box shows 993.
  const incomingPort = portBox(port || IMAP_PORT);
  const outgoing = serverBox(smtpHost ?? '', worked);
  // Without a stored port the box stays empty and the guess, or else 587, shows faintly behind it.
  const outgoingPort = portBox(smtpPort ?? '', guessedSmtpPort ?? SUBMISSION_PORT);
  const login = serverBox(user ?? '', email);
  const test = textButton('Test and save', 'btn btn-sm');
  const note = make('div', 'fine');
  // Screen readers announce changes to an element with this role.
  note.role = 'status';

  test.addEventListener('click', async () => {
    test.disabled = true;
    note.className = 'fine';
    note.textContent = 'Checking these with your mail server…';
    // Read at the press, so edits made during the test are not part of it. An empty port box gives
    // Number(''), which is 0: an outgoing port left to be worked out is sent as 0, not as the
    // number behind the box.
    const settings = {
      host: incoming.value,
      port: Number(incomingPort.value),
      user: login.value,
      smtpHost: outgoing.value,
      smtpPort: Number(outgoingPort.value),
    };
    try {
      await call(vtr.updateServers(id, settings));
      note.textContent = 'Saved. These settings connected.';
      await mail().refreshMailboxes();
      // Looked up only after the refresh, since the record from before it still has the old
      // servers. If the mailbox has gone meanwhile, the caller is not told.
      const changed = mailboxRecord(id);
      if (changed) saved(changed);
    } catch (failure) {
      note.className = 'err-box';
      sayShort(note, `${messageOf(failure)} Nothing was changed.`);
    } finally {
      test.disabled = false;
    }
  });

  const fields = make(
    'div',
    'server-fields',
    field('Incoming server', incoming),
    field('Port', incomingPort),
    field('Outgoing server', outgoing),
    field('Port', outgoingPort),
    field('Login name', login, 'field wide'),
  );
  const panel = make('div', 'server-panel', fields, test, note);
  // It starts folded; whoever asked for the panel shows it.
  panel.hidden = true;
  return panel;
}

const field = (label: string, box: HTMLInputElement, cls = 'field'): HTMLElement => make('label', cls, label, box);

function serverBox(value: string, placeholder = ''): HTMLInputElement {
  const box = make('input');
  Object.assign(box, { type: 'text', value, placeholder, spellcheck: false, autocomplete: 'off' });
  return box;
}

function portBox(value: number | string, usual = IMAP_PORT): HTMLInputElement {
  const box = serverBox(String(value), String(usual));
  Object.assign(box, { type: 'number', min: '1', max: '65535' });
  return box;
}
