import type { Mailbox } from './index.ts';

export interface ImportOptions {
  onProgress?: (progress: { done: number; total: number }) => void;
}

export interface Imported {
  imported: number;
  /** Messages the server refused. */
  failed: number;
  total: number;
  folder?: string;
  /** The first refusal, in words. */
  reason?: string | null;
}

export async function importFile(
  _mailbox: Mailbox,
  _accountId: number,
  _folder: string,
  _file: string,
  _options: ImportOptions,
): Promise<Imported> {
  throw new Error('not built yet');
}
