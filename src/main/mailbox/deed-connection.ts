import { setTimeout as pause } from 'node:timers/promises';
import type { MessageRef } from '../../bridge/operations/shapes.ts';
import type { ImapSession } from '../../sync/imap.ts';
import { explain, ImapError } from '../../sync/refusals.ts';
import { messageOf } from '../log.ts';
import { openImap } from './connect.ts';
import type { Mailbox } from './index.ts';

/** Providers limit how often a mailbox may sign in: the next of several deeds finds the connection of the last. */
const KEPT_MS = 10_000;
/** After this long the other end may have gone. */
const PAUSE_MS = 1000;
/** A sign-in without an answer holds up the deeds behind it no longer. */
const SIGN_IN_MS = 20_000;
/**
 * Failures of the server after which a deed that was asked for before them is refused at once, or each would wait for a
 * minute by itself. One press can mean hundreds of conversations: for them a single one will do.
 */
const PATIENCE = { alone: 2, ofMany: 1 };

interface Kept {
  client: ImapSession;
  /** Checks replace it, and then mean their own server. */
  openedBy: Mailbox['connect'];
  since: number;
  lapse: NodeJS.Timeout;
}

type Work<Answer> = (client: ImapSession) => Promise<Answer>;

/** When the one press was made that means many conversations; null for a press that means this deed alone. */
export type PressedAt = number | null;

interface Asked {
  accountId: number;
  pressedAt?: PressedAt;
}

/** What a person does with the mail of one mailbox, on its server: one deed at a time, in the order of the presses. */
class Deeds {
  #last: Promise<unknown> = Promise.resolve();
  #kept: Kept | null = null;
  /** A sign-in that took longer than its deed could wait. A slow server may still answer it. */
  #late: Promise<ImapSession> | null = null;
  /** Counts how often every connection so far became useless. */
  #ended = 0;
  /** Since the server last did what it was asked for, the newest first. */
  #silences: { at: number; failure: unknown }[] = [];
  /** Where deeds took messages that those behind them in the line look for at their old places. */
  readonly #moved = new Map<string, MessageRef>();
  readonly #mailbox: Mailbox;
  readonly #accountId: number;

  constructor(mailbox: Mailbox, accountId: number) {
    this.#mailbox = mailbox;
    this.#accountId = accountId;
  }

  run<Answer>(work: Work<Answer>, pressedAt: PressedAt): Promise<Answer> {
    const askedAt = pressedAt ?? Date.now();
    const patience = pressedAt === null ? PATIENCE.alone : PATIENCE.ofMany;
    const turn = this.#last.then(() => {
      this.#refuseAfterSilence(askedAt, patience);
      return this.#do(work);
    });
    const last = turn
      .catch(() => {})
      .then(() => {
        if (this.#last === last) this.#moved.clear();
      });
    this.#last = last;
    return turn;
  }

  noteMoved(from: MessageRef, to: MessageRef): void {
    this.#moved.set(placeOf(from), to);
    // Where a folder shows all mail, a message comes back to it under its old number.
    this.#moved.delete(placeOf(to));
  }

  /** Null for a message that no deed has moved since the one under way was asked for. */
  movedTo(from: MessageRef): MessageRef | null {
    const to = this.#moved.get(placeOf(from));
    return to ? (this.movedTo(to) ?? to) : null;
  }

  /** Nobody waits for the goodbye. A deed that is under way is still done. */
  hangUp(): void {
    this.#ended += 1;
    this.#take()
      ?.client.close()
      .catch(() => {});
    if (this.#late) closeOnceOpen(this.#late);
    this.#late = null;
  }

  async #do<Answer>(work: Work<Answer>): Promise<Answer> {
    const { connect } = this.#mailbox;
    const ended = this.#ended;
    const client = (await this.#keptFor(connect)) ?? (await this.#open(connect, ended));
    try {
      const answer = await work(client);
      this.#silences = [];
      return answer;
    } catch (failure) {
      if (client.lastSocketError === 'ETIMEOUT') this.#fellSilent(failure);
      throw failure;
    } finally {
      if (ended === this.#ended && client.revive) this.#keep(client, connect);
      else client.close().catch(() => {});
    }
  }

  async #open(openedBy: Mailbox['connect'], ended: number): Promise<ImapSession> {
    const anew = openImap(this.#mailbox, this.#accountId);
    const opening = this.#late ? firstOpen(this.#late, anew) : anew;
    this.#late = null;
    try {
      const client = await Promise.race([opening, pause(SIGN_IN_MS, null, { ref: false })]);
      if (client) return client;
      if (ended === this.#ended) void this.#keepLate(opening, openedBy);
      else closeOnceOpen(opening);
      const silence = { code: 'ETIMEOUT' };
      throw new ImapError(explain(silence, { host: 'Your mail server' }), silence);
    } catch (failure) {
      this.#fellSilent(failure);
      throw failure;
    }
  }

  /** The next deed finds it done, or signs in beside it. */
  async #keepLate(opening: Promise<ImapSession>, openedBy: Mailbox['connect']): Promise<void> {
    this.#late = opening;
    const client = await opening.catch(() => null);
    if (this.#late !== opening) return;
    this.#late = null;
    if (client) this.#keep(client, openedBy);
  }

  #refuseAfterSilence(askedAt: number, patience: number): void {
    const silence = this.#silences[patience - 1];
    // A moment in the future was noted before the clock was set back.
    if (silence && askedAt < silence.at && silence.at <= Date.now()) throw silence.failure;
  }

  #fellSilent(failure: unknown): void {
    this.#silences = [{ at: Date.now(), failure }, ...this.#silences].slice(0, PATIENCE.alone);
  }

  #keep(client: ImapSession, openedBy: Mailbox['connect']): void {
    const lapse = setTimeout(() => this.hangUp(), KEPT_MS).unref();
    this.#kept = { client, openedBy, since: performance.now(), lapse };
  }

  #take(): Kept | null {
    const kept = this.#kept;
    this.#kept = null;
    if (kept) clearTimeout(kept.lapse);
    return kept;
  }

  async #keptFor(connect: Mailbox['connect']): Promise<ImapSession | null> {
    const kept = this.#take();
    if (!kept) return null;
    const { client, openedBy, since } = kept;
    const isLongAgo = performance.now() - since > PAUSE_MS;
    if (openedBy === connect && (await client.revive?.({ asks: isLongAgo }))) return client;
    client.close().catch(() => {});
    return null;
  }
}

