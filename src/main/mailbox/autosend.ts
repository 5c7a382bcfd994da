import {
  type AutoMessage,
  type AutoVerdict,
  autoHeaders,
  codeOf,
  faultKind,
  messageOf,
  parseMessage,
  Refusal,
  shouldAutoReply,
  shouldForward,
} from '@veltrane/desktop-core';
import { type AutoSettings, oooOpen } from './away.ts';
import type { Mailbox } from './index.ts';
import { type NewMessage, newestArrival, newMail } from './new-mail.ts';
import { droppedAttachmentsNote } from './prefill.ts';
import { accountPref, setAccountPref } from './prefs.ts';
import { type MessageRef, storedMessage } from './reader.ts';
import { isBoundForBin } from './rules.ts';
import type { SendRequest } from './send.ts';

type Kind = keyof AutoSettings;
const KINDS: readonly Kind[] = ['ooo', 'forward'];

export interface AutoPass {
  replies: number;
  forwards: number;
  skipped: { kind: Kind; subject: string; reason: string }[];
}

const MOST_MESSAGES = 200;
const LONGEST_SUBJECT = 200;
const HOUR_MS = 3_600_000;
/** No honest message has more above its text, and reading megabytes of it would hold up every window. */
const LONGEST_HEAD = 256 * 1024;
/**
 * A message dated so long before it came is no new mail: an archive was imported, or a folder is fetched for the first
 * time or was numbered afresh.
 */
const OLD_MS = 7 * 86_400_000;

/** Mail whose headers cannot be read looks automatic, so it is neither answered nor forwarded. */
const UNREADABLE = { 'Auto-Submitted': 'auto-generated' };

/** Answers and forwards the mail that arrived since the last pass, where the person has asked for it. */
export function autoSend(
  mailbox: Mailbox,
  accountId: number,
  { now = Date.now() }: { now?: number },
): Promise<AutoPass> {
  return mailbox.autoSends.run(accountId, async () => {
    const pass: AutoPass = { replies: 0, forwards: 0, skipped: [] };
    // Until there is none: whoever asks meanwhile counts on what has come by then.
    while (await lookAtNewMail(mailbox, accountId, now, pass));
    return pass;
  });
}

/** Answers whether there may be more. */
async function lookAtNewMail(mailbox: Mailbox, accountId: number, now: number, pass: AutoPass): Promise<boolean> {
  const settings = settingsAt(mailbox, accountId, now);
  const seen = Number(accountPref(mailbox, accountId, 'autoSeen')) || 0;
  const kinds = KINDS.filter((kind) => settings[kind].enabled);
  if (kinds.length === 0) {
    // Nothing gathers while both are off: switching one on acts on what arrives afterwards.
    const newest = newestArrival(mailbox, accountId, seen);
    if (newest !== null) setAccountPref(mailbox, accountId, 'autoSeen', String(newest));
    return false;
  }

  const judge = judgeFor(mailbox, accountId, settings, now);
  const isUnwanted = isBoundForBin(mailbox, accountId, now);
  const messages = newMail(mailbox, accountId, seen, MOST_MESSAGES);
  for (const message of messages) {
    if (message.passedOver || message.outbound || isUnwanted(message)) continue;
    const headers = await headersOf(mailbox, accountId, message);
    for (const kind of kinds) {
      const verdict = judge[kind](message, headers);
      if (!verdict.send) {
        pass.skipped.push({ kind, subject: message.subject ?? '', reason: verdict.reason });
        continue;
      }
      const to = kind === 'ooo' ? (message.from_addr ?? '') : settings.forward.to;
      // Written with the queued message, so that neither is ever there without the other.
      const alongside = () => mailbox.store.recordAutoSend({ accountId, kind, to, at: now, ...told(message) });
      try {
        const request =
          kind === 'ooo' ? replyTo(message, settings.ooo.message) : await forwardOf(mailbox, accountId, message, to);
        await mailbox.send(accountId, { ...request, alongside });
        pass[kind === 'ooo' ? 'replies' : 'forwards'] += 1;
      } catch (failure) {
        if (mayPass(failure)) throw failure;
        mailbox.log(`no automatic mail about one message: ${messageOf(failure)}`);
        pass.skipped.push({ kind, subject: message.subject ?? '', reason: messageOf(failure) });
      }
    }
  }
  // Last, so that a pass that stops half-way skips nothing; what it did is in the ledger.
  const last = messages.at(-1);
  if (last) setAccountPref(mailbox, accountId, 'autoSeen', String(last.fetched_at));
  return last !== undefined;
}

