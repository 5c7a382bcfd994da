import { type Ms, messageOf, type OutboxInvite, type OutboxRow, Refusal, type Store } from '@veltrane/desktop-core';
import { SmtpError } from './refusals.ts';
import { type Filed, fileCopies, type Looking, type OpenImap, settleDoubts } from './sent-copies.ts';
import type { SmtpClient } from './smtp.ts';

export type OpenSmtp = (accountId: number) => Promise<Pick<SmtpClient, 'sendRaw' | 'close'>>;

export interface OutboxOptions {
  store: Store;
  openSmtp: OpenSmtp;
  openImap?: OpenImap | null;
  log?: ((line: string) => void) | null;
  /** Told when an invitation is given up on for good. */
  onGaveUp?: ((invite: OutboxInvite) => void) | null;
  onSentCreated?: ((folder: string) => void) | null;
}

/** How the sends that an interruption left behind were settled. What is left over is asked again later. */
export interface RecoverySummary {
  checked: number;
  confirmed: number;
  requeued: number;
  unknown: number;
}

/** `remaining` counts what is still queued, scheduled messages included. */
export type SendRunSummary = { sent: number; failed: number; remaining: number } | { skipped: true; reason: string };

type Claimed = NonNullable<ReturnType<Store['claimNextSend']>>;
type Smtp = Awaited<ReturnType<OpenSmtp>>;

/** There is no server to spare, and the message is to go soon after the network is back. */
const OFFLINE_WAIT_MS = 60_000;

/**
 * Hands a mailbox's queued messages to its server, one at a time, and sees to it that each leaves one copy in Sent. An
 * interruption at any step is settled by the next flush. Lives for one flush; whoever starts it sees to it that a
 * mailbox has one at a time.
 */
export class OutboxRunner {
  running = false;
  readonly #store: Store;
  readonly #openSmtp: OpenSmtp;
  readonly #openImap: OpenImap | null;
  readonly #log: (line: string) => void;
  readonly #onGaveUp: ((invite: OutboxInvite) => void) | null;
  readonly #onSentCreated: ((folder: string) => void) | null;

  constructor(options: OutboxOptions) {
    this.#store = options.store;
    this.#openSmtp = options.openSmtp;
    this.#openImap = options.openImap ?? null;
    this.#log = options.log ?? (() => {});
    this.#onGaveUp = options.onGaveUp ?? null;
    this.#onSentCreated = options.onSentCreated ?? null;
  }

  /** Runs before anything new is sent. */
  async recover(accountId: number, { now = null }: { now?: Ms | null } = {}): Promise<RecoverySummary> {
    const requeued = this.#store.requeueInterrupted({ accountId });
    const inDoubt = this.#store.sentCopiesDue({ accountId, state: 'sending', now });
    const settled = await settleDoubts(this.#lookingFor(accountId, now), inDoubt);
    return { checked: requeued + inDoubt.length, requeued, ...settled };
  }

  /** Sends what is due by `now`, and stops at the first failure: a server that refuses one will refuse the next. */
  async run(accountId: number, { now = null }: { now?: Ms | null } = {}): Promise<SendRunSummary> {
    if (this.running) return { skipped: true, reason: 'Already sending.' };
    this.running = true;
    let smtp: Smtp | null = null;
    let sent = 0;
    let failed = 0;
    try {
      while (failed === 0) {
        const row = this.#store.claimNextSend({ accountId, now });
        if (!row) break;
        try {
          smtp ??= await this.#openSmtp(accountId);
        } catch (failure) {
          this.#markFailed(row, failure, now);
          failed += 1;
          break;
        }
        if (await this.#sendOne(smtp, row, now)) sent += 1;
        else failed += 1;
      }
    } finally {
      this.running = false;
      smtp?.close();
    }
    const remaining = this.#store.outbox({ accountId }).filter((row) => row.state === 'queued').length;
    return { sent, failed, remaining };
  }

  /** Sees to the copies in Sent. Null when none was filed. */
  file(accountId: number, { now = null }: { now?: Ms | null } = {}): Promise<Filed | null> {
    const copies = this.#store.sentCopiesDue({ accountId, state: 'sent', now });
    return fileCopies(this.#lookingFor(accountId, now), copies);
  }

  #lookingFor(accountId: number, now: Ms | null): Looking {
    const openImap = this.#openImap;
    return {
      store: this.#store,
      openImap: openImap && (() => openImap(accountId)),
      log: this.#log,
      onSentCreated: this.#onSentCreated,
      now: now ?? Date.now(),
    };
  }

  async #sendOne(smtp: Smtp, row: Claimed, now: Ms | null): Promise<boolean> {
    const { id } = row;
    let refused: string[];
    try {
      const to = this.#store.envelopeFor(id);
      if (to.length === 0) {
        throw new SmtpError({
          code: 'RECIPIENT_REJECTED',
          message: 'This message has nobody to go to, so it was not sent.',
        });
      }
      const onHandOver = () => {
        // Once more: a mailbox that was removed meanwhile sends nothing.
        this.#senderOf(row);
        this.#store.noteHandedOver({ id });
      };
      const receipt = await smtp.sendRaw({ from: this.#senderOf(row), to, raw: row.raw, onHandOver });
      refused = receipt.rejected ?? [];
    } catch (failure) {
      if (failure instanceof SmtpError && failure.unanswered) {
        // Still "sending": the next flush looks for it in Sent.
        this.#log(`send interrupted before the server answered: ${failure.message}`);
        return false;
      }
      const retry = this.#markFailed(row, failure, now);
      this.#log(`send failed (${retry ? 'will retry' : 'given up'}): ${messageOf(failure)}`);
      return false;
    }
    // At once: an interruption between the server's answer and this line leaves the message in doubt.
    this.#store.markSent({ id, note: refused.length > 0 ? refusalNote(refused) : null });
    if (refused.length > 0) this.#log(`partly sent: ${refused.length} recipient(s) refused`);
    return true;
  }

  /** Always the mailbox's own address: servers refuse an envelope's sender who did not sign in. */
  #senderOf(row: OutboxRow): string {
    const [own] = this.#store.identities({ accountId: row.account_id });
    if (!own) throw new Refusal('NO_ACCOUNT', 'That mailbox is not set up.');
    return own.address;
  }

  /** Answers whether the message will be tried again: a failure nobody knows is, for losing a message is worse. */
  #markFailed(row: OutboxRow, failure: unknown, now: Ms | null): boolean {
    const retry = !(failure instanceof SmtpError) || failure.retryable;
    const offline = failure instanceof SmtpError && failure.code === 'HOST_NOT_FOUND';
    const backoffMs = offline ? OFFLINE_WAIT_MS : undefined;
    const byServer = failure instanceof SmtpError && failure.byServer;
    this.#store.markSendFailed({ id: row.id, error: messageOf(failure), retry, byServer, now, backoffMs });
    if (!retry) this.#gaveUp(row.id);
    return retry;
  }

  #gaveUp(id: number): void {
    try {
      const invite = this.#store.inviteFor(id);
      if (invite) this.#onGaveUp?.(invite);
    } catch (failure) {
      this.#log(`could not put back what a failed send had claimed: ${messageOf(failure)}`);
    }
  }
}

function refusalNote(refused: string[]): string {
  const these = refused.length === 1 ? 'this address' : 'these addresses';
  return `Sent, but your mail server refused ${these}: ${refused.join(', ')}. They did not get it.`;
}
