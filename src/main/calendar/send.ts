import { bareAddress, type InviteUndo, inviteWhen, parseInvite, Refusal } from '@veltrane/desktop-core';
import type { CancellationSent, InvitationSent } from '../../bridge/operations/calendar.ts';
import type { Identity } from '../../bridge/operations/identities.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { callOff } from './cancellations.ts';
import type { Calendar } from './index.ts';
import type { BuiltInvitation } from './invites.ts';
import { askAgain, invitationState, inviteRecord, markInvited, recipients } from './invites.ts';
import { type SentInvitation, sentInvitations } from './sent-invitations.ts';

/** A page names a mailbox, a meeting and a note. Guests and organiser are read here: they decide who gets every reply. */
interface ToGuests {
  /** The mailbox in hand. The first invitation goes from there. */
  accountId: number;
  eventId: number;
  note: string;
}

/** Queues an invitation, or an update of it, and records what the guests were told. */
export async function sendInvitations(
  calendar: Calendar,
  mailbox: Mailbox,
  { accountId: inHand, eventId, note }: ToGuests,
): Promise<InvitationSent> {
  const { accountId, sender, mine } = sendingAs(calendar, mailbox, inHand, eventId);
  const built = calendar.invitation(eventId, sender.address, { mine });
  // Both are read before the message counts as sent, which overwrites them.
  const { told, rescheduled } = invitationState(calendar, eventId);
  const { when, undo } = inviteRecord(calendar, eventId);
  const to = recipients(built.attendees, mine);
  if (to.length === 0) {
    throw new Refusal(
      'NOBODY',
      'There is nobody to invite — the only address on this meeting is your own. Add a guest first. Nothing has been sent.',
    );
  }
  const { sequence } = built;
  let answers: InviteUndo['answers'] = [];
  const queued = await mailbox.send(accountId, {
    to,
    subject: `Invitation: ${built.summary}`,
    text: readableBody(built.summary, built, note, 'This invitation was sent from Veltrane Mail Client.'),
    calendar: { method: 'REQUEST', content: built.ics },
    aliasId: sender.aliasId,
    invite: { eventId, sequence, when, rescheduled, undo: { ...undo, sent: sequence } },
    alongside() {
      markInvited(calendar, eventId, sequence, { accountId, from: sender.address, to });
      if (rescheduled) answers = askAgain(calendar, eventId);
    },
  });
  return {
    ...queued,
    accountId,
    invited: to.length,
    askedAgain: answers.length,
    entryId: queued.id,
    update: told,
    undo: { ...undo, sent: sequence, answers },
    eventId,
  };
}

/** Queued and marked at once: a meeting that is off here and nobody knows of it is what this is there to prevent. */
export async function cancelMeeting(
  calendar: Calendar,
  mailbox: Mailbox,
  { accountId: inHand, eventId, note }: ToGuests,
): Promise<CancellationSent> {
  const { accountId, sender, mine } = sendingAs(calendar, mailbox, inHand, eventId);
  const built = calendar.invitation(eventId, sender.address, { method: 'CANCEL', mine });
  const to = recipients(built.attendees, mine);
  if (to.length === 0) {
    throw new Refusal(
      'NOBODY',
      'There is nobody to tell — the only address on this meeting is your own. Delete it instead if you no longer want it.',
    );
  }
  // A preview may show nothing but the subject, or nothing but the first line.
  const subject = `Cancelled: ${built.summary}`;
  const closing = 'This meeting has been cancelled. You can remove it from your calendar.';
  let marked = false;
  const queued = await mailbox.send(accountId, {
    to,
    subject,
    text: readableBody(subject, built, note, closing),
    calendar: { method: 'CANCEL', content: built.ics },
    aliasId: sender.aliasId,
    alongside() {
      marked = callOff(calendar, eventId, built.sequence);
    },
  });
  return { ...queued, told: to.length, marked };
}

interface Sending {
  accountId: number;
  sender: Identity;
  /** Every address of that mailbox. */
  mine: string[];
}

/**
 * The address that the guests know as the organiser's: their programs ignore an update or a cancellation that comes from
 * another one. For the first invitation it is the organiser's on the meeting, else the mailbox's own.
 */
function sendingAs(calendar: Calendar, mailbox: Mailbox, inHand: number, eventId: number): Sending {
  const { store } = calendar;
  const last = sentInvitations(calendar, eventId).at(-1);
  const again = last && sendingAgain(mailbox, last);
  if (again) return again;
  // Below 0 it speaks of the series that the meeting was a date of: to the meeting itself, nobody was invited yet.
  if (last && last.sequence >= 0) {
    const whence = last.from ? `from ${last.from}, which` : 'from a mailbox that';
    throw new Refusal(
      'SENDER_GONE',
      `Your guests were invited ${whence} is not set up here any more. Their programs take no news of this meeting from another address. Add it again first. Nothing has been sent.`,
    );
  }
  const identities = mailbox.identities(inHand);
  const organiser = bareAddress(store.getEvent(eventId)?.organiser);
  const sender = identities.find(({ address }) => bareAddress(address) === organiser) ?? identities[0];
  if (!sender) throw new Refusal('NO_ACCOUNT', 'That mailbox is not set up.');
  return { accountId: inHand, sender, mine: identities.map(({ address }) => address) };
}

/** A mailbox that was removed and added again has another number, and the same address. */
function sendingAgain(mailbox: Mailbox, { accountId: first, from }: SentInvitation): Sending | null {
  const others = mailbox.store.sql('SELECT id FROM accounts WHERE id <> ? ORDER BY id').pluck().all(first) as number[];
  for (const accountId of [first, ...others]) {
    const identities = mailbox.identities(accountId);
    const sender = identities.find(({ address }) => bareAddress(address) === bareAddress(from));
    if (sender) return { accountId, sender, mine: identities.map(({ address }) => address) };
  }
  return null;
}

/** For programs and previews that cannot read the calendar part. */
function readableBody(first: string, { ics }: BuiltInvitation, note: string, closing: string): string {
  const meeting = parseInvite(ics);
  const when = meeting ? inviteWhen(meeting) : '';
  return [first, when, '', ...(note.trim() ? [note.trim(), ''] : []), closing].join('\n').replace(/\n{3,}/g, '\n\n');
}
