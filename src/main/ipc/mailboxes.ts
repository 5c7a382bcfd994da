import { Refusal } from '@veltrane/desktop-core';
import type { MailboxOperations } from '../../bridge/operations/mailboxes.ts';
import { built, frame } from '../frame.ts';
import { GMAIL_SOON_ADD, GOOGLE_HOST, googleSignInOn, guessSettingsDeep } from '../mailbox/providers.ts';
import * as gsignin from '../sign-in/gsignin.ts';
import * as mssignin from '../sign-in/mssignin.ts';
import type { HandlersOf } from './handlers.ts';

export const mailboxHandlers: HandlersOf<MailboxOperations> = {
  mailboxes: () => built('mailbox').list(),
  guessSettings: (email) => guessSettingsDeep(email),
  addMailbox(details) {
    refuseGoogleHosts(details.host, details.smtpHost);
    return built('mailbox').add(details);
  },
  updateServers: (accountId, settings) => built('mailbox').updateServers(accountId, settings),
  changePassword: (accountId, password) => built('mailbox').changePassword(accountId, password),
  addMicrosoftMailbox: (email) => built('mailbox').addMicrosoft({ email }),
  signInAgainWithMicrosoft: (accountId) => built('mailbox').signInAgain(accountId),
  stopMicrosoftSignIn: () => mssignin.cancel(),
  addGoogleMailbox: (email) => built('mailbox').addGoogle({ email }),
  signInAgainWithGoogle: (accountId) => built('mailbox').signInAgain(accountId),
  stopGoogleSignIn: () => gsignin.cancel(),
  forgetMailbox(accountId) {
    // First, and in a transaction of their own: the removal of the mailbox is one, and they do not nest.
    const discarded = frame.drafts?.forgetAccount({ accountId }).discarded ?? 0;
    built('mailbox').forget(accountId);
    return { draftsRemoved: discarded };
  },
};

/** At this door only: a mailbox at Google that is here already keeps its password and its servers. */
function refuseGoogleHosts(...hosts: (string | undefined)[]): void {
  if (!hosts.some((host) => GOOGLE_HOST.test(host ?? ''))) return;
  throw new Refusal(
    'GMAIL_SOON',
    googleSignInOn()
      ? "A Gmail or Google Workspace mailbox signs in on Google's own page, not with a password — use Sign in with Google."
      : GMAIL_SOON_ADD,
  );
}
