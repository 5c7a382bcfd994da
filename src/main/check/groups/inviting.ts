import { built } from '../../frame.ts';
import { COLLEAGUE, CORRESPONDENT } from '../seed.ts';
import type { CheckTools } from '../tools.ts';
import { dentist, openDentist } from './calendar-steps.ts';

/** Guests are asked by mail on the second press only, and for a moment that can be taken back. */
export async function inviting(t: CheckTools): Promise<void> {
  await openDentist(t);
  const answers = await t.page(({ $ }) =>
    [...$('ev-answers').children].map((row) => [...row.children].map(({ textContent }) => textContent).join(': ')),
  );
  t.say(
    answers.join(', ') === `${COLLEAGUE.name}: coming, ${CORRESPONDENT}: no answer yet`,
    'each guest is there with their answer, in words',
    answers.join(', '),
  );

  const store = built('store');
  const invitations = () =>
    store.outbox({ accountId: t.accountId }).filter(({ subject }) => subject === 'Invitation: Dentist').length;
  await t.press('[data-action="invite-guests"]');
  const armed = await t.page(({ $ }) => $('ev-invite').textContent.trim());
  t.say(armed === 'Send to 2 people — press again', 'the first press says whom it would write to', armed);
  t.say(invitations() === 0, '⛔ and sends nothing');

  await t.press('[data-action="invite-guests"]');
  await t.until(({ $ }) => $('event-error').offsetHeight > 0 && $('undo').offsetHeight > 0);
  const sent = await t.page(({ $ }) => ({
    said: $('event-error').textContent,
    bar: `${$('undo-text').textContent} | ${$('undo-btn').textContent}`,
  }));
  t.say(invitations() === 1, 'the second puts one message to all of them in the outbox', invitations());
  t.say(
    /Queued for 2 guests\..*take it back/.test(sent.said),
    'the card says that it waits, and can be taken back',
    sent.said,
  );
  t.say(sent.bar === 'Sending: invitation to Dentist | Take it back', 'the offer names what it takes back', sent.bar);

  const { id } = dentist();
  const wasTold = built('calendar').invitationState(id).told;
  await t.press('#undo-btn');
  await t.until(({ $ }) => $('undo').offsetHeight === 0);
  const isUntold = await t.soon(() => !built('calendar').invitationState(id).told);
  t.say(invitations() === 0, '⛔ taken back, it never leaves');
  t.say(wasTold && isUntold, '⛔ and the meeting counts as one that nobody was told of');
  await t.press('#event-close');
}
