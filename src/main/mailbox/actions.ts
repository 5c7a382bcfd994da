import { bareAddress, GONE, type MessageBrief, THREAD_KEY } from '@veltrane/desktop-core';
import type { FlagsChanged, ListLeft } from '../../bridge/operations/actions.ts';
import type { MarkedRead } from '../../bridge/operations/reading.ts';
import type { ImapSession } from '../../sync/imap.ts';
import { type OneClickOptions, postOneClick, unsubscribeOf } from '../../sync/list-unsubscribe.ts';
import { refused } from '../../sync/refusals.ts';
import { messageOf } from '../log.ts';
import { asDeed, type PressedAt, tellServer } from './deed-connection.ts';
import { FLAGGED, isSeen, isSeenFlag, parseFlags, SEEN } from './flags.ts';
import { binsOf, isOthersFolder, isSetAside } from './folder-use.ts';
import { isGone, onServer } from './gone.ts';
import type { Mailbox } from './index.ts';
import { noteMovedInto } from './moved-into.ts';
import { setAccountPref } from './prefs.ts';
import { type MessageRef, storedMessage } from './reader.ts';
import { integrityOf } from './stored-body.ts';

export type { FlagsChanged, ListLeft, MarkedRead };

// What takes a message out of its folder happens on the server first, message by message, and here only for what the
// server did. What changes a flag happens here first and stays when the server cannot be told.

type Row<Column extends keyof MessageBrief = never> = Pick<MessageBrief, 'account_id' | keyof MessageRef | Column>;

const keyOf = ({ account_id: accountId, folder, uidvalidity, uid }: Row) => ({
  accountId,
  folder,
  uidvalidity,
  uid,
});

/** Takes a message that the server no longer has at this place out of the local copy. */
export function dropLocal({ store }: Mailbox, accountId: number, { folder, uidvalidity, uid }: MessageRef): void {
  store.unindexMessage({ accountId, folder, uidvalidity, uid });
  store
    .sql('DELETE FROM messages WHERE account_id = ? AND folder = ? AND uidvalidity = ? AND uid = ?')
    .run(accountId, folder, uidvalidity, uid);
}

/**
 * Answers how many moved. They come back under their new numbers when the target is next fetched. A message that the
 * server turns out not to have is judged at once, as the next look through its folder would.
 */
export async function moveMessages(
  mailbox: Mailbox,
  client: ImapSession,
  messages: MessageBrief[],
  target: string,
): Promise<number> {
  let count = 0;
  for (const message of toMove(mailbox, asMoved(mailbox, messages), target)) {
    const key = keyOf(message);
    // Before the move: a fetch may meet the message in its new folder before this hears that it is there. Without its
    // marks it would be new mail, and rules would move it again.
    const takeBack = mailbox.store.noteMoved(key);
    const { moved, ...place } = await client
      .moveMessage(key.folder, key.uid, target, { uidvalidity: key.uidvalidity })
      .catch((failure) => {
        takeBack();
        throw failure;
      });
    if (moved) {
      count += 1;
      mailbox.store.atomic(() => {
        if (takeBack()) {
          // As they are by now: the server took its time.
          mailbox.store.noteMoved(key);
          dropLocal(mailbox, key.accountId, key);
        } else {
          // A fetch was faster. What is there has the marks of a moment ago.
          mailbox.store.noteMissing(key);
        }
      });
      noteMovedInto(mailbox, key.accountId, target);
      if (place.uid !== null && place.uidvalidity !== null) {
        const { uid, uidvalidity } = place;
        mailbox.deeds.of(key.accountId).noteMoved(key, { folder: target, uid, uidvalidity });
      }
    } else {
      takeBack();
      mailbox.store.noteMissing(key);
    }
  }
  return count;
}

const movedTo = (mailbox: Mailbox, message: Row): MessageRef | null =>
  mailbox.deeds.of(message.account_id).movedTo(message);

/** Where deeds before this one took them. */
const asMoved = (mailbox: Mailbox, messages: MessageBrief[]): MessageBrief[] =>
  messages.map((message) => ({ ...message, ...movedTo(mailbox, message) }));

/** What lies in other people's folders stays there, unless nobody wrote to the person as well. */
function toMove(mailbox: Mailbox, messages: MessageBrief[], target: string): MessageBrief[] {
  const elsewhere = messages.filter(({ folder }) => folder !== target);
  const isOthers = isOthersFolder(mailbox, elsewhere[0]?.account_id ?? 0);
  const own = elsewhere.filter(({ folder }) => !isOthers(folder));
  return own.some(({ outbound }) => !outbound) ? own : elsewhere;
}

