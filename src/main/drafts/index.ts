import { randomUUID } from 'node:crypto';
import {
  DRAFT_OPEN,
  type DraftListRow,
  type DraftRow,
  type DraftSaved,
  type DraftSaveFields,
  DraftWriter,
  explainFileFault,
  faultKind,
  type Store,
} from '@veltrane/desktop-core';
import type {
  DiscardedDraft,
  DraftBinding,
  DraftSaveAnswer,
  DraftSnapshot,
  RecoveredDraft,
} from '../../bridge/operations/drafts.ts';
import type { Pushes } from '../../bridge/operations/pushes.ts';
import type * as attach from '../files/attach.ts';
import { messageOf } from '../log.ts';
import { requireAccount } from '../mailbox/config.ts';
import { StoredFiles } from './attachments.ts';
import * as left from './recovery.ts';
import { composerDraft, snapshotOf } from './stored.ts';

/** Until a draft that could not be written is tried again, whether or not somebody goes on writing in it. */
const TRIED_AGAIN_MS = 10_000;

export interface DraftsOptions {
  store: Store;
  attachments: Pick<typeof attach, 'adoptBytes' | 'snapshots' | 'renewCopies' | 'drop'>;
  /** How drafts that a crashed run left behind are recognised. */
  sessionId: string;
  log?: (...words: unknown[]) => void;
  notify?: (trouble: Pushes['vtr:draft-trouble']) => void;
}

/** The composer that is being written. */
export interface Composer {
  /** The page echoes it. Only the composer that holds the writer knows the current one. */
  token: string;
  page: number;
  writer: DraftWriter;
  /** What the person last had on screen: the only thing that is ever written. Null until the first edit. */
  pending: DraftSnapshot | null;
  kind: string;
  files: StoredFiles;
  /** A new message that was never a draft before: emptied again, it leaves none. */
  isNew: boolean;
  /** Its message is being built from the draft as it is now. */
  sending: boolean;
}

/** Where the words of a page's composer are after another window's composer took over. */
export interface LetGo {
  accountId: number;
  id: number;
  rev: number;
  kind: string;
}

/**
 * Keeps what a person writes. Pages say what is on screen; the rows, their revisions and the one writer are held here.
 * Opening a composer writes nothing, every way out of one keeps its words, and only `discard` deletes.
 */
export class Drafts {
  readonly store: Store;
  readonly attachments: DraftsOptions['attachments'];
  readonly log: (...words: unknown[]) => void;
  readonly notify: (trouble: Pushes['vtr:draft-trouble']) => void;
  sessionId: string;
  composer: Composer | null = null;
  /** By page. */
  readonly letGo = new Map<number, LetGo>();
  /** The drafts that messages are being built from. */
  readonly beingSent = new Set<number>();
  /** The drafts that became messages in this run. */
  readonly sent = new Set<number>();
  /** By token, the row of each composer that another one took over from: its page may not have heard of it yet. */
  readonly #rowsLeft = new Map<string, number>();
  /** By page, the composer whose words could not be written as another one took over. */
  readonly #cutOff = new Map<number, Composer>();
  readonly thrownAway = new left.ThrownAway();
  /** Whose last write failed, and that write. They may be closed by now: nobody else holds their words. */
  readonly #unwritten = new Map<Composer, { write: () => unknown; failure: unknown }>();
  /** Why words are in memory alone. The same object until everything is written. */
  trouble: { message: string } | null = null;
  #tryingAgain: NodeJS.Timeout | null = null;

  constructor({ store, attachments, sessionId, log = () => {}, notify = () => {} }: DraftsOptions) {
    if (!sessionId) throw new TypeError('Drafts: sessionId is required — it is how a crashed run is recognised');
    this.store = store;
    this.attachments = attachments;
    this.sessionId = sessionId;
    this.log = log;
    this.notify = notify;
  }

  /** A composer has opened, on a new message or on a draft. Whichever was open before gets its last write first. */
  begin(opened: {
    accountId: number;
    page: number;
    draftId?: number | null;
    /** A body that holds nothing else is empty. */
    signature?: string | null;
    kind?: string;
    /** The page shows this draft already, and goes on with what stands there. */
    goesOn?: boolean;
    isNew?: boolean;
  }): DraftBinding {
    const { accountId, page, signature = null, kind = 'new', isNew = false } = opened;
    // Removed in another window, perhaps. A draft begun in it would be written nowhere.
    requireAccount(this, accountId);
    const left = this.letGo.get(page);
    this.#takeOver(page);
    const cutOff = this.#cutOff.get(page);
    this.#cutOff.delete(page);
    if (opened.goesOn && cutOff) return this.#resume(cutOff);
    const shown = opened.draftId ?? null;
    // Thrown away, sent or written in by another window since: what stands on screen becomes a draft of its own.
    const draftId = opened.goesOn && shown !== null && !this.#isAsLeft(accountId, shown, left) ? null : shown;
    const row = draftId === null ? null : this.#adopt(accountId, draftId);
    const chips = (row?.attachments ?? []).map(({ filename, mime, bytes }) =>
      this.attachments.adoptBytes({ filename, mime, bytes: bytes ?? null }),
    );
    const pending = row && snapshotOf(row, chips);
    const writer = new DraftWriter({
      store: this.store,
      accountId,
      sessionId: this.sessionId,
      id: row?.id ?? null,
      rev: row?.rev ?? 0,
      ignoreText: signature || null,
      snapshot: () => this.fieldsOf(composer),
      setTimer: (run, ms) => setTimeout(() => writer.closed || this.#attempt(composer, run), ms),
      clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout),
    });
    const composer: Composer = {
      token: randomUUID(),
      page,
      writer,
      pending,
      kind: row?.kind || kind,
      files: new StoredFiles(pending?.attachmentIds ?? [], writer.rev),
      isNew,
      sending: false,
    };
    this.composer = composer;
    return {
      id: writer.id,
      rev: writer.rev,
      token: composer.token,
      draft: row && pending && composerDraft(row, pending),
      attachments: chips,
    };
  }

