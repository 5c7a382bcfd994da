import type { OpenedMessage } from '../../../bridge/operations/reading.ts';
import { call } from '../../kit/call.ts';
import { $, make, onPress, textButton } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { counted, displayName } from '../../kit/words.ts';
import { adoptMailbox } from '../composer/mailbox-in-hand.ts';
import { refreshList } from '../list/refresh.ts';
import { nowOpen, reading, showNothing } from '../open-conversation.ts';
import { acctOf } from '../row-keys.ts';
import { accountId, drawnForPaper, googleKeepsMail, items, printOnlyLatest, type Row } from '../state.ts';
import { actionBar } from './actions.ts';
import { messageBlock } from './message.ts';
import type { ReadMessage } from './read-message.ts';

/** In a longer conversation the middle is folded away. */
const FOLD_OVER = 5;
const NAMES_ON_FOLD = 3;
/** Drawn by one press, the latest first: hundreds would take a quarter of a minute. */
const MOST_UNFOLDED = 50;
/** Pixels between the head, which stays in sight, and the message that reading begins with. */
const ABOVE_BEGINNING = 16;
/** A shorter conversation is read faster than its summary. */
const SUMMARISE_FROM = 3;

/** Opens `items[index]` in the reader. */
export async function openThread(index: number): Promise<void> {
  const row = items[index];
  const isOver = nowOpen(index);
  if (!row) return;
  const pane = $('reader');
  pane.replaceChildren();
  pane.scrollTop = 0;
  if (row.accountId !== undefined && row.accountId !== accountId) await adoptMailbox(row.accountId);
  if (isOver()) return;
  const messages = await messagesOf(row);
  if (isOver()) return;
  const newest = messages?.at(-1);
  if (!messages || !newest) {
    const why = messages ? 'That conversation is no longer here.' : 'That conversation could not be read.';
    return showNothing(why);
  }
  // The server can have lost or got back some of it since the list was drawn.
  const top = head({ ...row, onlyHere: messages.every(({ gone }) => gone) }, messages, newest);
  pane.append(top);
  const { parts, beginning, whole } = await drawMessages(messages, isOver);
  if (isOver()) return;
  pane.append(...parts);
  if (beginning && !drawnForPaper) {
    pane.scrollTop += beginning.getBoundingClientRect().top - top.getBoundingClientRect().bottom - ABOVE_BEGINNING;
  }
  // Nobody has read what is only printed.
  if (!whole || drawnForPaper) return;
  if (isInSight()) return markRead(row, messages);
  whenSeen = async () => {
    if (!isOver()) await markRead(row, messages);
  };
}

const isInSight = (): boolean => $('reader').offsetHeight > 0;

/** Waits for the reading pane, which can be put away: what nobody sees is not read. */
let whenSeen: (() => Promise<void>) | null = null;

new ResizeObserver(() => {
  if (!whenSeen || !isInSight()) return;
  void whenSeen();
  whenSeen = null;
}).observe($('reader'));

interface Listed extends ReadMessage {
  unread: boolean;
  gone?: boolean;
}

/** Oldest first. Null when they cannot be read. */
async function messagesOf(row: Row): Promise<Listed[] | null> {
  const mailbox = acctOf(row);
  if (!row.threadId) return [{ ...row, accountId: mailbox }];
  const found = await call(vtr.conversation(mailbox, row.threadId)).catch(() => null);
  return found?.slice(printOnlyLatest ? -1 : 0).map((message) => ({ ...message, accountId: mailbox })) ?? null;
}

function head(row: Row, messages: ReadMessage[], newest: ReadMessage): HTMLElement {
  const count = messages.length > 1 ? `${counted(messages.length, 'message')} · ` : '';
  const title = make(
    'div',
    'read-title',
    make('h2', 'read-subj', row.subject || '(no subject)'),
    make('p', 'read-sub', count + (displayName(row.from) || 'unknown sender')),
  );
  const actions = row.threadId ? [...summaryButton(row, messages.length), actionBar(row, messages, newest)] : [];
  return make('header', 'read-head', title, ...actions);
}

