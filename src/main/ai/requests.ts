/*
 * Turns mail into one request to the connected account's server, and its reply into an `AiAnswer`.
 * Each action first rules out accounts whose mail must stay off servers, then gathers the mail and
 * builds one `Hider` from the people in its headers and those this computer knows. Senders,
 * subjects and texts pass through that `Hider` before `ask` sends them, and `answered` uses the
 * same one to put the words back. A `Hider` therefore belongs to a single request: another would
 * number its marks differently.
 */
import type { ServiceAttachment, Store } from '@veltrane/desktop-core';
import type { AiAnswer } from '../../bridge/operations/ai.ts';
import type { OpenedMessage } from '../../bridge/operations/reading.ts';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { beginningOf, Hider } from './hide-names.ts';
import { knownPeople } from './known-people.ts';

// Each of these runs because a person pressed its button, and none sends mail.

const PATHS = {
  summarise: '/api/desktop/v1/ai/mail/summarise/',
  draft: '/api/desktop/v1/ai/mail/draft/',
  today: '/api/desktop/v1/ai/mail/today/',
} as const;

// The service's own limits. Whatever is longer is cut here, so that it never refuses a request for its size.
const MOST_MESSAGES = 50;
/**
 * Holds for each account's inbox and again for all of them together.
 */
const MOST_ITEMS = 50;
const MESSAGE_CHARS = 6000;
const INSTRUCTION_CHARS = 1000;
/** The store cuts its previews at 300, wherever that is: a longer one than this may end inside an address. */
const PREVIEW_CHARS = 298;

/**
 * Covers the reading of the body as well as the wait for the first byte.
 */
const TIME_LIMIT_MS = 60_000;

/** A report about an answer can go to these. */
const AI_COMPANIES = ['openai', 'anthropic', 'google', 'xai'];

export const WORDS = {
  notConnected: 'Connect an account to use AI here.',
  noToken: 'The saved sign-in could not be read. Connect again.',
  noAddress: 'The address for your account could not be read.',
  offline: 'Your computer could not reach the server.',
  gone: 'This account is no longer connected. Connect again.',
  failed: 'The server could not do that just now.',
  empty: 'Nothing came back.',
  nothingToSum: 'There is nothing in this conversation to summarise.',
  nothingWaiting: 'Nothing is waiting for your reply.',
  offServers: 'A mailbox signed in with Google never goes to AI.',
} as const;

export interface AiDeps {
  mailbox: Mailbox;
  store: Store;
  attachment: ServiceAttachment;
  /** Opens the sealed token. Nobody keeps a copy. */
  tokenOf(): string | null;
}

const refused = (why: keyof typeof WORDS): AiAnswer => ({ ok: false, why: WORDS[why] });
/**
 * `connect` tells the caller that connecting an account is the way out.
 */
const connectFirst = (why: keyof typeof WORDS): AiAnswer => ({ ok: false, why: WORDS[why], connect: true });

/** Google allows no AI on its mail. Where that cannot be read, it counts as Google's. */
function keptOff(mailbox: Mailbox, accountId: number): boolean {
  try {
    return mailbox.keepsMailOffServers(accountId);
  } catch {
    return true;
  }
}

async function summarise(accountId: number, threadId: string, deps: AiDeps): Promise<AiAnswer> {
  const { mailbox } = deps;
  if (keptOff(mailbox, accountId)) return refused('offServers');
  const messages: OpenedMessage[] = [];
  for (const message of mailbox.conversation(accountId, threadId).slice(-MOST_MESSAGES)) {
    // A letter that cannot be opened is left out, and the others keep their order.
    const opened = await mailbox.open(accountId, message).catch(() => null);
    if (opened) messages.push(opened);
  }
  // Also true when no letter could be opened, since `every` holds for an empty list.
  if (messages.every(({ text }) => text.trim() === '')) return refused('nothingToSum');
  const hider = new Hider(knownPeople(deps, messages.flatMap(peopleOn)));
  // The subject is hidden first, so a name in it gets the lowest number. Texts are cut before they
  // are hidden, because a cut afterwards could split a mark.
  return answered(hider, deps, 'summarise', {
    subject: hider.hide(messages.at(-1)?.subject ?? ''),
    messages: messages.map(({ from, date, text }) => ({
      from: hider.hide(from),
      date: writtenDate(date),
      text: hider.hide(beginningOf(text, MESSAGE_CHARS)),
    })),
  });
}

async function draft(accountId: number, ref: MessageRef, instruction: string, deps: AiDeps): Promise<AiAnswer> {
  const { mailbox } = deps;
  if (keptOff(mailbox, accountId)) return refused('offServers');
  const message = await mailbox.open(accountId, ref).catch(() => null);
  // Without the letter, the address book and the mailbox's own identities still hide names in the
  // instruction.
  const hider = new Hider(knownPeople(deps, message ? peopleOn(message) : []));
  const answer = await answered(hider, deps, 'draft', {
    instruction: hider.hide(beginningOf(instruction, INSTRUCTION_CHARS)),
    original: message && {
      from: hider.hide(message.from),
      date: writtenDate(message.date),
      subject: hider.hide(message.subject),
      text: hider.hide(beginningOf(message.text, MESSAGE_CHARS)),
    },
  });
  // Trimmed only here; the other two actions return the words as they came.
  return answer.ok ? { ...answer, text: answer.text.trim() } : answer;
}

