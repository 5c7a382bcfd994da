import {
  bareAddress,
  type EventRow,
  fromFile,
  type InviteUndo,
  movedDates,
  movedDateUid,
  type ParsedInvite,
  parseInvite,
  readExclusions,
} from '@veltrane/desktop-core';
import type { ReplyApplied } from '../../bridge/operations/calendar.ts';
import type { AnswerStored } from '../../bridge/operations/invitations.ts';
import { ownAddresses } from '../contacts/from-mail.ts';
import type { InviteAnswer } from '../mailbox/invites.ts';
import type { Calendar, Meeting } from './index.ts';
import { isFromOrganiser, leaveOut, removeWithMovedDates, versionOf } from './series.ts';

// Anybody can mail an answer that names any meeting. So nothing here happens on reading, only when the person asks for
// it, and no message ever makes a meeting but an invitation that the person accepts.

const REPLIES_READ = 50;

/** The person's own answer. It runs before their reply is sent: a reply never promises what the calendar does not hold. */
export function applyAnswer(
  calendar: Calendar,
  invitation: ParsedInvite | null,
  answer: InviteAnswer,
  address: string,
): AnswerStored {
  if (!invitation?.uid) return { stored: false, reason: 'no-uid' };
  if (!invitation.start.wall) return { stored: false, reason: 'no-time' };
  const { store } = calendar;
  const series = store.eventByUid(invitation.uid);
  if (series && calendar.isSubscribed(series.calendar_id)) {
    calendar.log(`${invitation.uid} is in a calendar you subscribe to — leaving it alone`);
    return { stored: false, reason: 'subscribed-calendar', eventId: series.id };
  }
  return store.transaction(() => {
    const date = invitation.recurrence;
    if (date === null) return answerWhole(calendar, invitation, series, answer, address);
    // An invitation to one date of a series says nothing about the others.
    const uid = movedDateUid(invitation.uid, date);
    const answered = answerWhole(calendar, { ...invitation, uid }, store.eventByUid(uid), answer, address, series);
    const staysThere = answer === 'DECLINED' && isComing(otherOwnAnswers(calendar, series, address));
    if (series && isFromOrganiser(series, invitation) && !staysThere) leaveOut(store, series, date);
    return answered;
  });
}

function answerWhole(
  calendar: Calendar,
  invitation: ParsedInvite,
  held: EventRow | null,
  answer: InviteAnswer,
  address: string,
  beside: EventRow | null = null,
): AnswerStored {
  const { store } = calendar;
  // A meeting of the person's own, or of somebody else than the message says, is not this message's to change.
  if (held && !isFromOrganiser(held, invitation)) return ownAnswer(calendar, held, answer, address);
  const elsewhere = otherOwnAnswers(calendar, held, address);
  if (answer === 'DECLINED') {
    if (!held) return { stored: false, reason: 'declined' };
    if (isComing(elsewhere)) return ownAnswer(calendar, held, answer, address);
    removeWithMovedDates(store, held);
    calendar.log(`declined ${invitation.uid} — taken out of the calendar`);
    return { stored: false, removed: true, reason: 'declined', eventId: held.id };
  }
  if (held && isOutdated(held, invitation)) return ownAnswer(calendar, held, answer, address);

  // The same version once more: dates that were changed or taken out since then stay as they are.
  const isKnown = held !== null && invitation.sequence === versionOf(held);
  const gone = isKnown ? readExclusions(held.exdates) : [];
  const calendarId = held?.calendar_id ?? beside?.calendar_id ?? calendar.writableCalendar();
  const status = answer === 'TENTATIVE' ? 'TENTATIVE' : 'CONFIRMED';
  const write = (event: Parameters<typeof fromFile>[0]): number =>
    store.writeEvent({
      ...fromFile({ ...event, summary: event.summary || 'Meeting' }),
      exdates: [...event.exdates, ...(event === invitation ? gone : [])],
      calendarId,
      status: event.cancelled ? 'CANCELLED' : status,
      attendees: event.attendees.map((guest) => {
        const who = bareAddress(guest.address);
        const kept = isKnown ? elsewhere.get(who) : undefined;
        return { ...guest, status: who === bareAddress(address) ? answer : (kept ?? guest.status) };
      }),
    });
  if (held && !isKnown) for (const { id } of movedDates(store, held)) store.removeEvent(id);
  const eventId = write(invitation);
  for (const date of invitation.changedDates) {
    if (date.recurrence === null || !date.start.wall) continue;
    const uid = movedDateUid(invitation.uid, date.recurrence);
    const heldDate = store.eventByUid(uid);
    if (heldDate ? !isOutdated(heldDate, date) : !gone.includes(date.recurrence)) write({ ...date, uid });
  }
  calendar.log(`${answer.toLowerCase()} ${invitation.uid} — kept in calendar ${calendarId}`);
  return { stored: true, eventId, calendarId, status: answer };
}

const isComing = (answers: Map<string, string>): boolean =>
  [...answers.values()].some((answer) => answer === 'ACCEPTED' || answer === 'TENTATIVE');

