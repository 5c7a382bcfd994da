/*
 * Draws the list of mailboxes in the settings, with buttons to open one, change its servers or
 * remove it. paintMailboxes may be called often: it keeps the rows whose record has not changed,
 * so an unfolded server panel and the keyboard focus survive. Removing takes two presses; the
 * first tells what would be lost, and the second asks again and goes on only if that is still the
 * same.
 */
import type { MailboxRecord } from '../../../bridge/operations/mailboxes.ts';
import { call, messageOf } from '../../kit/call.ts';
import { $, make, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { inTwoPresses } from '../../kit/second-press.ts';
import { counted } from '../../kit/words.ts';
import { mail } from '../mail.ts';
import { closeSettings, flushSettings } from '../saving.ts';
import { serverPanel } from './servers.ts';

/** Each row with what it was drawn from: one that has not changed stays, with the server settings unfolded in it. */
const mailboxRows = new Map<number, { drawnFrom: string; element: HTMLElement }>();

export function paintMailboxes(): void {
  const inHand = mail().mailbox();
  const rows = mail()
    .mailboxes()
    .map((record) => {
      // Being in hand is part of the key because it decides whether the row has an Open button:
      // taking another mailbox redraws the two rows concerned and leaves the others.
      const drawnFrom = JSON.stringify([record, record.id === inHand]);
      const drawn = mailboxRows.get(record.id);
      if (drawn?.drawnFrom === drawnFrom) return drawn.element;
      const element = mailboxRow(record, record.id === inHand);
      mailboxRows.set(record.id, { drawnFrom, element });
      return element;
    });
  const list = $('set-mailboxes');
  if (rows.length === 0) list.replaceChildren(make('li', 'fine', 'No mailboxes yet.'));
  // Put in again, a row would lose the keyboard.
  else if (rows.length !== list.children.length || rows.some((row, place) => row !== list.children[place])) {
    list.replaceChildren(...rows);
  }
}

const FORGETS =
  'This deletes the copy on this computer and forgets the password. Your mail on the server is not touched.';

/** What no server holds, and is lost with the mailbox. Empty when there is nothing. */
async function goesWith(mailbox: number): Promise<string> {
  try {
    const [{ open }, entries] = await Promise.all([call(vtr.draftCounts(mailbox)), call(vtr.outbox(mailbox))]);
    // Anything not yet sent counts, whatever other state it is in.
    const unsent = entries.filter(({ state }) => state !== 'sent').length;
    // A count of 0 is falsy and drops out. 2 drafts and nothing unsent give only the drafts, with
    // 'go'; a sum of exactly 1 takes 'goes'.
    const lost = [open && counted(open, 'draft'), unsent && counted(unsent, 'unsent message')].filter(Boolean);
    return lost.length > 0 ? `${lost.join(' and ')} ${open + unsent === 1 ? 'goes' : 'go'} with it.` : '';
  } catch {
    // Not knowing must not read as nothing to lose. The words are the same each time, so if the
    // counts fail at both presses, forget still finds a match and can go on.
    return 'Its drafts and unsent messages go with it.';
  }
}

function mailboxRow(record: MailboxRecord, isInHand: boolean): HTMLElement {
  const { id, email } = record;
  const detail = make('div', 'fine');
  sayDetail(detail, record);

  // The panel hands back the changed record, and only the detail line is rewritten, so the panel
  // stays open.
  const panel = serverPanel(record, (changed) => sayDetail(detail, changed));
  const servers = textButton('Server settings');
  servers.ariaExpanded = 'false';
  servers.addEventListener('click', () => {
    panel.hidden = !panel.hidden;
    servers.ariaExpanded = String(!panel.hidden);
  });

  const remove = textButton('Remove');
  // What the first press told the user, kept for forget to compare with.
  let saidToGo = '';
  const ask = async (): Promise<void> => {
    sayShort(detail, FORGETS);
    saidToGo = await goesWith(id);
    if (saidToGo) detail.append(make('div', 'warn', saidToGo));
  };
  const forget = async (): Promise<void> => {
    remove.disabled = true;
    // If one draft was announced and a second has been written since, the sentences differ and
    // nothing is removed. The button is enabled before it is clicked, because a disabled one
    // ignores click().
    if ((await goesWith(id)) !== saidToGo) {
      // Written, queued or sent since the question.
      remove.disabled = false;
      return remove.click();
    }
    detail.textContent = 'Removing…';
    try {
      await mail().forgetMailbox(id);
    } catch (failure) {
      remove.disabled = false;
      sayShort(detail, messageOf(failure));
      return;
    }
    // Dropped only after the removal succeeded, so a failure leaves the row in use with its
    // message on it.
    mailboxRows.delete(id);
    if (mail().mailboxes().length === 0) $('settings').hidden = true;
    else paintMailboxes();
  };
  inTwoPresses(remove, forget, { onFirst: ask });

  const buttons = [servers, remove];
  if (!isInHand) buttons.unshift(openButton(id));
  for (const button of buttons) button.ariaDescription = email;
  const words = make('div', 'set-words', make('strong', '', email), detail);
  return make('li', '', make('div', 'set-row', words, make('div', 'button-row', ...buttons)), panel);
}

function openButton(id: number): HTMLButtonElement {
  const open = textButton('Open');
  open.addEventListener('click', async () => {
    // Closing is waited for, so it finishes while the former mailbox is still in hand.
    await closeSettings();
    await mail().takeInHand(id);
  });
  return open;
}

function sayDetail(detail: HTMLElement, { host, messages, hasPassword, passwordSessionOnly }: MailboxRecord): void {
  const server = host || 'no server set';
  const held = `${server} · ${counted(messages, 'message')} on this computer`;
  // Tested before hasPassword, so a password held only for the session is not shown as an ordinary
  // stored one.
  if (passwordSessionOnly) {
    sayShort(
      detail,
      `${held} · password kept for this session only — this computer will not let apps store it, so you will be asked again next time you open the app`,
      `${server} · password kept for this session only`,
    );
  } else if (hasPassword) detail.textContent = held;
  else sayShort(detail, 'We could not keep the password for this mailbox — add it again to fetch new mail.');
}

$('set-add').addEventListener('click', () => {
  // Saving is started but not waited for, so the card goes away at once.
  void flushSettings();
  $('settings').hidden = true;
  mail().addMailbox();
});
