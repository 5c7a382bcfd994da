import { Refusal } from '@veltrane/desktop-core';
import { built, frame } from '../frame.ts';
import * as gsignin from '../gsignin.ts';
import { GMAIL_SOON_ADD, GOOGLE_HOST, googleSignInOn, guessSettingsDeep } from '../mailbox/providers.ts';
import * as mssignin from '../mssignin.ts';
import { CHECK_CHOICES, checkMinutes, restartPoll } from '../poll.ts';
import { answerTo } from '../push.ts';
import type { HandlersOf } from './handlers.ts';
import type { MailboxOperations } from './operations/mailboxes.ts';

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

  syncNow: (accountId, asker) =>
    built('mailbox').sync(accountId, { onProgress: (progress) => answerTo(asker, 'vtr:sync-progress', progress) }),
  syncDeep: (accountId) => built('mailbox').sync(accountId, { deep: true }),
  fetchOlder: (accountId) => built('mailbox').fetchOlder(accountId),
  searchServer: (accountId, query) => built('mailbox').searchServer(accountId, query),
  checkMinutes: () => ({ minutes: checkMinutes(), choices: [...CHECK_CHOICES] }),
  setCheckMinutes(minutes) {
    if (!CHECK_CHOICES.includes(minutes)) throw new Refusal('BAD_CHOICE', 'Choose one of the times offered.');
    built('mailbox').setPref('sync_minutes', String(minutes));
    restartPoll();
    return { minutes };
  },

  rules: () => ({ rules: built('mailbox').rules() }),
  setRules: (rules) => built('mailbox').setRules(rules),
  suggestions: (accountId) => ({ suggestions: built('mailbox').suggestions(accountId) }),
  away: (accountId) => built('mailbox').awaySettings(accountId),
  setAway: (accountId, settings) => built('mailbox').setAwaySettings(accountId, settings),
  setMuted: (accountId, threadId, on) => built('mailbox').setMuted(accountId, threadId, on),
  isMuted: (accountId, threadId) => built('mailbox').isMuted(accountId, threadId),
  pref: (name) => ({ value: built('mailbox').pref(name) }),
  setPref: (name, value) => built('mailbox').setPref(name, value),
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
