import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { Store, type StoreOptions } from './index.ts';

/** A store for one test, in a folder of its own that goes with the test. Its mailboxes are 1 and 2. */
export class TemporaryStore {
  readonly #folder = mkdtempSync(join(tmpdir(), 'veltrane-store-'));
  readonly #options: StoreOptions;
  store: Store;

  constructor(t: TestContext, options: StoreOptions = {}) {
    this.#options = options;
    this.store = this.#open();
    this.store.db.exec("INSERT INTO accounts (email) VALUES ('ann@example.org'), ('office@example.org')");
    t.after(() => {
      this.store.close();
      rmSync(this.#folder, { recursive: true });
    });
  }

  /** What a fresh start of the program finds on disk. */
  reopen(): Store {
    this.store.close();
    this.store = this.#open();
    return this.store;
  }

  /** Whether the bytes of the open store's files, its log included, hold these words. */
  holdsOnDisk(words: string): boolean {
    return readdirSync(this.#folder).some((name) => readFileSync(join(this.#folder, name)).includes(words));
  }

  #open(): Store {
    return new Store(join(this.#folder, 'mail.db'), this.#options);
  }
}
