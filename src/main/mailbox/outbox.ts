import { setTimeout as pause } from 'node:timers/promises';
import { codeOf } from '@veltrane/desktop-core';
import type { FlushSummary, Retried } from '../../bridge/operations/sending.ts';
import { OutboxRunner, type RecoverySummary, type SendRunSummary } from '../../send/outbox.ts';
import { guessSmtp, SmtpClient, SmtpError } from '../../send/smtp.ts';
import { refused } from '../../sync/refusals.ts';
import { messageOf } from '../log.ts';
import { configOf, requireAccount } from './config.ts';
import { openImap } from './connect.ts';
import { alsoFetch } from './folders.ts';
import type { Mailbox, SmtpSession } from './index.ts';
import { accessToken, credentialOf, keysOf } from './keys.ts';
import { serversFor } from './providers.ts';
import { fetchSent } from './sent.ts';

export type { FlushSummary, Retried };

export interface SentDue {
  summary: SendRunSummary;
  recovering: Promise<RecoverySummary>;
}

export async function openSmtp(mailbox: Mailbox, accountId: number): Promise<SmtpSession> {
  if (mailbox.connectSmtp) return mailbox.connectSmtp(accountId);
  const { email } = requireAccount(mailbox, accountId);
  const config = configOf(mailbox, accountId);
  const { auth, smtpHost, smtpPort } = config;
  const user = config.user || email;
  if (auth) {
    const own = serversFor(auth, Boolean(config.msTenant));
    return withKey(async () => {
      const key = await accessToken(mailbox, accountId, auth).catch((failure) => {
        throw asSmtpError(failure);
      });
      return new SmtpClient({
        host: smtpHost || own.smtpHost,
        port: smtpPort || own.smtpPort,
        user,
        accessToken: key,
        onRefused: () => keysOf(mailbox, auth).drop(accountId, key),
      });
    });
  }
  const pass = credentialOf(mailbox, accountId, 'password');
  if (pass === null) {
    // No SMTP failure, so the message waits until there is a password.
    throw refused('NO_PASSWORD', 'We do not have a saved password for this mailbox. Please add it again.');
  }
  const server = smtpHost ? { host: smtpHost, port: smtpPort } : guessSmtp(config.host ?? '');
  return new SmtpClient({ ...server, user, pass });
}

/** A provider may end a key before its hour is up. The next one is tried before anybody hears of it, once. */
async function withKey(build: () => Promise<SmtpClient>): Promise<SmtpSession> {
  let client = await build();
  let renewed = false;
  const ask = async <Answer>(request: () => Promise<Answer>): Promise<Answer> => {
    try {
      return await request();
    } catch (failure) {
      const isRefusedKey = failure instanceof SmtpError && /^AUTH_(?:GOOGLE|MICROSOFT)_REFUSED$/.test(failure.code);
      if (renewed || !isRefusedKey) throw failure;
      renewed = true;
      client = await build();
      return request();
    }
  };
  return {
    verify: () => ask(() => client.verify()),
    sendRaw: (message) => ask(() => client.sendRaw(message)),
    close: () => client.close(),
  };
}

/** The code of an SMTP failure decides whether the message is given up: a sign-in that has ended does not come back. */
function asSmtpError(failure: unknown): SmtpError {
  return new SmtpError({ code: codeOf(failure) ?? 'ERROR', message: messageOf(failure) });
}

const runnerFor = (mailbox: Mailbox, accountId: number): OutboxRunner =>
  new OutboxRunner({
    store: mailbox.store,
    openSmtp: (id) => openSmtp(mailbox, id),
    openImap: (id) => openImap(mailbox, id),
    log: mailbox.log,
    onGaveUp: (invite) => mailbox.onAbandoned?.(invite),
    onSentCreated: (folder) => alsoFetch(mailbox, accountId, folder),
  });

