import { Refusal } from '../refusal.ts';
import { isSafeToAsk } from '../safe-to-ask.ts';
import type { Store } from './index.ts';
import type { SecretStore } from './secrets.ts';

const KINDS = ['tandrel', 'brask'] as const;

export interface AttachmentState {
  kind: (typeof KINDS)[number];
  serverUrl: string;
}

/** The install's link to an AI account service. */
export class ServiceAttachment {
  readonly #store: Store;
  readonly #allowedOrigins: readonly string[];

  constructor(store: Store, allowedOrigins: readonly string[]) {
    this.#store = store;
    this.#allowedOrigins = allowedOrigins;
  }

  get state(): AttachmentState | null {
    const row = this.#store.sql('SELECT kind, server_url AS serverUrl FROM service_attachment').get();
    return (row as AttachmentState | undefined) ?? null;
  }

  /** `ai` is the one gate of every AI feature. */
  get capabilities(): { mail: true; ai: boolean } {
    return { mail: true, ai: this.state !== null };
  }

  attach(a: { kind: string; serverUrl: string }): AttachmentState {
    if (!this.allows(a.serverUrl)) {
      throw new Refusal('SERVER_NOT_ALLOWED', 'That is not a server this app connects to.');
    }
    const kind = KINDS.find((known) => known === a.kind);
    if (!kind) throw new Refusal('UNKNOWN_KIND', 'That kind of account is not one this app knows.');
    this.#store
      .sql('INSERT OR REPLACE INTO service_attachment (only_row, kind, server_url) VALUES (1, ?, ?)')
      .run(kind, a.serverUrl);
    return { kind, serverUrl: a.serverUrl };
  }

  /**
   * Clears the link and its sealed token together. Deleting a sealed value needs no keychain, so the secret store that
   * callers hand in is not asked. Opens a transaction of its own.
   */
  detach(_secrets?: SecretStore): void {
    this.#store.transaction(() => {
      this.#store.sql('DELETE FROM service_attachment').run();
      this.#store.sql("DELETE FROM secrets WHERE scope = 'attach' AND name = 'token'").run();
    });
  }

  /** A build for tests may name a server on this computer, which has no certificate. */
  allows(serverUrl: string): boolean {
    const url = URL.parse(serverUrl);
    // A blob: address has the origin of the page that made it.
    if (!url || url.username || url.password) return false;
    return isSafeToAsk(url) && this.#allowedOrigins.includes(url.origin);
  }
}
