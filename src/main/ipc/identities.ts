import type { IdentityOperations, SignOff } from '../../bridge/operations/identities.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const identityHandlers: HandlersOf<IdentityOperations> = {
  identities: (accountId) => ({ identities: built('mailbox').identities(accountId) }),
  addAlias: (accountId, address, name) => built('mailbox').addAlias(accountId, address, name),
  renameAlias: (accountId, aliasId, name) => built('mailbox').renameAlias(accountId, aliasId, name),
  removeAlias: (accountId, aliasId) => built('mailbox').removeAlias(accountId, aliasId),
  signature: (accountId) => signOff(accountId, null),
  setSignature: (accountId, words) => built('mailbox').setSignature(accountId, words),
  aliasSignature: (accountId, aliasId) => signOff(accountId, aliasId),
  setAliasSignature: (accountId, aliasId, words) => built('mailbox').setSignature(accountId, words, aliasId),
  clearAliasSignature: (accountId, aliasId) => built('mailbox').clearSignature(accountId, aliasId),
  displayName: (accountId) => ({ name: built('mailbox').displayName(accountId) }),
  setDisplayName: (accountId, name) => built('mailbox').setDisplayName(accountId, name),
  contacts: (accountId, typed) => built('mailbox').contacts(accountId, typed),
};

function signOff(accountId: number, aliasId: number | null): SignOff {
  const mailbox = built('mailbox');
  return {
    signature: mailbox.signature(accountId, aliasId),
    own: aliasId === null || mailbox.hasOwnSignature(accountId, aliasId),
  };
}
