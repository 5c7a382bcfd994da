import type { DraftBinding, DraftSnapshot } from '../../../bridge/operations/drafts.ts';
import { call, codeOf, Refusal } from '../../kit/call.ts';
import { keepWhatIsLeft } from './keeping.ts';
import { clearTrouble, isStoreWriting, noteComposer, noteTrouble } from './notes.ts';
import { signOffBlock } from './sign-off.ts';
import { composerSnapshot } from './snapshot.ts';
import { type Writing, writing } from './state.ts';

/** Reading a megabyte off the screen holds up the next letter: nine tenths of the time belong to typing. */
const REST_PER_READING = 9;
/** Whatever takes no longer is not felt. */
const QUICK_MS = 4;

/** A window that nobody sees draws nothing. */
const letterDrawn = (): Promise<unknown> =>
  new Promise((drawn) => {
    requestAnimationFrame(() => setTimeout(drawn));
    setTimeout(drawn, 100);
  });

/** The main process holds one composer at a time: the last words of one go before the next begins. */
let turn: Promise<unknown> = Promise.resolve();

function inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
  const answer = turn.then(work);
  turn = answer.catch(() => {});
  return answer;
}

/** "not ours": another window's composer has taken over since. "thrown away": the draft was, elsewhere. */
type Put = 'kept' | 'not ours' | 'thrown away';

/**
 * Keeps the words of one composer in Drafts. The main process decides when to write; it is told what is on screen after
 * every edit, by one request at a time, so that typing never waits.
 */
export class Autosave {
  /** The message itself may be from another one, when its own was removed. */
  account: number;
  /** In Drafts. Null until something was written. */
  row: number | null;
  readonly #about: { signature: string; kind: string; isNew: boolean };
  #token: string | null = null;
  /** From then on the words are those on screen, whatever the draft holds. */
  #wasBegun = false;
  #beginning: Promise<DraftBinding> | null = null;
  #unsaved = false;
  #saving: Promise<void> | null = null;
  /** Until it ends, edits wait: the last reading took long. */
  #rest: ReturnType<typeof setTimeout> | null = null;
  /** Reading it and handing it over takes as long as a frame. */
  #isLong = false;
  /** The message is being sent, and its draft has to stay as it is. */
  #held = false;
  #closed = false;
  /** The saving has stopped working: what was typed last is not in Drafts. */
  isStuck = false;
  #words = composerSnapshot;

  constructor(
    account: number,
    { signOff, kind, isNew }: Pick<Writing, 'signOff' | 'kind'> & { isNew: boolean },
    row: number | null = null,
  ) {
    this.account = account;
    this.#about = { signature: '', kind, isNew };
    this.signedWith(signOff);
    this.row = row;
  }

