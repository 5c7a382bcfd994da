/*
 * Gives the shapes in which exporting one message or a whole folder would report; both functions
 * throw at once and touch neither the store nor the target.
 */
import type { MessageKey, Store } from '@veltrane/desktop-core';

export interface MessageExport {
  written: string;
  bytes: number;
}

export interface FolderExport {
  written: string;
  exported: number;
  total: number;
  /** Their body was never fetched. */
  missing: number;
  corrupt: number;
  bytes: number;
}

export function exportOne(_store: Store, _message: MessageKey, _target: string): MessageExport {
  throw new Error('not built yet');
}

export function exportFolder(
  _store: Store,
  _folder: { accountId: number; folder: string },
  _target: string,
): FolderExport {
  throw new Error('not built yet');
}
