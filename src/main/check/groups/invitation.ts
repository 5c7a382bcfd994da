import { localZone, zonePartsAt } from '@veltrane/desktop-core';
import { built } from '../../frame.ts';
import { OWN, REVIEW_AT, REVIEW_ZONE } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

const SERIES = 'smoke-invite-1';

/** An invitation in the mail is read into a card, and one press puts the meeting into the calendar. */
export async function invitation(t: CheckTools): Promise<void> {
  await t.open('Invoice 8841');
  const isRead = await t.until(({ $ }) => $('reader').querySelector('.invite'));
  t.say(isRead, 'an invitation in the mail is shown as one');
  if (!isRead) return;
  await checkCard(t);
  await t.pressNamed('#reader .invite button', 'Accept');
  await checkStored(t);
  await checkInMonth(t);
}

async function checkCard(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const card = $('reader').querySelector('.invite');
    return {
      title: card?.querySelector('strong')?.textContent,
      when: card?.querySelector('.invite-when')?.textContent ?? '',
      words: card?.textContent ?? '',
      buttons: [...(card?.querySelectorAll('button') ?? [])].map(({ textContent }) => textContent).join(', '),
      isAboveWords: card?.nextElementSibling?.classList.contains('read-body'),
    };
  });
  t.say(seen.title === 'Quarterly review with the board', 'a title that was folded is whole again', seen.title);
  t.say(seen.words.includes('Floor 3, 22 High St'), 'the place is read as it was written');
  t.say(seen.words.includes('Every Wednesday, 6 times'), 'and how often it is', seen.words);
  t.say(seen.buttons === 'Accept, Maybe, Decline', 'it can be answered there', seen.buttons);
  t.say(seen.isAboveWords === true, "it stands above the message's words");

  const { hour, minute } = zonePartsAt(REVIEW_AT, localZone());
  const here = [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
  t.say(seen.when.includes(`, ${here} to `), '⭐ the time is that of this computer', seen.when);
  const isTheirsTold = seen.when.includes('(your time)') && seen.when.endsWith(`18:00 ${REVIEW_ZONE}`);
  t.say(isTheirsTold, "the organiser's time is there when it is another one", seen.when);
}

/** The mailbox has no password, so the answer cannot leave. */
async function checkStored(t: CheckTools): Promise<void> {
  const store = built('store');
  const isStored = await t.soon(() => store.eventByUid(SERIES) !== null);
  t.say(isStored, '⛔ accepted, it is in the calendar even while no mail can be sent');
  const event = store.getEvent(store.eventByUid(SERIES)?.id ?? 0);
  const start = `${event?.starts_wall} ${event?.tzid}`;
  t.say(
    start === `${new Date(REVIEW_AT).toISOString().slice(0, 10)}T18:00:00 ${REVIEW_ZONE}`,
    '⛔ at the time it was given, in its own zone',
    start,
  );
  const answer = event?.attendees.find(({ address }) => address === OWN)?.partstat;
  t.say(answer === 'ACCEPTED', 'with the answer that was pressed', answer);
}

async function checkInMonth(t: CheckTools): Promise<void> {
  const month = new Intl.DateTimeFormat('en-GB', { month: 'long', year: 'numeric' }).format(REVIEW_AT);
  await t.press('[data-view="calendar"]');
  await t.until(({ $ }) => $('cal-grid').childElementCount > 0);
  // It begins in this month or the next.
  if ((await t.page(({ $ }) => $('cal-title').textContent)) !== month) await t.press('#cal-next');
  const isDrawn = await t.until(
    ({ $ }, wanted) => $('cal-title').textContent === wanted && $('cal-grid').textContent.includes('Quarterly review'),
    month,
  );
  t.say(isDrawn, 'and its month shows it', month);
  await t.press('#cal-today');
  await t.press('[data-view="mail"]');
}