  /** A body that holds nothing else is empty. The main process hears of it as the next edit begins anew. */
  signedWith(signOff: string): void {
    const signature = signOff && signOffBlock(signOff);
    if (signature === this.#about.signature) return;
    this.#about.signature = signature;
    this.#token = null;
  }

  /** Writes nothing: a message that nobody writes in leaves no draft. */
  begin(): Promise<DraftBinding> {
    this.#beginning ??= inTurn(() => this.#take()).finally(() => {
      this.#beginning = null;
    });
    return this.#beginning;
  }

  async #take(): Promise<DraftBinding> {
    try {
      const opened = { ...this.#about, draftId: this.row, goesOn: this.#wasBegun };
      const binding = await call(vtr.beginDraft(this.account, opened));
      this.#token = binding.token;
      this.#wasBegun = true;
      return binding;
    } catch (failure) {
      // Should that draft be gone, the next attempt makes one of its own.
      this.row = null;
      if (codeOf(failure) === 'NO_ACCOUNT' && (await this.#moved())) return this.#take();
      throw failure;
    }
  }

  /** Its mailbox was removed in another window: the words go to one that is left. Answers whether there is any. */
  async #moved(): Promise<boolean> {
    const [other] = await call(vtr.mailboxes());
    if (!other) return false;
    this.account = other.id;
    const words = this.#words;
    // The address belonged to the mailbox.
    this.#words = () => ({ ...words(), aliasId: null });
    if (writing?.autosave === this) {
      noteComposer(
        `This message’s mailbox was removed. Choose another From. Until then the message is kept in Drafts of ${other.email}.`,
        'This message’s mailbox was removed. Choose another From.',
      );
    }
    return true;
  }

  /** It was never a draft before this composer: emptied again, it leaves none. */
  get isNew(): boolean {
    return this.#about.isNew;
  }

  get isBegun(): boolean {
    return this.#token !== null;
  }

  /** Whether there is anything to keep. */
  get isWritten(): boolean {
    return this.row !== null || this.#unsaved || this.#saving !== null;
  }

  /** The person changed something. */
  touch(): void {
    this.#unsaved = true;
    if (this.#saving || this.#rest || this.#held || this.#closed) return;
    this.#saving = this.#isLong ? letterDrawn().then(() => this.#save()) : this.#save();
  }

  /** Answers whether everything is saved. */
  async settled(): Promise<boolean> {
    this.#endRest();
    await this.#saving;
    return !this.#unsaved;
  }

  #endRest(): void {
    if (this.#rest) clearTimeout(this.#rest);
    this.#rest = null;
    if (this.#unsaved) this.touch();
  }

  #read(): DraftSnapshot {
    const started = performance.now();
    const words = this.#words();
    const took = performance.now() - started;
    this.#isLong = took > QUICK_MS;
    if (this.#isLong) this.#rest = setTimeout(() => this.#endRest(), took * REST_PER_READING);
    return words;
  }

  async #save(): Promise<void> {
    let more = true;
    keepWhatIsLeft();
    while (more && !this.#held && !this.#closed) {
      const isOnScreen = writing?.autosave === this;
      try {
        if (!this.isBegun) {
          const { attachments } = await this.begin();
          // The composer has its own.
          for (const { id } of attachments) vtr.dropAttachment(id).catch(() => {});
        }
        this.#unsaved = false;
        const put = await this.#put(this.#read());
        // The composer that is written in takes its draft back.
        if (put === 'not ours') this.#unsaved = true;
        this.isStuck = !isStoreWriting;
        if (isOnScreen) clearTrouble();
        if (isOnScreen && put === 'thrown away') noteComposer('This draft was discarded.');
        more = this.#unsaved && this.#rest === null;
      } catch (failure) {
        // What was typed meanwhile is tried at once, the rest with the next edit.
        more = this.#unsaved && this.#token !== null;
        this.#unsaved = true;
        this.isStuck = true;
        if (isOnScreen) noteTrouble(notSaved(failure));
      }
    }
    this.#saving = null;
  }

  async #put(words: DraftSnapshot): Promise<Put> {
    const token = this.#token;
    if (token === null) return 'not ours';
    const { id, bound, gone } = await call(vtr.saveDraft(this.account, words, token));
    if (bound && !gone) {
      this.row = id;
      return 'kept';
    }
    this.#token = null;
    if (!gone) {
      this.row = id ?? this.row;
      return 'not ours';
    }
    // Whatever is written from now on is a draft of its own.
    this.row = null;
    return 'thrown away';
  }

  /** The page is about to go: there is no time to wait for a turn. */
  hurry(): void {
    if ((this.#unsaved || this.#saving) && this.#token !== null) {
      vtr.saveDraft(this.account, this.#words(), this.#token).catch(() => {});
    }
  }

  /** The fields are about to hold something else. */
  freeze(): void {
    const words = this.#words();
    this.#words = () => words;
  }

  /** The main process knows this composer: what is sent before that would be taken for the words of the one before. */
  async ready(): Promise<void> {
    await this.#beginning?.catch(() => {});
  }

  hold(): void {
    this.#held = true;
  }

  /** The message was not sent. `row` holds its words. */
  release(row: number | null): void {
    this.#held = false;
    this.row = row ?? this.row;
    if (this.#unsaved) this.touch();
  }

  /** Hands over the last words and lets go of the draft. Answers the files that are not in it. Can be tried again. */
  close(): Promise<string[]> {
    const isSaved = !this.#unsaved && !this.#saving;
    this.freeze();
    this.#closed = true;
    return inTurn(async () => {
      if (!isSaved) {
        this.#unsaved = true;
        while ((await this.#put(this.#words())) !== 'kept') await this.#take();
        // The main process has them now. Handed over once more, they would become a second draft.
        this.#unsaved = false;
      }
      const { id, missing } = await call(vtr.closeDraft(this.#token));
      if (missing) this.row = id;
      return missing ?? [];
    });
  }

  /** As `close`, but what cannot be written is given up. */
  async closeForgetting(): Promise<void> {
    try {
      await this.close();
    } catch {
      await call(vtr.closeDraft(this.#token, true));
    }
  }

  /** The draft has copies of its own, and the main process would hold these all day. */
  letGoOfFiles(): void {
    for (const id of this.#words().attachmentIds) vtr.dropAttachment(id).catch(() => {});
  }

  /** The draft has become a message on its way, or was moved. */
  forget(): void {
    this.#closed = true;
    inTurn(() => vtr.closeDraft(this.#token)).catch(() => {});
  }
}

const notSaved = (failure: unknown): string =>
  failure instanceof Refusal
    ? `This message is not being saved: ${failure.message}`
    : 'This message is not being saved — the app could not reach its own store. Copy anything you cannot lose somewhere else.';
