import { isDeepStrictEqual } from 'node:util';
import { type DraftSaved, type DraftSaveFields, isEmpty } from './drafts.ts';
import type { Store } from './index.ts';

/** The timed write comes this long after the last edit. */
const QUIET_MS = 400;
/** Nor does an edit wait longer than this, however steadily a person types. */
const LONGEST_UNSAVED_MS = 5000;

export interface DraftWriterOptions {
  store: Store;
  accountId: number;
  sessionId: string;
  id: number | null;
  rev: number;
  ignoreText: string | null;
  /** May read attachment files, so it is called once for each write and never for an edit. */
  snapshot: () => DraftSaveFields;
  setTimer: (run: () => void, ms: number) => unknown;
  clearTimer: (timer: unknown) => void;
}

/**
 * Keeps one composer's draft written. `rev` changes exactly when a write landed. A failed write throws, out of the
 * timer's callback as well; what is unsaved stays so, and the other timer, the next edit or `close` tries again.
 */
export class DraftWriter {
  id: number | null;
  rev: number;
  /** Once true, nothing is written any more. May be set from outside to let go of the row as it is. */
  closed = false;
  readonly accountId: number;
  readonly ignoreText: string | null;
  readonly #options: DraftWriterOptions;
  #gone = false;
  #quietTimer: unknown = null;
  #unsavedTimer: unknown = null;
  #landed: Omit<DraftSaveFields, 'attachments'> | null = null;
  #mayHoldFiles = true;

  constructor(options: DraftWriterOptions) {
    this.#options = options;
    this.id = options.id;
    this.rev = options.rev;
    this.accountId = options.accountId;
    this.ignoreText = options.ignoreText;
  }

  /** The store answered that the row no longer exists. */
  get gone(): boolean {
    return this.#gone;
  }

  touch(): void {
    if (this.closed) return;
    const { setTimer, clearTimer } = this.#options;
    if (this.#quietTimer !== null) clearTimer(this.#quietTimer);
    this.#quietTimer = setTimer(() => {
      this.#quietTimer = null;
      this.flush({ durable: true });
    }, QUIET_MS);
    if (this.#unsavedTimer !== null) return;
    this.#unsavedTimer = setTimer(() => {
      this.#unsavedTimer = null;
      this.flush({ durable: true });
    }, LONGEST_UNSAVED_MS);
  }

  flush(_: { durable: true }): DraftSaved | null {
    if (this.closed) return null;
    const snapshot = this.#options.snapshot();
    // A needless write would raise `rev` under a message that is being sent from this very draft.
    const saved = this.#isStored(snapshot)
      ? { written: false, id: this.id, rev: this.rev, gone: false }
      : this.#write(snapshot);
    this.#stopTimers();
    return saved;
  }

  /**
   * The last write. The row is closed cleanly only after it landed: otherwise it is offered back. Without `keepsEmpty`,
   * a draft that was emptied again goes.
   */
  close({ keepsEmpty = true } = {}): number | null {
    if (this.closed) return this.id;
    try {
      this.flush({ durable: true });
    } finally {
      this.closed = true;
      this.#stopTimers();
    }
    if (!keepsEmpty && this.id !== null && this.#isEmpty()) {
      this.#options.store.discardDraft({ accountId: this.accountId, id: this.id });
      this.id = null;
    }
    if (this.id !== null) this.#options.store.closeDraft({ accountId: this.accountId, id: this.id });
    return this.id;
  }

  #write(snapshot: DraftSaveFields): DraftSaved {
    const saved = this.#options.store.saveDraftDurable({
      ...snapshot,
      accountId: this.accountId,
      sessionId: this.#options.sessionId,
      id: this.id,
      expectRev: this.rev,
      ignoreText: this.ignoreText,
    });
    this.#gone = saved.gone;
    if (!saved.written) return saved;
    const { attachments, ...words } = snapshot;
    this.#landed = words;
    if (attachments) this.#mayHoldFiles = attachments.length > 0;
    this.id = saved.id;
    this.rev = saved.rev;
    return saved;
  }

  /** Whether all that was written last says nothing, files included. */
  #isEmpty(): boolean {
    return this.#landed !== null && !this.#mayHoldFiles && isEmpty({ ...this.#landed, ignoreText: this.ignoreText });
  }

  /** Whether the row holds exactly this. Attachments come as null while they are unchanged. */
  #isStored({ attachments, ...words }: DraftSaveFields): boolean {
    if (this.id === null || !isDeepStrictEqual(words, this.#landed)) return false;
    if (attachments && (attachments.length > 0 || this.#mayHoldFiles)) return false;
    return this.#options.store.getDraft({ accountId: this.accountId, id: this.id })?.rev === this.rev;
  }

  #stopTimers(): void {
    const { clearTimer } = this.#options;
    if (this.#quietTimer !== null) clearTimer(this.#quietTimer);
    if (this.#unsavedTimer !== null) clearTimer(this.#unsavedTimer);
    this.#quietTimer = null;
    this.#unsavedTimer = null;
  }
}