export async function deleteThread(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  pressedAt: PressedAt = null,
): Promise<{ moved: number; trash?: string }> {
  const messages = onServer(mailbox.store.threadMessages({ accountId, threadId }), 'It can be deleted for good.');
  if (messages.length === 0) return { moved: 0 };
  return asDeed(mailbox, { accountId, pressedAt }, async (client) => {
    const trash = await client.findTrash();
    if (!trash) {
      throw refused(
        'NO_TRASH',
        'Your mail server has no Trash folder, so there is nowhere safe to move this. Marking it done keeps it out of your way without deleting anything.',
      );
    }
    setAccountPref(mailbox, accountId, 'trashFolder', trash);
    const moved = await moveMessages(mailbox, client, messages, trash);
    mailbox.store.forgetRuleActions({ accountId, threadId });
    return { moved, trash };
  });
}

export async function moveThread(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  target: string,
  { pressedAt = null, byRule = false }: { pressedAt?: PressedAt; byRule?: boolean } = {},
): Promise<{ moved: number; folder?: string }> {
  const folder = target.trim();
  if (folder === '') throw refused('NO_FOLDER', 'Pick a folder to move it to.');
  const whole = mailbox.store.threadMessages({ accountId, threadId });
  const liesAside = isSetAside(mailbox, accountId);
  // What the person threw away stays there when a rule files the rest.
  const wanted = byRule ? whole.filter((message) => !liesAside(message.folder)) : whole;
  const messages = onServer(wanted, 'So it cannot be moved.');
  if (messages.length === 0) return { moved: 0 };
  const moved = await asDeed(mailbox, { accountId, pressedAt }, async (client) => {
    // On its way a message is in no folder, and what answers and forwards new mail would pass it over for good.
    if (!liesAside(folder)) {
      await mailbox.autoSend(accountId).catch((failure) => mailbox.log(`no automatic mail: ${messageOf(failure)}`));
    }
    // Nor does a rule take back what the person did while it waited.
    const still = byRule ? messages.filter((message) => !movedTo(mailbox, message)) : messages;
    return moveMessages(mailbox, client, still, folder);
  });
  mailbox.store.forgetRuleActions({ accountId, threadId });
  return { moved, folder };
}

/**
 * There is no Trash behind this, so only what lies in the server's own bins goes, and a conversation that only this
 * computer has.
 */
export async function deleteForever(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  pressedAt: PressedAt = null,
): Promise<{ deleted: number }> {
  const messages = mailbox.store.threadMessages({ accountId, threadId });
  if (messages.every(isGone)) return { deleted: dropForGood(mailbox, accountId, messages) };
  return asDeed(mailbox, { accountId, pressedAt }, async (client) => {
    const bins = await binsOf(client);
    const doomed = asMoved(mailbox, messages).filter(({ folder }) => bins.has(folder));
    if (doomed.length === 0) {
      throw refused(
        'NOT_IN_TRASH',
        'Only mail in Trash or Junk can be deleted for good. Delete moves it to Trash first.',
      );
    }
    dropForGood(mailbox, accountId, doomed.filter(isGone));
    const there = doomed.filter((message) => !isGone(message));
    for (const [folder, inFolder] of Map.groupBy(there, (message) => message.folder)) {
      // Under another numbering of the folder the same number is another message.
      for (const [uidvalidity, group] of Map.groupBy(inFolder, (message) => message.uidvalidity)) {
        await client.deleteForever(
          folder,
          group.map(({ uid }) => uid),
          { uidvalidity },
        );
        dropForGood(mailbox, accountId, group);
      }
    }
    return { deleted: doomed.length };
  });
}

/** With the stored bytes, unless another mailbox holds the same. Answers how many there were. */
function dropForGood(mailbox: Mailbox, accountId: number, messages: MessageBrief[]): number {
  if (messages.length === 0) return 0;
  mailbox.store.atomic(() => {
    for (const message of messages) dropLocal(mailbox, accountId, message);
    mailbox.store.owe({ kind: 'clear-up' });
  });
  return messages.length;
}

/** Here first: the person has read it, whether or not the server can be told. */
export async function markRead(mailbox: Mailbox, accountId: number, message: MessageRef): Promise<MarkedRead> {
  const copies = mailbox.store.copiesOf({ ...mailbox.readPlaces.now(accountId, message), accountId });
  if (copies.length === 0) return { changed: false };
  if (markSeenHere(mailbox, copies) === 0) return { changed: false, alreadyRead: true };
  const server = await flagOnServer(mailbox, accountId, copies, { flag: SEEN, on: true, deed: 'mark read' });
  return { changed: true, server };
}

export async function markUnread(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  pressedAt: PressedAt = null,
): Promise<FlagsChanged> {
  const { store } = mailbox;
  const messages = store.threadMessages({ accountId, threadId });
  if (messages.length === 0) return { changed: 0 };
  store.atomic(() => {
    for (const message of messages) {
      store.setFlags({ ...keyOf(message), flags: parseFlags(message.flags).filter((flag) => !isSeenFlag(flag)) });
    }
  });
  const server = await flagOnServer(mailbox, accountId, messages, {
    flag: SEEN,
    on: false,
    deed: 'mark unread',
    pressedAt,
  });
  return { changed: messages.length, server };
}

