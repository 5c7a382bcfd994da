import { addressList, addressOf, cut, type Ms } from '@veltrane/desktop-core';

/** The message being answered: a parsed one by the first names, or a stored row by the second. */
export interface AnsweredMessage {
  replyTo?: string | null;
  from?: string | null;
  to?: string | string[] | null;
  cc?: string | string[] | null;
  references?: string | string[] | null;
  messageId?: string | null;
  subject?: string | null;
  from_addr?: string | null;
  to_addrs?: string | null;
  cc_addrs?: string | null;
  refs?: string | null;
  message_id?: string | null;
}

export interface ReplyHeaders {
  to: string[];
  cc: string[];
  subject: string;
  inReplyTo: string | null;
  references: string | null;
}

/** Whom a reply goes to. To a message of the person's own, it goes to those who got that message. */
export function replyHeaders(
  message: AnsweredMessage,
  { self, all = false }: { self: string | string[]; all?: boolean },
): ReplyHeaders {
  const own = ownAddresses(self);
  const sender = addressOf(message.replyTo) ?? senderOf(message);
  const earlierTo = addressList(message.to ?? message.to_addrs);
  const earlierCc = addressList(message.cc ?? message.cc_addrs);
  const except = (addresses: string[], left: (string | null)[]) =>
    addresses.filter((address) => address !== '' && !left.includes(address));

  const isOwn = sender !== null && own.includes(sender);
  const others = isOwn ? except(earlierTo, own) : [];
  // A note the person sent only to themselves is answered to themselves.
  const to = others.length > 0 || sender === null ? others : [sender];
  const copied = isOwn ? except(earlierCc, [...own, ...to]) : except([...earlierTo, ...earlierCc], [...own, sender]);

  const messageId = message.messageId ?? message.message_id ?? null;
  const chain = [message.references ?? message.refs ?? []].flat().join(' ').split(/\s+/);
  return {
    to,
    cc: all ? [...new Set(copied)] : [],
    subject: replySubject(message.subject),
    inReplyTo: messageId,
    references: [...chain, messageId ?? ''].filter((id) => id !== '').join(' ') || null,
  };
}

export function replySubject(subject: string | null | undefined): string {
  return prefixed(subject, 'Re: ', /^re:/i);
}

export function forwardSubject(subject: string | null | undefined): string {
  return prefixed(subject, 'Fwd: ', /^fwd?:/i);
}

function prefixed(subject: string | null | undefined, prefix: string, had: RegExp): string {
  const trimmed = (subject ?? '').trim();
  return cut(had.test(trimmed) ? trimmed : prefix + (trimmed || '(no subject)'));
}

/** As lists write dates: nobody counts the seconds of a letter. */
const WHEN = { dateStyle: 'medium', timeStyle: 'short' } as const;

/** The quoted block under a reply or a forward. */
export function quote(
  text: string | null | undefined,
  from: string | null | undefined,
  date: Ms | Date | null,
): string {
  const when = date === null ? '' : new Date(date).toLocaleString(undefined, WHEN);
  const lines = (text ?? '').split('\n').map((line) => `> ${line}`);
  return `\n\nOn ${when}, ${from ?? ''} wrote:\n${lines.join('\n')}\n`;
}

/** Lays out a body: the person's words or room for them, the sign-off, what is quoted. The composer's page does alike. */
export function composeBody({ yours = '', signature = '', quoted = '' }): string {
  const blocks = [yours.trimEnd()];
  // RFC 3676 section 4.3: the blank after the hyphens belongs to the line.
  if (signature) blocks.push(`-- \n${signature.trimEnd()}`);
  if (quoted) {
    blocks.push(
      quoted
        .replace(/^\n+/, '')
        .trimEnd()
        .replace(/\n{3,}/g, '\n\n'),
    );
  }
  return blocks.length === 1 && blocks[0] === '' ? '' : `${blocks.join('\n\n')}\n`;
}

/** Which of the person's addresses a message was written to; null when it came by a forward or a catch-all. */
export function identityWrittenTo(message: AnsweredMessage, addresses: string | string[]): string | null {
  const own = ownAddresses(addresses);
  const sender = senderOf(message);
  // A conversation goes on from the address it was started from.
  if (sender !== null && own.includes(sender)) return sender;
  const to = addressList(message.to ?? message.to_addrs);
  const cc = addressList(message.cc ?? message.cc_addrs);
  return own.find((address) => to.includes(address)) ?? own.find((address) => cc.includes(address)) ?? null;
}

const senderOf = (message: AnsweredMessage): string | null => addressOf(message.from ?? message.from_addr);

const ownAddresses = (addresses: string | string[]): string[] =>
  [addresses].flat().flatMap((address) => addressOf(address) ?? []);