function summaryButton(row: Row, count: number): HTMLElement[] {
  const { assistant } = neighbours;
  if (!assistant || count < SUMMARISE_FROM || googleKeepsMail(acctOf(row))) return [];
  const button = textButton('Summarise', 'btn btn-sm btn-quiet read-summarise');
  button.dataset.action = 'summarise';
  button.addEventListener('click', () => void assistant.summarise(row, button));
  return [button];
}

interface Drawn {
  parts: HTMLElement[];
  /** Where reading begins: at the first message that is unread, else at the newest. */
  beginning: HTMLElement | null;
  /** False when a message could not be read: the conversation then stays unread. */
  whole: boolean;
}

async function drawMessages(messages: Listed[], isOver: () => boolean): Promise<Drawn> {
  const folded = messages.length > FOLD_OVER && !drawnForPaper ? messages.slice(1, -2) : [];
  const shown = messages.filter((message) => !folded.includes(message));
  const first = shown.find(({ unread }) => unread) ?? shown.at(-1);
  const drawn: Drawn = { parts: [], beginning: null, whole: true };
  for (const message of shown) {
    const { block, read } = await drawMessage(message, messages.length > 1);
    if (isOver()) break;
    drawn.parts.push(block);
    drawn.whole &&= read;
    if (message === first) drawn.beginning = block;
  }
  if (folded.length > 0) drawn.parts.splice(1, 0, foldedBar(folded));
  return drawn;
}

async function drawMessage(message: ReadMessage, inThread: boolean): Promise<{ block: HTMLElement; read: boolean }> {
  let opened: OpenedMessage | null;
  try {
    opened = await call(vtr.openMessage(message.accountId, message));
  } catch {
    return { block: lineInPlace('That message could not be read.', inThread), read: false };
  }
  const block = opened
    ? messageBlock(opened, message, inThread)
    : lineInPlace('That message is not on this computer.', inThread);
  return { block, read: true };
}

const lineInPlace = (words: string, inThread: boolean): HTMLElement =>
  make('article', inThread ? 'read-msg in-thread' : 'read-msg', make('p', 'fine', words));

function foldedBar(folded: ReadMessage[]): HTMLElement {
  const names = [...new Set(folded.map(({ from }) => displayName(from)))];
  const rest = names.length - NAMES_ON_FOLD;
  const others = rest > 0 ? ` and ${counted(rest, 'other')}` : '';
  const bar = make(
    'button',
    'thread-fold',
    `${folded.length} earlier messages — ${names.slice(0, NAMES_ON_FOLD).join(', ')}${others}`,
  );
  bar.type = 'button';
  bar.dataset.action = 'expand-thread';
  onPress(bar, async () => {
    const hadFocus = document.activeElement === bar;
    bar.disabled = true;
    const blocks: HTMLElement[] = [];
    for (const message of folded.slice(-MOST_UNFOLDED)) blocks.push((await drawMessage(message, true)).block);
    const rest = folded.slice(0, -MOST_UNFOLDED);
    bar.replaceWith(...(rest.length > 0 ? [foldedBar(rest)] : []), ...blocks);
    const [first] = blocks;
    // Meanwhile the person can have gone on elsewhere.
    const at = document.activeElement;
    if (!first || !hadFocus || !(at === document.body || $('reader').contains(at))) return;
    first.tabIndex = -1;
    first.focus({ preventScroll: true });
  });
  return bar;
}

/** One request for the whole conversation. It is read here at once, so nothing waits for the server. */
async function markRead(row: Row, messages: Listed[]): Promise<void> {
  if (!messages.some(({ unread }) => unread)) return;
  const mailbox = acctOf(row);
  const marking = row.threadId ? vtr.markThreadRead(mailbox, row.threadId) : vtr.markRead(mailbox, row);
  marking.catch(() => {});
  await refreshList().catch(() => {});
}

reading.open = openThread;
