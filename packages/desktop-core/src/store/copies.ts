import { isSeen } from './flags.ts';
import type { MessageRow } from './messages.ts';

type Copy = Pick<MessageRow, 'folder' | 'blob_hash' | 'flags' | 'done_at' | 'starred' | 'snoozed_until'>;

/**
 * The same bytes in several folders are one message, as where a server also shows all mail in a folder of its own. It is
 * shown where it lies nearest to the top, and what was done with one copy was done with the message.
 */
export function oneOfEach<Message extends Copy>(messages: Message[]): Message[] {
  const known = Map.groupBy(messages, (message) => message.blob_hash);
  return messages.flatMap((message) => {
    const copies = (message.blob_hash !== null && known.get(message.blob_hash)) || [message];
    if (copies.length === 1) return message;
    return copies.reduce(nearest) === message ? joined(message, copies) : [];
  });
}

const depthOf = ({ folder }: Copy): number => (folder === 'INBOX' ? 0 : folder.length);
const nearest = <Message extends Copy>(one: Message, other: Message): Message =>
  depthOf(other) < depthOf(one) ? other : one;

function joined<Message extends Copy>(message: Message, copies: Message[]): Message {
  const read = copies.find(({ flags }) => isSeen(flags)) ?? message;
  return {
    ...message,
    flags: read.flags,
    done_at: copies.find(({ done_at }) => done_at !== null)?.done_at ?? null,
    starred: copies.some(({ starred }) => starred === 1) ? 1 : 0,
    snoozed_until: copies.find(({ snoozed_until }) => snoozed_until !== null)?.snoozed_until ?? null,
  };
}
