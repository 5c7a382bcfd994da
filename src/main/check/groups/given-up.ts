/*
 * Puts a message in the outbox, marks it as refused, and tries both ways out that the page offers.
 * The store holds the truth and the page draws it, so each change made directly in the store is
 * followed by a refresh of the outbox line. Whatever happens in between, the row is deleted and
 * the line drawn once more.
 */
import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';

/** A message that no server wants is not the last word: it can be tried again or thrown away. */
export async function givenUp(t: CheckTools): Promise<void> {
  const store = built('store');
  const { accountId } = t;
  const { id } = store.queueSend({
    accountId,
    messageId: '<given-up@example.org>',
    raw: 'Subject: nobody there\r\n\r\nbody',
    to: 'nobody@nowhere.invalid',
  });
  // An entry that is no longer in the outbox reads as "gone", which lets removal be checked like
  // any other state.
  const state = () => store.outbox({ accountId }).find((entry) => entry.id === id)?.state ?? 'gone';
  /** As the outbox does after a refusal that trying again cannot help. */
  const giveUp = async (): Promise<void> => {
    store.markSendFailed({ id, error: '550 no such user', retry: false });
    await t.page(({ VtrMail }) => VtrMail.refreshOutbox());
  };
  const look = () => t.page(({ $ }) => getComputedStyle($('outbox-line')).backgroundColor);
  try {
    await giveUp();
    t.say(state() === 'failed', 'the message was given up', state());
    const line = await t.page(({ $ }) => ({
      words: $('outbox-line').offsetHeight > 0 ? $('outbox-line').textContent : '',
      buttons: [...$('outbox-line').querySelectorAll('button')].map(({ textContent }) => textContent).join(', '),
    }));
    t.say(line.words.includes('could not be sent'), 'the page says so', line.words);
    t.say(line.buttons === 'Try again, Throw it away', '⛔ and there is something to press', line.buttons);

    // The colour has to be taken before the press, because trying again turns the same line into
    // an ordinary waiting one.
    const alarming = await look();
    await pressLine(t, 'Try again');
    const [after, usual] = [state(), await look()];
    t.say(alarming !== usual, 'it does not look like a message that is only waiting', `${alarming}, then ${usual}`);
    t.say(after !== 'failed' && after !== 'gone', '"Try again" puts it back in the queue', after);

    // "Try again" took the message out of its failed state, so it must be given up a second time
    // before the other button can be tried.
    await giveUp();
    await pressLine(t, 'Throw it away');
    t.say(state() === 'gone', '"Throw it away" does that', state());
  } finally {
    // This runs even when a step throws. If the message was already thrown away, the statement
    // simply matches no row.
    store.db.prepare('DELETE FROM outbox WHERE id = ?').run(id);
    await t.page(({ VtrMail }) => VtrMail.refreshOutbox());
  }
}

/** The line is redrawn once the press has had its effect. */
async function pressLine(t: CheckTools, label: string): Promise<void> {
  await t.page(({ $ }, wanted) => {
    [...$('outbox-line').querySelectorAll('button')].find(({ textContent }) => textContent === wanted)?.click();
  }, label);
  // Waiting until the label has gone, or the whole line is hidden, means that the caller can read
  // the state right afterwards.
  await t.until(({ $ }, gone) => {
    const line = $('outbox-line');
    return line.hidden || !line.textContent.includes(gone);
  }, label);
}