/** With the out-of-office off on days that are not days away. */
function settingsAt(mailbox: Mailbox, accountId: number, now: number): AutoSettings {
  const settings = mailbox.autoSettings(accountId);
  const { open, reason } = oooOpen(settings.ooo, now);
  if (!settings.ooo.enabled || open) return settings;
  mailbox.log(`out-of-office is set but not answering: ${reason}`);
  return { ...settings, ooo: { ...settings.ooo, enabled: false } };
}

type Judge = (message: NewMessage, headers: AutoMessage['headers']) => AutoVerdict;

/** The ledger is read afresh for every message, so what a pass has already sent counts in it. */
function judgeFor(mailbox: Mailbox, accountId: number, settings: AutoSettings, now: number): Record<Kind, Judge> {
  const { store } = mailbox;
  const addressesOf = (id: number) => store.identities({ accountId: id }).map(({ address }) => address);
  const self = addressesOf(accountId);
  const accounts = store.sql('SELECT id FROM accounts').pluck().all() as number[];
  const ownAddresses = accounts.flatMap(addressesOf);
  const ledgerOf = (kind: Kind) => ({
    lastRepliedTo: (to: string) => store.lastAutoSend({ accountId, kind, to }),
    sentInLastHour: () => store.autoSendCount({ accountId, kind, since: now - HOUR_MS }),
  });
  const unlessSettled =
    (kind: Kind, ask: (message: AutoMessage) => AutoVerdict): Judge =>
    (message, headers) => {
      // Of what came late only its own date tells whether it was there already.
      const came = message.late ? (message.date_utc ?? 0) : message.fetched_at;
      if (came <= settings[kind].since) return { send: false, reason: 'came before' };
      if (message.date_utc !== null && Math.min(message.fetched_at, now) - message.date_utc > OLD_MS) {
        return { send: false, reason: 'old' };
      }
      if (store.autoSentFor({ accountId, kind, ...told(message) })) {
        return { send: false, reason: 'done already' };
      }
      const { from_addr: from, to_addrs: to, cc_addrs: cc, subject, calendar_method: calendarMethod } = message;
      return ask({ from, to, cc, subject, headers, calendarMethod });
    };
  return {
    ooo: unlessSettled('ooo', (message) =>
      shouldAutoReply({ message, self, now, settings: settings.ooo, ledger: ledgerOf('ooo') }),
    ),
    forward: unlessSettled('forward', (message) =>
      shouldForward({
        message,
        self,
        to: settings.forward.to,
        now,
        settings: settings.forward,
        ledger: ledgerOf('forward'),
        ownAddresses,
      }),
    ),
  };
}

/** The same for every copy of a message. */
const told = (message: NewMessage) => ({
  messageId: message.message_id ?? message.blob_hash ?? '',
  messageDate: message.date_utc,
});

/** A full or busy disk, after which the whole pass is made again. One odd message must not hold up all others. */
function mayPass(failure: unknown): boolean {
  return codeOf(failure) !== null && !(failure instanceof Refusal) && faultKind(failure) !== 'damaged';
}

function replyTo(message: NewMessage, text: string): SendRequest {
  return {
    to: message.from_addr ?? '',
    subject: `Re: ${message.subject ?? ''}`.slice(0, LONGEST_SUBJECT),
    text,
    inReplyTo: message.message_id,
    references: [message.refs, message.message_id].filter(Boolean).join(' ') || null,
    threadId: message.thread_id,
    headers: autoHeaders('reply'),
  };
}

async function forwardOf(mailbox: Mailbox, accountId: number, message: NewMessage, to: string): Promise<SendRequest> {
  const opened = await mailbox.open(accountId, message);
  return {
    to,
    subject: `Fwd: ${message.subject ?? ''}`.slice(0, LONGEST_SUBJECT),
    text: `From: ${message.from_addr ?? ''}\n\n${droppedAttachmentsNote(opened?.attachments ?? [])}${opened?.text ?? ''}`,
    headers: autoHeaders('forward'),
  };
}

export async function headersOf(
  mailbox: Mailbox,
  accountId: number,
  message: MessageRef,
): Promise<Record<string, string>> {
  const hash = storedMessage(mailbox, accountId, message)?.blob_hash;
  const raw = hash ? mailbox.store.getBlob(hash) : null;
  const head = raw && headOf(raw);
  if (!head || head.length > LONGEST_HEAD) return UNREADABLE;
  try {
    const { headers } = await parseMessage(head);
    return headers.size > 0 ? Object.fromEntries(headers) : UNREADABLE;
  } catch {
    return UNREADABLE;
  }
}

/** Up to the empty line. Large attachments need not be read for a few lines above them. */
function headOf(raw: Buffer): Buffer {
  const ends = ['\r\n\r\n', '\n\n'].map((mark) => raw.indexOf(mark)).filter((at) => at >= 0);
  return raw.subarray(0, Math.min(raw.length, ...ends.map((at) => at + 2)));
}