async function today(accountIds: number[], deps: AiDeps): Promise<AiAnswer> {
  const { mailbox } = deps;
  const allowed = accountIds.filter((id) => !keptOff(mailbox, id));
  // An empty list of accounts is not refused for this reason; it ends in `nothingWaiting`.
  if (accountIds.length > 0 && allowed.length === 0) return refused('offServers');
  // Three accounts can give 150 threads, of which the 50 with the shortest wait remain. A missing
  // wait counts as 0 and comes first.
  const waiting = allowed
    .flatMap((id) => mailbox.inbox(id, { state: 'yours', limit: MOST_ITEMS }).threads)
    .sort((one, other) => (one.waitingMs ?? 0) - (other.waitingMs ?? 0))
    .slice(0, MOST_ITEMS);
  if (waiting.length === 0) return refused('nothingWaiting');
  const hider = new Hider(
    knownPeople(
      deps,
      waiting.flatMap(({ from, to }) => [from, to]),
    ),
  );
  return answered(hider, deps, 'today', {
    items: waiting.map(({ from, subject, preview, waitingMs }) => ({
      from: hider.hide(from),
      subject: hider.hide(subject),
      preview: hider.hide(beginningOf(preview, PREVIEW_CHARS)),
      waiting: waitedFor(waitingMs ?? 0),
    })),
  });
}

const peopleOn = ({ from, to, cc }: OpenedMessage): string[] => [from, ...to, ...cc];

/** In UTC, to the minute. */
const writtenDate = (at: number | null): string =>
  at === null ? '' : new Date(at).toISOString().slice(0, 16).replace('T', ' ');

/**
 * Rounds down: 90 minutes are "1 hour", 47 hours stay hours, and 48 to 71 hours are "2 days". "1
 * day" never appears.
 */
function waitedFor(ms: number): string {
  const hours = Math.floor(ms / 3_600_000);
  if (hours < 1) return 'under an hour';
  if (hours === 1) return '1 hour';
  return hours < 48 ? `${hours} hours` : `${Math.floor(hours / 24)} days`;
}

async function answered(hider: Hider, deps: AiDeps, action: keyof typeof PATHS, body: object): Promise<AiAnswer> {
  const answer = await ask(action, body, deps);
  // The count from `ask` is 0 and is replaced here. A refusal passes unchanged.
  return answer.ok ? { ...answer, text: hider.putBack(answer.text), hidden: hider.hidden } : answer;
}

/** Sends one request to the connected account's server, and nowhere else. */
async function ask(
  action: keyof typeof PATHS,
  body: object,
  { attachment, tokenOf }: Pick<AiDeps, 'attachment' | 'tokenOf'>,
): Promise<AiAnswer> {
  // Read once, so the address that is checked is the one the request goes to.
  const { state } = attachment;
  if (!state) return connectFirst('notConnected');
  const token = opened(tokenOf);
  if (!token) return connectFirst('noToken');
  if (!attachment.allows(state.serverUrl)) return refused('noAddress');
  let response: Response;
  let text: string;
  try {
    response = await fetch(new URL(PATHS[action], state.serverUrl), {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
      // A redirect would take the mail to another place.
      redirect: 'manual',
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    // Inside the `try`, because the connection can also break or time out halfway through the
    // body.
    text = await response.text();
  } catch {
    return refused('offline');
  }
  // Parsed before the status is looked at, because a refusal can bring its own sentence in
  // `detail`.
  const reply = parsed(text);
  const { status } = response;
  if (status === 401) return { ok: false, why: WORDS.gone, connect: true, status };
  // An unfollowed redirect ends here too, since its status is not in the 200s.
  if (!response.ok) return { ok: false, why: wordsIn(reply.detail) ?? WORDS.failed, status };
  const words = wordsIn(reply.text);
  return words === null ? refused('empty') : { ok: true, text: words, hidden: 0, ...whoAnswered(reply) };
}

function opened(tokenOf: () => string | null): string | null {
  // A token that cannot be unsealed is treated like one that is not there: both lead to `noToken`.
  try {
    return tokenOf();
  } catch {
    return null;
  }
}

function parsed(text: string): Record<string, unknown> {
  try {
    // `Object` turns `null` into `{}` and wraps a bare number, so reading a field from the result
    // never throws.
    return Object(JSON.parse(text));
  } catch {
    return {};
  }
}

/**
 * Blank text counts as none; other text is returned untrimmed.
 */
const wordsIn = (value: unknown): string | null => (typeof value === 'string' && value.trim() !== '' ? value : null);

/**
 * Keeps only printable ASCII of the model's name, at most 80 characters. A name with nothing left
 * is omitted, as is a provider that does not match the list exactly.
 */
function whoAnswered({ model, provider }: Record<string, unknown>): { model?: string; provider?: string } {
  const named =
    typeof model === 'string'
      ? model
          .replace(/[^ -~]/g, '')
          .trim()
          .slice(0, 80)
      : '';
  const company = AI_COMPANIES.find((key) => key === provider);
  return { ...(named && { model: named }), ...(company && { provider: company }) };
}

/** Checks of the running program put fixed answers in the place of these. */
export const mailai = { summarise, draft, today };
