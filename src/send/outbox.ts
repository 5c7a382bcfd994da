import { type Ms, messageOf, type OutboxInvite, type OutboxRow, Refusal, type Store } from '@veltrane/desktop-core';
import { SmtpError } from './refusals.ts';
import type { SmtpClient } from './smtp.ts';

/** What sending needs of an IMAP connection. */
export interface SentFolders {
  findSent(): Promise<string | null>;
  findOrCreateSent(): Promise<{ folder: string }>;
  /** Fails when the server would not search: an empty answer means that the message is not there. */
  searchByMessageId(folder: string, messageId: string): Promise<number[]>;
  appendMessage(folder: string, raw: Uint8Array): Promise<true>;
  close(): Promise<void>;
}

export type OpenSmtp = (accountId: number) => Promise<Pick<SmtpClient, 'sendRaw' | 'close'>>;
export type OpenImap = (accountId: number) => Promise<SentFolders>;

export interface OutboxOptions {
  store: Store;
  openSmtp: OpenSmtp;
  openImap?: OpenImap | null;
  log?: ((line: string) => void) | null;
  /** Told when an invitation is given up on for good. */
  onGaveUp?: ((invite: OutboxInvite) => void) | null;
}

/** How the sends that an interruption left behind were settled. */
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

/**
 * Hands a mailbox's queued messages to its server, one at a time, and settles those that an interruption left between
 * the hand-over and its record. Lives for one flush; whoever starts it sees to it that a mailbox has one at a time.
 */
export class OutboxRunner {
  running = false;
  readonly #store: Store;
  readonly #openSmtp: OpenSmtp;
  readonly #openImap: OpenImap | null;
  readonly #log: (line: string) => void;
  readonly #onGaveUp: ((invite: OutboxInvite) => void) | null;

  constructor({ store, openSmtp, openImap = null, log = null, onGaveUp = null }: OutboxOptions) {
    this.#store = store;
    this.#openSmtp = openSmtp;
    this.#openImap = openImap;
    this.#log = log ?? (() => {});
    this.#onGaveUp = onGaveUp;
  }

  /** Runs before anything new is sent. A server that cannot be reached is an answer too: nobody can tell. */
  async recover(accountId: number): Promise<RecoverySummary> {
    const interrupted = this.#store.interruptedSends({ accountId });
    const summary = { checked: interrupted.length, confirmed: 0, requeued: 0, unknown: 0 };
    if (interrupted.length === 0) return summary;
    const imap = await this.#openForCheck(accountId);
    try {
      for (const { id, message_id, handed_at } of interrupted) {
        const found = imap && (await this.#isInSent(imap, id, message_id));
        summary[this.#settle(id, found, handed_at !== null)] += 1;
      }
    } finally {
      await leave(imap);
    }
    return summary;
  }

  #settle(id: number, found: boolean | null, handedOver: boolean): 'confirmed' | 'requeued' | 'unknown' {
    if (found) {
      this.#store.markSent({ id });
      return 'confirmed';
    }
    // Absence proves nothing once the message was handed over: not every server files a copy by itself.
    if (found === null || handedOver) {
      this.#store.markSendUnknown({ id });
      return 'unknown';
    }
    const error = 'interrupted; not found in Sent, retrying';
    this.#store.markSendFailed({ id, error, retry: true, backoffMs: 0 });
    return 'requeued';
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

  async #openForCheck(accountId: number): Promise<SentFolders | null> {
    try {
      return (await this.#openImap?.(accountId)) ?? null;
    } catch (failure) {
      this.#log(`could not check Sent after interruption: ${messageOf(failure)}`);
      return null;
    }
  }

  /** Null when nobody can tell: no Sent folder, or one that would not be searched. */
  async #isInSent(imap: SentFolders, id: number, messageId: string): Promise<boolean | null> {
    try {
      const folder = await imap.findSent();
      return folder === null ? null : (await imap.searchByMessageId(folder, messageId)).length > 0;
    } catch (failure) {
      this.#log(`Sent check failed for ${id}: ${messageOf(failure)}`);
      return null;
    }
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
        // Still "sending": the next flush looks it up in Sent.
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
    await this.#fileInSent(row);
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
    this.#store.markSendFailed({ id: row.id, error: messageOf(failure), retry, now });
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

  /** After the message is recorded as sent, so that nothing here can make it go again. */
  async #fileInSent(row: Claimed): Promise<void> {
    let imap: SentFolders | undefined;
    try {
      imap = await this.#openImap?.(row.account_id);
      if (imap) await imap.appendMessage((await imap.findOrCreateSent()).folder, row.raw);
    } catch (failure) {
      this.#log(`could not file in Sent: ${messageOf(failure)}`);
    } finally {
      await leave(imap);
    }
  }
}

/** Whatever was asked is settled by now, and a failed goodbye changes none of it. */
async function leave(imap: SentFolders | null | undefined): Promise<void> {
  try {
    await imap?.close();
  } catch {}
}

function refusalNote(refused: string[]): string {
  const these = refused.length === 1 ? 'this address' : 'these addresses';
  return `Sent, but your mail server refused ${these}: ${refused.join(', ')}. They did not get it.`;
}
