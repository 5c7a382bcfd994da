import type { Store } from './index.ts';
import type { SecretStore } from './secrets.ts';

export interface AttachmentState {
  kind: 'tandrel' | 'brask';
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
    throw new Error('not built yet');
  }

  get capabilities(): { mail: true; ai: boolean } {
    throw new Error('not built yet');
  }

  attach(a: { kind: string; serverUrl: string }): AttachmentState {
    throw new Error('not built yet');
  }

  detach(secrets?: SecretStore): void {
    throw new Error('not built yet');
  }
}
