import type { Identity } from '../../bridge/operations/identities.ts';
import { ImapError } from '../../sync/refusals.ts';
import type { Mailbox } from './index.ts';
import { accountPref, aliasSignatureKey, pref, setAccountPref, setPref } from './prefs.ts';
import { forgetPreference } from './unsealed.ts';

export type { Identity };

const LONGEST_SIGNATURE = 2000;
const LONGEST_NAME = 200;

/** The mailbox's own address first. */
export function identities(mailbox: Mailbox, accountId: number): Identity[] {
  return mailbox.store.identities({ accountId }).map((identity) => {
    const { aliasId } = identity;
    return {
      ...identity,
      name: aliasId === null ? displayName(mailbox, accountId) || null : identity.name,
      signature: signature(mailbox, accountId, aliasId),
      ownSignature: aliasId === null || hasOwnSignature(mailbox, accountId, aliasId),
    };
  });
}

/**
 * Whom a message is from. An address that has left the mailbox is refused: the From line that the person saw is the one
 * that goes, or none does.
 */
export function identityFor(
  mailbox: Mailbox,
  accountId: number,
  aliasId: number | null,
): { address: string; name: string } {
  const identity = identities(mailbox, accountId).find((each) => each.aliasId === aliasId);
  if (identity) return { address: identity.address, name: identity.name ?? '' };
  throw new ImapError({
    code: 'NO_ALIAS',
    message: 'The address this was going to be sent from is no longer set up on this mailbox.',
  });
}

export function removeAlias(mailbox: Mailbox, accountId: number, aliasId: number): { ok: boolean } {
  clearSignature(mailbox, accountId, aliasId);
  return mailbox.store.removeAlias({ accountId, aliasId });
}

export function signature(mailbox: Mailbox, accountId: number, aliasId: number | null): string {
  const own = aliasId === null ? null : pref(mailbox, aliasSignatureKey(accountId, aliasId));
  return own ?? accountPref(mailbox, accountId, 'signature') ?? '';
}

export function setSignature(
  mailbox: Mailbox,
  accountId: number,
  text: string,
  aliasId: number | null,
): { length: number } {
  const kept = text.slice(0, LONGEST_SIGNATURE).trimEnd();
  if (aliasId === null) setAccountPref(mailbox, accountId, 'signature', kept);
  else setPref(mailbox, aliasSignatureKey(accountId, aliasId), kept);
  return { length: kept.length };
}

/** Also when those words are none: then it signs off with nothing. */
export function hasOwnSignature(mailbox: Mailbox, accountId: number, aliasId: number): boolean {
  return pref(mailbox, aliasSignatureKey(accountId, aliasId)) !== null;
}

export function clearSignature(mailbox: Mailbox, accountId: number, aliasId: number): { cleared: true } {
  forgetPreference(mailbox.store, aliasSignatureKey(accountId, aliasId));
  return { cleared: true };
}

export function displayName(mailbox: Mailbox, accountId: number): string {
  return accountPref(mailbox, accountId, 'displayName') ?? '';
}

export function setDisplayName(mailbox: Mailbox, accountId: number, text: string): { name: string } {
  const name = text
    .replace(/[\r\n]+/g, ' ')
    .slice(0, LONGEST_NAME)
    .trim();
  setAccountPref(mailbox, accountId, 'displayName', name);
  return { name };
}
