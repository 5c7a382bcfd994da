import type { DraftAttachment } from '@veltrane/desktop-core';
import type { snapshots } from '../files/attach.ts';

/**
 * Which attachments travel with a write: all of them when the composer's list has changed since the last write that
 * landed, else none. Ordinary typing writes words only.
 */
export class StoredFiles {
  #ids: string;
  #changed = false;
  #rev: number;

  constructor(storedIds: string[], rev: number) {
    this.#ids = storedIds.join();
    this.#rev = rev;
  }

  note(ids: string[]): void {
    if (ids.join() === this.#ids) return;
    this.#ids = ids.join();
    this.renew();
  }

  /** The files themselves have changed. */
  renew(): void {
    this.#changed = true;
  }

  /** A revision that has moved tells that the store holds what was handed to it. */
  landed(rev: number): void {
    if (rev === this.#rev) return;
    this.#rev = rev;
    this.#changed = false;
  }

  /** Null leaves the stored ones as they are. */
  toStore(ids: string[], holder: { snapshots: typeof snapshots }): DraftAttachment[] | null {
    if (ids.length > 0 && !this.#changed) return null;
    return holder
      .snapshots(ids)
      .map(({ mime, ...file }, position) => ({ position, mime: mime ?? 'application/octet-stream', ...file }));
  }
}