/** Sends what is due and sees to the copies in Sent. */
export async function flushOutbox(
  mailbox: Mailbox,
  accountId: number,
  options: { now?: number },
): Promise<FlushSummary> {
  const { summary, recovering } = await sendDue(mailbox, accountId, options);
  const recovered = await recovering;
  await mailbox.filings.run(accountId, async () => {
    const filed = await runnerFor(mailbox, accountId).file(accountId, options);
    if (filed) fetchSent(mailbox, accountId, filed);
  });
  return { ...summary, recovered };
}

/**
 * One run a mailbox at a time: a second one would take the message that the first is just handing over for an interrupted
 * one, and send it again. Nothing in it waits for the server that mail is read from.
 */
function sendDue(mailbox: Mailbox, accountId: number, options: { now?: number }): Promise<SentDue> {
  return mailbox.flushes.run(accountId, async () => {
    const runner = runnerFor(mailbox, accountId);
    // Notes at once what was interrupted, before anything new is on its way, and then asks the server.
    const recovering = mailbox.recoveries.run(accountId, () => runner.recover(accountId, options));
    recovering.catch(() => {});
    return { summary: await runner.run(accountId, options), recovering };
  });
}

/** Long enough for a small message, short enough for whoever pressed a button. The flush itself goes on. */
const PATIENCE_MS = 5000;

async function flushNow(mailbox: Mailbox, accountId: number): Promise<SendRunSummary | null> {
  flushOutbox(mailbox, accountId, {}).catch((failure) => mailbox.log(`could not send: ${messageOf(failure)}`));
  const sent = sendDue(mailbox, accountId, {}).then(({ summary }) => summary);
  return Promise.race([sent.catch(() => null), pause(PATIENCE_MS, null, { ref: false })]);
}

export function cancelSend(
  mailbox: Mailbox,
  accountId: number,
  id: number,
): { cancelled: boolean; reason: string | null } {
  const cancelled = takeOut(mailbox, id, () => mailbox.store.cancelSend({ accountId, id }));
  return { cancelled, reason: cancelled ? null : 'That message has already gone to your mail server.' };
}

/** Takes an entry out. An invitation in it never leaves, so its guests no longer count as told. */
function takeOut(mailbox: Mailbox, id: number, remove: () => boolean): boolean {
  const invite = mailbox.store.inviteFor(id);
  const removed = remove();
  try {
    if (removed && invite) mailbox.onAbandoned?.(invite);
  } catch (failure) {
    mailbox.log(`could not put back what an invitation had claimed: ${messageOf(failure)}`);
  }
  return removed;
}

export async function retrySend(mailbox: Mailbox, accountId: number, id: number): Promise<Retried> {
  const queued = mailbox.store.atomic(() => {
    if (!mailbox.store.retrySend({ accountId, id })) return false;
    // With it, or not at all: guests who do not count as told are invited twice.
    const invite = mailbox.store.inviteFor(id);
    if (invite) mailbox.onResent?.(invite);
    return true;
  });
  if (!queued) {
    return { queued: false, reason: 'That message is not one we gave up on, so there is nothing to try again.' };
  }
  // It stays queued whatever becomes of this flush.
  const flushed = await flushNow(mailbox, accountId);
  return { queued: true, sent: flushed && 'sent' in flushed ? flushed.sent : 0 };
}

export function discardSend(
  { store }: Mailbox,
  accountId: number,
  id: number,
): { discarded: boolean; reason: string | null } {
  const discarded = store.discardSend({ accountId, id });
  return { discarded, reason: discarded ? null : 'That message is not one we gave up on.' };
}

export async function resolveUnknown(
  mailbox: Mailbox,
  accountId: number,
  id: number,
  outcome: 'sent' | 'resend' | 'discard',
): Promise<{ settled: boolean }> {
  const settle = () => mailbox.store.resolveUnknownSend({ accountId, id, outcome }).settled;
  if (outcome === 'discard') return { settled: takeOut(mailbox, id, settle) };
  const settled = settle();
  // It goes again, or its copy is filed.
  if (settled) await flushNow(mailbox, accountId);
  return { settled };
}
