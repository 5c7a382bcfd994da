/*
 * Presses things that seem final and follows each one back: a conversation that is done, a message
 * just sent, one sent twice at once, and that last one again from the outbox. The order matters,
 * because checkOutbox works on the message that checkDoublePress leaves waiting, and its last
 * verdict needs the message of checkTakeBack to be gone by then. Most steps wait for a visible
 * sign on the page, then read several facts in one go and report them.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { CheckTools } from '../tools.ts';
import { reading } from './reading.ts';

/**
 * The two messages have different subjects, because the senders and the outbox are looked up by
 * subject and one check must not find the message of another.
 */
const SMOKE = { to: 'nobody@elsewhere.example', subject: 'Smoke test', body: 'Queued, not sent.' };
const TWICE = { to: 'somebody@elsewhere.example', subject: 'Pressed twice', body: 'Once, please.' };

/** Nothing that is pressed can hurt: Done comes back, and a message that was sent can still be stopped. */
export async function sending(t: CheckTools): Promise<void> {
  await checkDone(t);
  await checkTakeBack(t);
  await checkDoublePress(t);
  await checkOutbox(t);
}
// checkDone presses a button inside the reader and expects a count of 3 to come back, neither of
// which this group sets up itself.
sending.after = [reading];

async function checkDone(t: CheckTools): Promise<void> {
  // Compares text with text, so the wanted count is a string. The outcome of the wait is the
  // verdict: 3 has to become 2, and 3 again after Undo.
  const counts = (wanted: string) => t.until(({ $ }, count) => $('n-yours').textContent === count, wanted);
  await t.press('#reader [data-action="done"]');
  t.say(await counts('2'), 'Done takes the conversation out of the list');
  t.say(await t.until(({ $ }) => $('undo').offsetHeight > 0), 'Undo is offered straight away');
  await t.press('#undo-btn');
  t.say(await counts('3'), 'Undo puts it back');
}

async function checkTakeBack(t: CheckTools): Promise<void> {
  await t.write(SMOKE);
  await t.press('#c-send');
  t.say(await t.until(({ $ }) => $('composer').offsetHeight === 0), 'sending closes the composer');
  // Both have to be visible first, since the next step reads the words of the two together.
  await t.until(({ $ }) => $('outbox-line').offsetHeight > 0 && $('undo').offsetHeight > 0);
  const sent = await t.page(({ $ }) => ({ line: $('outbox-line').textContent, button: $('undo-btn').textContent }));
  t.say(sent.line.includes('waiting to send'), 'the message is still here', sent.line);
  t.say(sent.button === 'Take it back', 'and can be taken back', sent.button);

  await t.press('#undo-btn');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const back = await t.page(({ $ }) => ({
    isOpen: $('composer').offsetHeight > 0,
    subject: $('c-subject', HTMLInputElement).value,
    to: $('c-to', HTMLTextAreaElement).value,
    body: $('c-body').textContent,
  }));
  t.say(t.senders(SMOKE.subject).length === 0, '⛔ what was taken back never reaches a server');
  // The recipient has to match exactly, while the subject may have something around it.
  t.say(
    back.isOpen && back.subject.includes(SMOKE.subject) && back.to === SMOKE.to,
    '⭐ it opens again instead of being destroyed',
    `${back.subject} to ${back.to}`,
  );
  t.say(back.body.includes(SMOKE.body), '⛔ with its words', back.body);
}

/**
 * Leaves one message waiting on purpose; checkOutbox opens it.
 */
async function checkDoublePress(t: CheckTools): Promise<void> {
  await t.write(TWICE);
  // Both in one go: waiting in between would let the first one finish, and prove nothing.
  await t.page(() => {
    for (let press = 0; press < 2; press++) {
      const key = { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true };
      // The target is looked up for each press, because the first one may close the composer and
      // take the focus away. The body stands in when nothing has focus.
      (document.activeElement ?? document.body).dispatchEvent(new KeyboardEvent('keydown', key));
    }
  });
  await t.until(({ $ }) => $('outbox-line').offsetHeight > 0);
  // A second message would arrive after the first.
  await pause(800);
  const seen = await t.page(({ $ }) => ({
    line: $('outbox-line').textContent.trim(),
    isOpen: $('composer').offsetHeight > 0,
  }));
  // The whole line is compared, so a count of 2 would fail here.
  t.say(seen.line === '1 waiting to send.', '⛔ sending twice in one breath queues one message', seen.line);
  t.say(!seen.isOpen, 'the second press had nothing to send');
}

/**
 * Needs exactly the state that checkDoublePress leaves: one waiting message and its line to press.
 */
async function checkOutbox(t: CheckTools): Promise<void> {
  await t.press('#outbox-line');
  await t.until(({ $ }) => $('outbox-view').offsetHeight > 0);
  const seen = await t.page(({ $ }) => {
    const rows = [...$('outbox-rows').querySelectorAll('.outbox-item')];
    return {
      isOpen: $('outbox-view').offsetHeight > 0,
      words: rows.map(({ textContent }) => textContent).join('\n'),
      stoppable: rows.filter((row) => row.querySelector('button')?.textContent === 'Take it back').length,
    };
  });
  t.say(seen.isOpen, 'the line opens what it counts');
  t.say(seen.words.includes(TWICE.subject), 'it names the message that waits', seen.words);
  t.say(seen.words.includes(TWICE.to), 'and whom it is for');
  t.say(seen.stoppable > 0, 'a waiting message can be stopped there');

  // Takes the first button among the rows, which belongs to the waiting message as long as it is
  // the only one.
  if (seen.stoppable > 0) await t.press('#outbox-rows button');
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const back = await t.page(({ $ }) => ({
    isOutboxOpen: $('outbox-view').offsetHeight > 0,
    isOpen: $('composer').offsetHeight > 0,
    body: $('c-body').textContent,
    isWaiting: $('outbox-line').offsetHeight > 0,
    isUndoShown: $('undo').offsetHeight > 0,
  }));
  t.say(back.isOpen && !back.isOutboxOpen, 'it opens again to be changed');
  t.say(back.body.includes(TWICE.body), '⛔ with its words', back.body);
  // Looks in three places: the senders for this subject, the waiting line and the Undo offer. The
  // line counts the whole outbox, so any other waiting message would fail this too.
  const isGone = t.senders(TWICE.subject).length === 0 && !back.isWaiting && !back.isUndoShown;
  t.say(isGone, 'and nothing of it is left to be sent');
}
