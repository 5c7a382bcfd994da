import { extname } from 'node:path';
import {
  bareAddress,
  describeRecurrence,
  inviteReply,
  inviteWhen,
  type ParsedInvite,
  type ParsedMessage,
  parseInvite,
} from '@veltrane/desktop-core';
import type { Identity } from '../../bridge/operations/identities.ts';
import type { MessageInvitation } from '../../bridge/operations/invitations.ts';
import { replyHeaders } from '../../send/answering.ts';
import { calendarText } from '../../sync/body.ts';
import { ReadingThreads } from '../../sync/reading-threads.ts';
import { refused } from '../../sync/refusals.ts';
import type { Mailbox } from './index.ts';
import { type MessageRef, storedMessage } from './reader.ts';
import type { SendQueued } from './send.ts';
import { integrityOf } from './stored-body.ts';

export type { MessageInvitation };

const INVITE_ANSWERS = ['ACCEPTED', 'TENTATIVE', 'DECLINED'] as const;
export type InviteAnswer = (typeof INVITE_ANSWERS)[number];
const WORDS: Record<InviteAnswer, string> = { ACCEPTED: 'Accepted', TENTATIVE: 'Tentative', DECLINED: 'Declined' };

/** Writes the answer into the calendar, which the mailboxes know nothing of. */
export type RecordAnswer<Recorded> = (invitation: MessageInvitation, answer: InviteAnswer, address: string) => Recorded;

/** Read from the stored message each time: what a page says of an invitation counts for nothing. */
export async function invite(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
): Promise<MessageInvitation | null> {
  const hash = storedMessage(mailbox, accountId, message)?.blob_hash;
  if (!hash || integrityOf(mailbox.store, hash) !== 'ok') return null;
  const invitation = await mailbox.bodies.parsed(hash).then(invitationIn, () => null);
  if (!invitation) return null;
  const { rrule, start } = invitation;
  return { ...invitation, when: inviteWhen(invitation), repeatText: describeRecurrence(rrule, start) };
}

/** Letters that are read within some 20 ms. An honest invitation has a few thousand. */
const LONG_CALENDAR = 50_000;

/** The built program holds this file's thread beside itself, as JavaScript. */
const THREAD = new URL(`./invitation-thread${extname(import.meta.url)}`, import.meta.url);
const threads = new ReadingThreads<string, ParsedInvite>(THREAD, { count: 1, youngMb: 8 });

async function invitationIn(message: ParsedMessage): Promise<ParsedInvite | null> {
  const calendar = calendarText(message);
  if (calendar === null) return null;
  return calendar.length > LONG_CALENDAR ? threads.ask(calendar) : parseInvite(calendar);
}

/**
 * The calendar first, the reply after it. An answer kept here and not sent leaves the person with the meeting; one sent
 * and not kept would promise a meeting that they cannot see.
 */
export async function answerInvite<Recorded>(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
  answer: string,
  { record }: { record?: RecordAnswer<Recorded> },
): Promise<SendQueued & { calendar: Recorded | null }> {
  const chosen = INVITE_ANSWERS.find((each) => each === answer.toUpperCase());
  if (!chosen) throw refused('BAD_ANSWER', 'Choose Accept, Maybe or Decline.');
  const received = storedMessage(mailbox, accountId, message);
  const invitation = received && (await invite(mailbox, accountId, message));
  if (!invitation) throw refused('NO_INVITE', 'There is no invitation here.');
  if (invitation.cancelled) {
    throw refused('CANCELLED', 'That meeting has been cancelled, so there is nothing to answer.');
  }
  const organiser = invitation.organiser.address;
  if (!organiser) throw refused('NO_ORGANISER', 'That invitation does not say who to reply to.');

  const { address, aliasId } = invitedAs(mailbox, accountId, invitation);
  const calendar = record ? record(invitation, chosen, address) : null;
  const { inReplyTo, references } = replyHeaders(received, { self: address });
  const subject = `${WORDS[chosen]}: ${invitation.summary || 'Meeting'}`;
  const queued = await mailbox.send(accountId, {
    to: [organiser],
    subject,
    text: `${subject}\n${invitation.when}`,
    calendar: { method: 'REPLY', content: inviteReply(invitation, address, chosen) },
    aliasId,
    inReplyTo,
    references,
    threadId: received.thread_id,
  });
  return { ...queued, calendar };
}

/** Which of the person's addresses is a guest. None when somebody else forwarded the invitation. */
function invitedAs(mailbox: Mailbox, accountId: number, { attendees }: ParsedInvite): Identity {
  const guests = new Set(attendees.map(({ address }) => bareAddress(address)));
  const identities = mailbox.identities(accountId);
  const invited = identities.find(({ address }) => guests.has(bareAddress(address))) ?? identities[0];
  if (!invited) throw refused('NO_ACCOUNT', 'That mailbox is not set up.');
  return invited;
}