export async function markThreadRead(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  pressedAt: PressedAt = null,
): Promise<FlagsChanged> {
  const messages = mailbox.store.threadMessages({ accountId, threadId });
  if (messages.length === 0) return { changed: 0 };
  const changed = markSeenHere(mailbox, messages);
  if (changed === 0) return { changed, server: true };
  const server = await flagOnServer(mailbox, accountId, messages, {
    flag: SEEN,
    on: true,
    deed: 'mark read',
    pressedAt,
  });
  return { changed, server };
}

/** Answers how many were unread. */
function markSeenHere({ store }: Mailbox, messages: Row<'flags'>[]): number {
  const unread = messages.filter(({ flags }) => !isSeen(parseFlags(flags)));
  if (unread.length === 0) return 0;
  // Each by itself would be written to the disk by itself.
  store.atomic(() => {
    for (const message of unread) store.setFlags({ ...keyOf(message), flags: [...parseFlags(message.flags), SEEN] });
  });
  return unread.length;
}

export async function setStarred(
  mailbox: Mailbox,
  accountId: number,
  threadId: string,
  starred: boolean,
  pressedAt: PressedAt = null,
): Promise<{ changed: boolean; starred: boolean; server: boolean }> {
  const changed = mailbox.store.setStarred({ accountId, threadId, starred });
  const messages = mailbox.store.threadMessages({ accountId, threadId });
  const server = await flagOnServer(mailbox, accountId, messages, {
    flag: FLAGGED,
    on: starred,
    deed: 'star',
    pressedAt,
  });
  return { changed, starred, server };
}

/** Each message that is still so marked when its turn comes. True as well when the server has none of them. */
async function flagOnServer(
  mailbox: Mailbox,
  accountId: number,
  messages: MessageBrief[],
  { flag, on, deed, pressedAt = null }: { flag: string; on: boolean; deed: string; pressedAt?: PressedAt },
): Promise<boolean> {
  const there = messages.filter((message) => !isGone(message));
  if (there.length === 0) return true;
  return tellServer(mailbox, { accountId, pressedAt }, deed, async (client) => {
    let isMissing = false;
    for (const message of there) {
      const moved = movedTo(mailbox, message);
      const { folder, uid, uidvalidity } = moved ?? message;
      const key = { accountId, folder, uid, uidvalidity };
      const now = mailbox.store.getMessage(key);
      const isOn = flag === SEEN ? isSeen(parseFlags(now?.flags)) : now?.starred === 1;
      if (now && isOn !== on) continue;
      // Where it was moved to it may not have been fetched yet.
      const isThere = (now || moved) && (await client.setFlag(folder, uid, flag, on, { uidvalidity }));
      if (isThere) mailbox.store.noteServerFlag(key, flag, on);
      else isMissing = true;
    }
    if (isMissing) throw refused('NOT_THERE', 'Another program has moved or deleted it.');
  });
}

/** Marks everything Done that is still open from one sender. Nothing else is: taking Done off these undoes exactly it. */
export function doneFromSender({ store }: Mailbox, accountId: number, address: string): { threadIds: string[] } {
  const sender = address.trim().toLowerCase();
  if (!sender.includes('@')) return { threadIds: [] };
  const rows = store.sql(OPEN_FROM).all({ accountId, sender }) as { threadId: string; from_addr: string }[];
  const threadIds = new Set(
    rows.filter((row) => bareAddress(row.from_addr) === sender).map(({ threadId }) => threadId),
  );
  store.atomic(() => {
    for (const threadId of threadIds) store.setDone({ accountId, threadId, done: true });
  });
  return { threadIds: [...threadIds] };
}

/**
 * Old mail, fetched later into a conversation that is Done, carries no time of its own. The index holds the addresses:
 * only rows of this sender are read.
 */
const OPEN_FROM = `
  SELECT threadId, from_addr FROM (
    SELECT ${THREAD_KEY} AS threadId, from_addr, fetched_at FROM messages INDEXED BY messages_people
    WHERE account_id = @accountId AND done_at IS NULL AND absent < ${GONE} AND instr(lower(from_addr), @sender) > 0
  ) AS unsettled
  WHERE fetched_at IS NOT 0 OR NOT EXISTS (
    SELECT 1 FROM messages
    WHERE account_id = @accountId AND ${THREAD_KEY} = unsettled.threadId AND done_at IS NOT NULL
  )
  ORDER BY fetched_at`;

/** Only ever asks the address that the stored message itself names. */
export async function leaveList(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
  options: OneClickOptions = {},
): Promise<ListLeft> {
  const hash = storedMessage(mailbox, accountId, message)?.blob_hash;
  if (!hash || integrityOf(mailbox.store, hash) !== 'ok') return { ok: false, status: 0, why: 'missing' };
  const ways = unsubscribeOf(await mailbox.bodies.parsed(hash));
  if (!ways?.https || !ways.oneClick) return { ok: false, status: 0, why: 'not-one-click' };
  return { ...(await postOneClick(ways.https, options)), host: ways.host };
}
