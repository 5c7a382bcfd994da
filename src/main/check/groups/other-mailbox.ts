/*
 * Takes one draft on a round trip: it is begun in one mailbox, given another sender, sent, taken
 * back with the undo button and closed. What the page shows is compared with what the stores and
 * t.senders report, and the subject in MESSAGE ties these together. The order matters: the draft
 * must be saved before the sender changes, and undo can be pressed only once the message has gone.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { built } from '../../frame.ts';
import { OTHER_OWN } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

const MESSAGE = { to: 'third@elsewhere.example', subject: 'From the other mailbox', body: 'Sent as somebody else.' };

/** A message can go from another mailbox than the one in hand, and come back from there. */
export async function otherMailbox(t: CheckTools): Promise<void> {
  await t.write(MESSAGE);
  // Typed for real: the draft is in the first mailbox by the time the sender changes.
  await t.page(({ $ }) => $('c-subject').dispatchEvent(new Event('input', { bubbles: true })));
  await t.until(({ vtrDraftRow }) => vtrDraftRow() !== null);
  // Setting a value from code raises no event, so the change is dispatched by hand. If no label
  // contains the address, the sender stays as it was and isThere is false, which later keeps the
  // send button from being pressed.
  const from = await t.page(({ $ }, address) => {
    const picker = $('c-from', HTMLSelectElement);
    const options = [...picker.options];
    const other = options.find(({ label }) => label.includes(address));
    if (other) {
      picker.value = other.value;
      picker.dispatchEvent(new Event('change', { bubbles: true }));
    }
    return {
      isShown: $('c-from-row').offsetHeight > 0,
      labels: options.map(({ label }) => label).join(', '),
      isThere: other !== undefined,
      choices: options.length,
    };
  }, OTHER_OWN);
  t.say(from.isShown && from.choices === 2, 'From offers both mailboxes', from.labels);
  // Joins the addresses of all mailboxes holding a draft with this subject. Equality with
  // OTHER_OWN therefore proves a move and not a copy: a draft left behind would put a second
  // address and a comma in the string.
  const holders = (): string =>
    built('mailbox')
      .list()
      .filter(({ id }) =>
        built('store')
          .drafts({ accountId: id })
          .some(({ subject }) => subject === MESSAGE.subject),
      )
      .map(({ email }) => email)
      .join();
  const isMoved = await t.soon(() => holders() === OTHER_OWN);
  t.say(isMoved, '⛔ the draft moves with the sender', holders());
  if (from.isThere) await t.press('#c-send');
  const isClosed = await t.until(({ $ }) => $('composer').offsetHeight === 0 && $('undo').offsetHeight > 0);
  const sent = await t.page(({ $ }) => ({
    error: $('composer-error').offsetHeight > 0 ? $('composer-error').textContent : '',
    bar: $('undo-text').textContent,
  }));
  // Joined in the same way, so a message sent twice or from both mailboxes fails the comparison.
  const senders = t.senders(MESSAGE.subject).join();
  t.say(isClosed && senders === OTHER_OWN, 'it is sent from there', sent.error || senders);
  t.say(sent.bar.includes(`from ${OTHER_OWN}`), 'the undo bar names the mailbox, which is not on screen', sent.bar);

  // Counted before the undo, so that slice(warned) later reports just the errors raised from here
  // on.
  const warned = t.pageErrors.length;
  await t.press('#undo-btn');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const back = await t.page(({ $ }) => ({
    isUndoShown: $('undo').offsetHeight > 0,
    bar: $('undo-text').textContent,
    isOpen: $('composer').offsetHeight > 0,
    subject: $('c-subject', HTMLInputElement).value,
    from: $('c-from', HTMLSelectElement).selectedOptions[0]?.label ?? '',
  }));
  const left = t.senders(MESSAGE.subject);
  t.say(left.length === 0 && !back.isUndoShown, '⛔ it is taken back from where it was sent', left.join() || back.bar);
  t.say(back.isOpen && back.subject === MESSAGE.subject, 'and opens again', back.subject);
  t.say(back.from.includes(OTHER_OWN), 'from the same mailbox', back.from);
  t.say(t.pageErrors.length === warned, 'nothing failed on the way', t.pageErrors.slice(warned).join('\n'));
  await t.press('#composer-close');
  // Its last words are on their way to the store.
  await pause(300);
}
