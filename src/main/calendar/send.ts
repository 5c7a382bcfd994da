import { bareAddress, inviteWhen, parseInvite, Refusal } from '@veltrane/desktop-core';
import type { CancellationSent, InvitationSent } from '../../bridge/operations/calendar.ts';
import type { Identity } from '../../bridge/operations/identities.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { callOff } from './cancellations.ts';
import type { Calendar } from './index.ts';
import type { BuiltInvitation } from './invites.ts';
import { askAgain, invitationState, inviteRecord, markInvited, recipients } from './invites.ts';

/** A page names a mailbox, a meeting and a note. Guests and organiser are read here: they decide who gets every reply. */
interface ToGuests {
  accountId: number;
  eventId: number;
  note: string;
}

/** Queues an invitation, or an update of it, and records what the guests were told. */
export async function sendInvitations(
  calendar: Calendar,
  mailbox: Mailbox,
  { accountId, eventId, note }: ToGuests,
): Promise<InvitationSent> {
  const { sender, mine } = sendingAs(calendar, mailbox, accountId, eventId);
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
  const queued = await mailbox.send(accountId, {
    to,
    subject: `Invitation: ${built.summary}`,
    text: readableBody(built.summary, built, note, 'This invitation was sent from Veltrane Mail Client.'),
    calendar: { method: 'REQUEST', content: built.ics },
    aliasId: sender.aliasId,
    invite: { eventId, sequence, when, rescheduled, undo: { ...undo, sent: sequence } },
  });
  markInvited(calendar, eventId, sequence);
  const answers = rescheduled ? askAgain(calendar, eventId) : [];
  return {
    ...queued,
    invited: to.length,
    askedAgain: answers.length,
    entryId: queued.id,
    update: told,
    undo: { ...undo, sent: sequence, answers },
    eventId,
  };
}

/** Queued first and marked second: a meeting that is off here and nobody knows of it is what this is there to prevent. */
export async function cancelMeeting(
  calendar: Calendar,
  mailbox: Mailbox,
  { accountId, eventId, note }: ToGuests,
): Promise<CancellationSent> {
  const { sender, mine } = sendingAs(calendar, mailbox, accountId, eventId);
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
  const queued = await mailbox.send(accountId, {
    to,
    subject,
    text: readableBody(subject, built, note, closing),
    calendar: { method: 'CANCEL', content: built.ics },
    aliasId: sender.aliasId,
  });
  return { ...queued, told: to.length, marked: callOff(calendar, eventId, built.sequence) };
}

/**
 * The address that the guests know as the organiser's, else the mailbox's own. Their programs ignore an update or a
 * cancellation that comes from another one.
 */
function sendingAs(
  { store }: Calendar,
  mailbox: Mailbox,
  accountId: number,
  eventId: number,
): { sender: Identity; mine: string[] } {
  const identities = store.sql('SELECT 1 FROM accounts WHERE id = ?').get(accountId)
    ? mailbox.identities(accountId)
    : [];
  const organiser = bareAddress(store.getEvent(eventId)?.organiser);
  const sender = identities.find(({ address }) => bareAddress(address) === organiser) ?? identities[0];
  if (!sender) throw new Refusal('NO_ACCOUNT', 'That mailbox is not set up.');
  return { sender, mine: identities.map(({ address }) => address) };
}

/** For programs and previews that cannot read the calendar part. */
function readableBody(first: string, { ics }: BuiltInvitation, note: string, closing: string): string {
  const meeting = parseInvite(ics);
  const when = meeting ? inviteWhen(meeting) : '';
  return [first, when, '', ...(note.trim() ? [note.trim(), ''] : []), closing].join('\n').replace(/\n{3,}/g, '\n\n');
}