/** A slow server still answers the late sign-in; one that was lost is never answered, though the server is well again. */
async function firstOpen(late: Promise<ImapSession>, anew: Promise<ImapSession>): Promise<ImapSession> {
  const first = await Promise.any([late, anew]).catch(() => anew);
  for (const opening of [late, anew]) closeOnceOpen(opening, first);
  return first;
}

const closeOnceOpen = (opening: Promise<ImapSession>, taken: ImapSession | null = null): void =>
  void opening.then((client) => (client === taken ? undefined : client.close())).catch(() => {});

const placeOf = ({ folder, uidvalidity, uid }: MessageRef): string => [uidvalidity, uid, folder].join('/');

/** The line of deeds of every mailbox, and the connection that each keeps for a moment. */
export class DeedConnections {
  readonly #deeds = new Map<number, Deeds>();
  readonly #mailbox: Mailbox;

  constructor(mailbox: Mailbox) {
    this.#mailbox = mailbox;
  }

  of(accountId: number): Deeds {
    const deeds = this.#deeds.get(accountId) ?? new Deeds(this.#mailbox, accountId);
    this.#deeds.set(accountId, deeds);
    return deeds;
  }

  /** Of one mailbox, or of all. */
  hangUp(accountId?: number): void {
    for (const [id, deeds] of this.#deeds) if (accountId === undefined || id === accountId) deeds.hangUp();
  }
}

/**
 * Does something on the mailbox's server, after everything that was asked for before. A deed that failed is not repeated
 * by itself. Never call it within a deed: it would wait for itself.
 */
export function asDeed<Answer>(
  mailbox: Mailbox,
  { accountId, pressedAt = null }: Asked,
  work: Work<Answer>,
): Promise<Answer> {
  return mailbox.deeds.of(accountId).run(work, pressedAt);
}

/** For a change that stands here already and stays when the server cannot be told. Answers whether it was. */
export async function tellServer(mailbox: Mailbox, asked: Asked, deed: string, tell: Work<unknown>): Promise<boolean> {
  // A server may take a minute, and other windows show the mail as well.
  mailbox.onMail?.();
  try {
    await asDeed(mailbox, asked, tell);
    return true;
  } catch (failure) {
    mailbox.log(`could not ${deed} on the server: ${messageOf(failure)}`);
    return false;
  }
}
