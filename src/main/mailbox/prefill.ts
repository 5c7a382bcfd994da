import { bareAddress, type MessageRow, splitAddresses } from '@veltrane/desktop-core';
import type { ForwardPrefill, ReplyPrefill } from '../../bridge/operations/sending.ts';
import {
  composeBody,
  forwardSubject,
  identityWrittenTo,
  quote,
  type ReplyHeaders,
  replyHeaders,
} from '../../send/answering.ts';
import { writtenPerson } from '../../sync/people.ts';
import type { Mailbox } from './index.ts';
import { type MessageRef, type OpenedMessage, storedMessage } from './reader.ts';

export type { ForwardPrefill, ReplyPrefill };

export async function replyDraft(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
  { all = false }: { all?: boolean },
): Promise<ReplyPrefill | null> {
  const row = storedMessage(mailbox, accountId, message);
  const opened = row && (await mailbox.open(accountId, message));
  if (!opened) return null;
  const identities = mailbox.identities(accountId);
  const self = identities.map(({ address }) => address);
  const writtenTo = identityWrittenTo(row, self);
  const from = identities.find(({ address }) => bareAddress(address) === writtenTo);
  return {
    ...headersOf(row, opened.integrity === 'ok' ? await wantedRepliesTo(mailbox, row) : [], { self, all }),
    text: bodyOf(mailbox, accountId, row, opened),
    noSignature: true,
    inReplyToSubject: row.subject ?? '',
    fromAlias: from?.aliasId ?? null,
  };
}

/** Where the sender asks for replies; none when nothing is asked or the message cannot be read. */
async function wantedRepliesTo(mailbox: Mailbox, { blob_hash }: MessageRow): Promise<string[]> {
  const parsed = blob_hash ? await mailbox.bodies.parsed(blob_hash).catch(() => null) : null;
  return parsed?.replyTo.filter(({ address }) => address.includes('@')).map(writtenPerson) ?? [];
}

/** What the person sent themselves goes on to the people they wrote to, wherever they wanted answers. */
function headersOf(row: MessageRow, repliesTo: string[], options: { self: string[]; all: boolean }): ReplyHeaders {
  const own = options.self.map(bareAddress);
  const asked = own.includes(bareAddress(row.from_addr)) ? [] : repliesTo.map(bareAddress);
  const [replyTo, ...others] = asked.filter((address) => !own.includes(address));
  const headers = replyHeaders({ ...row, replyTo }, options);
  const to = [...new Set([...headers.to, ...others])];
  const cc = headers.cc.filter((address) => !to.includes(address));
  const named = withNames([row.cc_addrs, row.to_addrs, row.from_addr, ...repliesTo].flatMap(splitAddresses));
  return { ...headers, to: to.map(named), cc: cc.map(named) };
}

/** Gives an address the name that stands beside it in the message; the last one counts. */
function withNames(people: string[]): (address: string) => string {
  const names = new Map(people.filter((person) => person.includes('<')).map((person) => [bareAddress(person), person]));
  return (address) => names.get(address) ?? address;
}

export async function forwardDraft(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
): Promise<ForwardPrefill | null> {
  const row = storedMessage(mailbox, accountId, message);
  const opened = row && (await mailbox.open(accountId, message));
  if (!opened) return null;
  return {
    to: [],
    subject: forwardSubject(row.subject),
    text: bodyOf(mailbox, accountId, row, opened, droppedAttachmentsNote(opened.attachments)),
    noSignature: true,
  };
}

function bodyOf(mailbox: Mailbox, accountId: number, row: MessageRow, { text }: OpenedMessage, note = ''): string {
  const quoted = note + quote(text, row.from_addr, row.date_utc);
  return composeBody({ signature: mailbox.signature(accountId), quoted });
}

/** What a forward says about the files it leaves behind. */
export function droppedAttachmentsNote(attachments: readonly unknown[]): string {
  return attachments.length === 0
    ? ''
    : `\n[${attachments.length} attachment(s) on the original were not forwarded.]\n`;
}
