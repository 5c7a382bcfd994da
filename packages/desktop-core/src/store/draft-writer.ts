import type { DraftSaved, DraftSaveFields } from './drafts.ts';
import type { Store } from './index.ts';

export interface DraftWriterOptions {
  store: Store;
  accountId: number;
  sessionId: string;
  id: number | null;
  rev: number;
  ignoreText: string | null;
  snapshot: () => DraftSaveFields;
  setTimer: (run: () => void, ms: number) => unknown;
  clearTimer: (timer: unknown) => void;
}

export class DraftWriter {
  id: number | null;
  rev: number;
  closed = false;
  readonly accountId: number;
  readonly ignoreText: string | null;

  constructor(options: DraftWriterOptions) {
    this.id = options.id;
    this.rev = options.rev;
    this.accountId = options.accountId;
    this.ignoreText = options.ignoreText;
  }

  get gone(): boolean {
    throw new Error('not built yet');
  }

  touch(): void {
    throw new Error('not built yet');
  }

  flush(o: { durable: true }): DraftSaved | null {
    throw new Error('not built yet');
  }

  close(): number | null {
    throw new Error('not built yet');
  }
}