  /** The words on screen take the place of those that wait to be written: beside them, they would be a second draft. */
  #resume(composer: Composer): DraftBinding {
    composer.token = randomUUID();
    composer.writer.closed = false;
    this.composer = composer;
    return { id: composer.writer.id, rev: composer.writer.rev, token: composer.token, draft: null, attachments: [] };
  }

  #takeOver(page: number): void {
    const before = this.composer;
    const id = this.closeActive();
    if (before && id !== null) {
      const { accountId, rev } = before.writer;
      this.letGo.set(before.page, { accountId, id, rev, kind: before.kind });
      this.#rowsLeft.set(before.token, id);
    }
    if (before && this.#unwritten.has(before)) this.#cutOff.set(before.page, before);
    this.letGo.delete(page);
  }

  #isAsLeft(accountId: number, id: number, left: LetGo | undefined): boolean {
    const row = this.store.getDraft({ accountId, id });
    return row?.state === DRAFT_OPEN && (left?.id !== id || left.rev === row.rev);
  }

  #adopt(accountId: number, id: number): DraftRow {
    const row = this.store.getDraft({ accountId, id, withAttachmentBytes: true });
    if (!row) throw new Error('That draft is no longer there.');
    if (row.state !== DRAFT_OPEN) throw new Error('That message has already been handed to the outbox.');
    if (this.beingSent.has(id)) throw new Error('That message is being sent.');
    try {
      this.store.adoptDraft({ accountId, id, sessionId: this.sessionId });
    } catch (failure) {
      // On a full disk it can still be read, and written in until there is room: every write adopts it as well.
      if (!faultKind(failure)) throw failure;
    }
    return row;
  }

  /** The person changed something. Asks the store nothing: the writer decides when to write. */
  save({ accountId, token = null, snapshot }: SaveAsk): DraftSaveAnswer {
    const { composer } = this;
    if (!composer || composer.token !== token || composer.writer.accountId !== accountId) {
      return { id: this.#rowsLeft.get(token ?? '') ?? null, rev: 0, bound: false };
    }
    const { writer } = composer;
    this.put(composer, snapshot);
    writer.touch();
    // The first edit makes the row at once, so that the page can name it. While the message is being sent, a write
    // makes the draft something else than what it was built from, and Send has to be pressed again.
    if (writer.id === null || composer.sending) this.flush();
    return { id: writer.id, rev: writer.rev, bound: true, gone: writer.gone };
  }

  put(composer: Composer, snapshot: DraftSnapshot): void {
    composer.pending = snapshot;
    composer.files.note(snapshot.attachmentIds);
  }

  /** Writes what is being typed, now. */
  flush(): DraftSaved | null {
    const { composer } = this;
    return composer && this.#attempt(composer, () => composer.writer.flush({ durable: true }));
  }

  /** Closes the composer that the token names, or that the page holds; without either, whichever is open. */
  closeActive(which: ComposerNamed = {}): number | null {
    const composer = this.#release(which);
    return composer && this.#attempt(composer, () => composer.writer.close());
  }

  /** As the page asks for it, which hears when the words could not be written, and may then ask again. */
  close(which: ComposerNamed, isThrownAway = false): { id: number | null; missing?: string[] } {
    const composer = this.#release(which) ?? this.#unwrittenOf(which);
    if (!composer) return { id: null };
    if (isThrownAway) {
      this.abandon(composer);
      return { id: composer.writer.id };
    }
    const id = this.#closeForGood(composer);
    const failure = this.#unwritten.get(composer)?.failure;
    if (failure) throw failure;
    const files =
      id === null ? [] : (this.store.getDraft({ accountId: composer.writer.accountId, id })?.attachments ?? []);
    return { id, missing: files.filter(({ size }) => size === null).map(({ filename }) => filename) };
  }

  #closeForGood(composer: Composer): number | null {
    return this.#attempt(composer, () => composer.writer.close({ keepsEmpty: !composer.isNew }));
  }

  #unwrittenOf({ token }: ComposerNamed): Composer | undefined {
    const composer = [...this.#unwritten.keys()].find((each) => each.token === token);
    if (composer) composer.writer.closed = false;
    return composer;
  }

  #release({ token = null, page = null }: ComposerNamed = {}): Composer | null {
    const { composer } = this;
    if (!composer || (token !== null && token !== composer.token)) return null;
    if (page !== null && page !== composer.page) return null;
    this.composer = null;
    return composer;
  }

  /**
   * A page has died. What it was writing stays open under the old session, and so is offered back to the page that
   * comes after it.
   */
  pageGone(page: number): string {
    const { composer } = this;
    if (composer?.page === page) {
      this.flush();
      composer.writer.closed = true;
      this.composer = null;
    }
    this.sessionId = randomUUID();
    return this.sessionId;
  }

  /** Lets go of the draft as it is. No timed write follows. */
  abandon(composer: Composer): void {
    composer.writer.closed = true;
    this.#isSafe(composer);
    if (this.composer === composer) this.composer = null;
  }

  list({ accountId, limit = 200 }: { accountId: number; limit?: number }): DraftListRow[] {
    return this.store.drafts({ accountId, limit });
  }

  counts({ accountId }: { accountId: number }): { open: number } {
    return this.store.draftCounts({ accountId });
  }

  /** Writes what is being typed, and what could not be written before. False while any words are in memory alone. */
  allWritten(): boolean {
    this.flush();
    this.#tryAgain();
    return this.trouble === null;
  }

  shutdown(): void {
    const composer = this.#release();
    if (composer) this.#closeForGood(composer);
    this.thrownAway.forget(() => true);
  }

  // Drafts that nobody is writing any more

  recovered({ accountId }: { accountId: number }): RecoveredDraft[] {
    return left.recovered(this, accountId);
  }
  keep({ accountId, ids }: { accountId: number; ids: number[] }): { kept: number } {
    return left.keep(this, accountId, ids);
  }
  discard({ accountId, id, ...how }: { accountId: number; id: number } & left.Discarding): DiscardedDraft {
    return left.discard(this, accountId, id, how);
  }
  restore({ accountId, page }: { accountId: number; page?: number }): { restored: boolean; id?: number | null } {
    return left.restore(this, accountId, page);
  }
  /** Settles the drafts of messages that were sent. */
  reap({ accountId = null }: { accountId?: number | null } = {}): { released: number } {
    return this.store.reapHandedOffDrafts({ accountId });
  }
  /** A mailbox is being removed. Never inside a transaction. */
  forgetAccount({ accountId }: { accountId: number }): { discarded: number } {
    return left.forgetAccount(this, accountId);
  }

  /** What one write stores. A draft never keeps a time to send at: it is chosen anew with every Send. */
  fieldsOf({ pending, kind, files }: Pick<Composer, 'pending' | 'kind' | 'files'>): DraftSaveFields {
    return {
      aliasId: pending?.aliasId ?? null,
      kind: pending?.kind || kind,
      to: pending?.to ?? '',
      cc: pending?.cc ?? '',
      bcc: pending?.bcc ?? '',
      subject: pending?.subject ?? '',
      bodyText: pending?.bodyText ?? '',
      bodyHtml: pending?.bodyHtml ?? null,
      inReplyTo: pending?.inReplyTo ?? null,
      refs: pending?.references ?? null,
      threadId: pending?.threadId ?? null,
      sendAt: null,
      attachments: files.toStore(pending?.attachmentIds ?? [], this.attachments),
    };
  }

  /** A write that nobody waits for: its failure is told to the person and ends nothing else. */
  #attempt<T>(composer: Composer, write: () => T): T | null {
    try {
      const written = write();
      composer.files.landed(composer.writer.rev);
      this.#isSafe(composer);
      return written;
    } catch (failure) {
      this.log('the draft could not be written:', messageOf(failure));
      const message = explainFileFault(failure, this.store.db.name)?.message ?? messageOf(failure);
      this.trouble ??= { message: '' };
      this.trouble.message = message || 'the store refused the write';
      this.#tell({ saving: false, ...this.trouble });
      this.#unwritten.set(composer, { write, failure });
      this.#tryingAgain ??= setTimeout(() => this.#tryAgain(), TRIED_AGAIN_MS).unref();
      return null;
    }
  }

  /** Nothing of this composer is in memory alone. */
  #isSafe(composer: Composer): void {
    if (!this.#unwritten.delete(composer) || this.#unwritten.size > 0) return;
    this.trouble = null;
    this.#tell({ saving: true });
  }

  #tryAgain(): void {
    if (this.#tryingAgain) clearTimeout(this.#tryingAgain);
    this.#tryingAgain = null;
    if (!this.store.db.open) return;
    for (const [composer, { write }] of [...this.#unwritten]) {
      composer.writer.closed = false;
      this.#attempt(composer, write);
      composer.writer.closed = composer !== this.composer;
    }
  }

  #tell(trouble: Pushes['vtr:draft-trouble']): void {
    try {
      this.notify(trouble);
    } catch (failure) {
      this.log('and the page could not be told:', messageOf(failure));
    }
  }
}

interface ComposerNamed {
  token?: string | null;
  page?: number | null;
}

interface SaveAsk {
  accountId: number;
  token?: string | null;
  snapshot: DraftSnapshot;
}