/** Somebody can be invited at several of their own addresses: what the others have answered, by address. */
function otherOwnAnswers({ store }: Calendar, held: EventRow | null, address: string): Map<string, string> {
  const guests = (held && store.getEvent(held.id)?.attendees) ?? [];
  const own = ownAddresses(store);
  own.delete(bareAddress(address));
  const answers = guests.map((guest) => [bareAddress(guest.address), guest.partstat] as const);
  return new Map(answers.filter(([who]) => own.has(who)));
}

/** The calendar holds a newer version. One that was called off comes back only by an invitation sent after that. */
function isOutdated(held: EventRow, { sequence }: Pick<ParsedInvite, 'sequence'>): boolean {
  return held.status === 'CANCELLED' ? sequence <= versionOf(held) : sequence < versionOf(held);
}

function ownAnswer({ store, log }: Calendar, held: EventRow, answer: InviteAnswer, address: string): AnswerStored {
  store.setAttendeeStatus(held.id, address, answer);
  if (held.organiser && held.status !== 'CANCELLED' && answer !== 'DECLINED') {
    const status = answer === 'TENTATIVE' ? 'TENTATIVE' : 'CONFIRMED';
    store.sql('UPDATE events SET status = ? WHERE id = ?').run(status, held.id);
  }
  log(`${answer.toLowerCase()} ${held.uid} — the meeting itself stays as it is`);
  return { stored: true, eventId: held.id, calendarId: held.calendar_id, status: answer };
}

type Refused = Extract<ReplyApplied, { applied: false; reason: string }>['reason'];
type GuestAnswer = InviteUndo['answers'][number];

/** What a reply says of its guest, or why it says nothing about this meeting. */
function readReply(event: Meeting, reply: ParsedInvite): GuestAnswer | Refused {
  const [guest] = reply.attendees;
  if (!guest?.address) return 'no-attendee';
  if (reply.recurrence !== null) return 'one-date';
  if (!event.attendees.some(({ address }) => bareAddress(address) === bareAddress(guest.address))) return 'not-a-guest';
  // Programs that name no version answer what they were sent last.
  const isEarlier = event.asked_sequence !== null && reply.versioned && reply.sequence < event.asked_sequence;
  if (isEarlier) return 'earlier-time';
  return { address: guest.address, status: guest.status.trim().toUpperCase() || 'ACCEPTED' };
}

export function applyReply(calendar: Calendar, reply: ParsedInvite | null): ReplyApplied {
  const { store, log } = calendar;
  if (!reply?.uid || reply.method !== 'REPLY') return { applied: false, reason: 'not-a-reply' };
  const event = store.getEvent(store.eventByUid(reply.uid)?.id ?? 0);
  if (!event) return { applied: false, reason: 'unknown-event' };
  if (calendar.isSubscribed(event.calendar_id)) {
    log(`reply for ${reply.uid} ignored: that uid is in a subscribed calendar`);
    return { applied: false, reason: 'subscribed-calendar' };
  }
  const answer = readReply(event, reply);
  if (typeof answer === 'string') return { applied: false, reason: answer };
  const { address: who, status } = answer;
  const applied = store.setAttendeeStatus(event.id, who, status);
  log(`reply from ${who} applied to ${reply.uid}`);
  return { applied, eventId: event.id, who, status };
}

export interface WaitingReply extends GuestAnswer {
  ref: { accountId: number; folder: string; uidvalidity: number; uid: number };
  subject: string | null;
  at: number | null;
}

/** Answers in the mail that the meeting does not show. They wait for as long as the two disagree, and no longer. */
export function repliesWaiting(calendar: Calendar, eventId: number): { waiting: WaitingReply[]; looked: number } {
  const { store } = calendar;
  const event = store.getEvent(eventId);
  if (!event?.uid || calendar.isSubscribed(event.calendar_id)) return { waiting: [], looked: 0 };
  const known = new Map(event.attendees.map(({ address, partstat }) => [bareAddress(address), partstat]));
  const waiting = new Map<string, WaitingReply>();
  const messages = store.messagesAbout(event.uid, { method: 'REPLY', limit: REPLIES_READ });
  // A later answer stands in place of an earlier one.
  for (const message of messages.toReversed()) {
    const reply = readStored(calendar, message.blob_hash);
    const answer = reply && readReply(event, reply);
    if (!answer || typeof answer === 'string') continue;
    const guest = bareAddress(answer.address);
    waiting.delete(guest);
    if (answer.status === known.get(guest)) continue;
    const { account_id: accountId, folder, uidvalidity, uid, subject, date_utc: at } = message;
    waiting.set(guest, { ...answer, ref: { accountId, folder, uidvalidity, uid }, subject, at });
  }
  return { waiting: [...waiting.values()], looked: messages.length };
}

function readStored({ store }: Calendar, hash: string | null): ParsedInvite | null {
  const bytes = hash && store.getBlob(hash);
  if (!bytes) return null;
  try {
    return parseInvite(bytes.toString('utf8'));
  } catch {
    return null;
  }
}

export function recordWaitingReplies(calendar: Calendar, eventId: number): { recorded: number; of: number } {
  const { waiting } = repliesWaiting(calendar, eventId);
  const recorded = waiting.filter(({ address, status }) =>
    calendar.store.setAttendeeStatus(eventId, address, status),
  ).length;
  if (recorded > 0) calendar.log(`recorded ${recorded} waiting ${recorded === 1 ? 'reply' : 'replies'}`);
  return { recorded, of: waiting.length };
}
