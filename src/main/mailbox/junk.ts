import { addressOf, type MessageBrief } from '@veltrane/desktop-core';
import type { Junked, NotJunked } from '../../bridge/operations/actions.ts';
import { refused } from '../../sync/refusals.ts';
import { moveMessages } from './actions.ts';
import { asDeed } from './deed-connection.ts';
import { onServer } from './gone.ts';
import type { Mailbox } from './index.ts';
import { setAccountPref } from './prefs.ts';
import { setRules } from './rules.ts';

export type { Junked, NotJunked };

/**
 * Moves what others wrote in a conversation to Junk. The sender is remembered as an ordinary rule, which the person can
 * read, switch off or remove, and nowhere else.
 */
export async function junkThread(mailbox: Mailbox, accountId: number, threadId: string): Promise<Junked> {
  const messages = onServer(mailbox.store.threadMessages({ accountId, threadId }), 'So it cannot be moved.');
  if (messages.length === 0) return { moved: 0 };
  const { moved, junk } = await asDeed(mailbox, { accountId }, async (client) => {
    const found = await client.findJunk();
    if (!found) {
      throw refused(
        'NO_JUNK',
        'Your mail server has no Junk folder, so there is nowhere to put this. Marking it Done keeps it out of your way.',
      );
    }
    setAccountPref(mailbox, accountId, 'junkFolder', found);
    return {
      moved: await moveMessages(mailbox, client, messages.filter(isOthers), found),
      junk: found,
    };
  });
  mailbox.store.forgetRuleActions({ accountId, threadId });
  const sender = junkSenderOf(messages);
  return { moved, junk, sender, remembered: sender !== null && remember(mailbox, accountId, sender, junk) };
}

export async function notJunkThread(mailbox: Mailbox, accountId: number, threadId: string): Promise<NotJunked> {
  const messages = onServer(mailbox.store.threadMessages({ accountId, threadId }), 'So it cannot be moved.');
  if (messages.length === 0) return { moved: 0 };
  const moved = await asDeed(mailbox, { accountId }, (client) =>
    moveMessages(mailbox, client, messages.filter(isOthers), 'INBOX'),
  );
  mailbox.store.forgetRuleActions({ accountId, threadId });
  const sender = junkSenderOf(messages);
  return { moved, sender, forgotten: sender !== null && forget(mailbox, accountId, sender) };
}

const isOthers = (message: MessageBrief): boolean => !message.outbound;

/** Who wrote last, of the others. */
const junkSenderOf = (messages: MessageBrief[]): string | null => addressOf(messages.findLast(isOthers)?.from_addr);

const junkRuleId = (accountId: number, sender: string): string => `junk:${accountId}:${sender}`;

/** False also when there is no room for another rule. */
function remember(mailbox: Mailbox, accountId: number, sender: string, junk: string): boolean {
  const id = junkRuleId(accountId, sender);
  const rules = mailbox.rules();
  // The person may have switched it off.
  if (rules.some((rule) => rule.id === id)) return false;
  const rule = {
    id,
    name: `Junk: ${sender}`,
    enabled: true,
    stop: true,
    accountId,
    match: 'all',
    when: [{ field: 'from', op: 'address', value: sender }],
    then: [{ action: 'move', folder: junk }],
  };
  return setRules(mailbox, [...rules, rule]).count > rules.length;
}

function forget(mailbox: Mailbox, accountId: number, sender: string): boolean {
  const id = junkRuleId(accountId, sender);
  const rules = mailbox.rules();
  const others = rules.filter((rule) => rule.id !== id);
  if (others.length === rules.length) return false;
  setRules(mailbox, others);
  return true;
}
