import type { StoredIdentity } from '@veltrane/desktop-core/records';
import { number, numberOrNull, type ShapesOf, text } from './shapes.ts';

export interface Identity extends StoredIdentity {
  /** The sign-off it uses. */
  signature: string;
  /** False: it uses the mailbox's. */
  ownSignature: boolean;
}

export interface SignOff {
  signature: string;
  /** False: the words are the mailbox's. */
  own: boolean;
}

export interface AddressSuggestion {
  address: string;
  display: string;
}

export interface IdentityOperations {
  identities(accountId: number): { identities: Identity[] };
  addAlias(accountId: number, address: string, name?: string): { ok: true; id: number } | { ok: false; why: string };
  renameAlias(accountId: number, aliasId: number, name: string): { ok: boolean };
  removeAlias(accountId: number, aliasId: number): { ok: boolean };
  signature(accountId: number): SignOff;
  setSignature(accountId: number, words: string): { length: number };
  /** An alias of null is the mailbox's own address. */
  aliasSignature(accountId: number, aliasId: number | null): SignOff;
  setAliasSignature(accountId: number, aliasId: number | null, words: string): { length: number };
  /** Gives the address the mailbox's sign-off again. Blank words of its own are something else. */
  clearAliasSignature(accountId: number, aliasId: number): { cleared: true };
  displayName(accountId: number): { name: string };
  setDisplayName(accountId: number, name: string): { name: string };
  contacts(accountId: number, typed?: string): AddressSuggestion[];
}

export const identityOperations: ShapesOf<IdentityOperations> = {
  identities: [number],
  addAlias: [number, text, text],
  renameAlias: [number, number, text],
  removeAlias: [number, number],
  signature: [number],
  setSignature: [number, text],
  aliasSignature: [number, numberOrNull],
  setAliasSignature: [number, numberOrNull, text],
  clearAliasSignature: [number, number],
  displayName: [number],
  setDisplayName: [number, text],
  contacts: [number, text],
};
