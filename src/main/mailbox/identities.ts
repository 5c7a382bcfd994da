import type { StoredIdentity } from '@veltrane/desktop-core';
import type { Mailbox } from './index.ts';

export interface Identity extends StoredIdentity {
  /** The sign-off it uses. */
  signature: string;
  /** False: it uses the mailbox's. */
  ownSignature: boolean;
}

export function identities(_mailbox: Mailbox, _accountId: number): Identity[] {
  throw new Error('not built yet');
}

/** Whom a message is from. An address that is not the mailbox's is refused. */
export function identityFor(
  _mailbox: Mailbox,
  _accountId: number,
  _aliasId: number | null,
): { address: string; name: string } {
  throw new Error('not built yet');
}

export function removeAlias(_mailbox: Mailbox, _accountId: number, _aliasId: number): { ok: boolean } {
  throw new Error('not built yet');
}

export function signature(_mailbox: Mailbox, _accountId: number, _aliasId: number | null): string {
  throw new Error('not built yet');
}

export function setSignature(
  _mailbox: Mailbox,
  _accountId: number,
  _text: string,
  _aliasId: number | null,
): { length: number } {
  throw new Error('not built yet');
}

export function hasOwnSignature(_mailbox: Mailbox, _accountId: number, _aliasId: number): boolean {
  throw new Error('not built yet');
}

export function clearSignature(_mailbox: Mailbox, _accountId: number, _aliasId: number): { cleared: true } {
  throw new Error('not built yet');
}

export function displayName(_mailbox: Mailbox, _accountId: number): string {
  throw new Error('not built yet');
}

export function setDisplayName(_mailbox: Mailbox, _accountId: number, _text: string): { name: string } {
  throw new Error('not built yet');
}
