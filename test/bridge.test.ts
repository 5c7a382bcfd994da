/*
 * Compares the names on the page's `vtr` object with the two lists below, then calls the askable
 * ones with no arguments. The comparison runs in both directions, so a name that is offered but
 * not listed fails as surely as one that is listed but gone. The calls come second, and a last
 * ordinary request shows that the program still answers after them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { newComputer, Program } from './support/program.ts';

/** Everything a page can ask for. A service that is added brings its names here. */
const ASKED = `
  mailboxes guessSettings addMailbox updateServers changePassword addMicrosoftMailbox signInAgainWithMicrosoft
  stopMicrosoftSignIn addGoogleMailbox signInAgainWithGoogle stopGoogleSignIn forgetMailbox syncNow syncDeep syncAfterMove fetchOlder
  away setAway rules setRules suggestions pref setPref searchServer setMuted isMuted checkMinutes setCheckMinutes

  calendars calendarPalette addCalendar updateCalendar removeCalendar occurrences unreadableEvents event saveEvent moveEvent removeEvent
  excludeOccurrence zones searchEvents exportEvent importCalendar sendInvitations cancelMeeting applyReply
  applyCancellation invitationState repliesWaiting recordWaitingReplies forgetInvited

  contactBooks findContacts contact saveContact removeContact contactGroups groupMembers saveGroup removeGroup addToGroup
  removeFromGroup duplicateContacts mergeContacts seedContacts importContacts exportContacts

  feeds subscribe unsubscribe renameFeed feedRefreshEvery refreshFeed

  about pendingReports discardReports copyText openLink

  inbox folders foldersToFileInto conversation recentlyDone searchMail searchHelp openMessage markRead loadImage inlineImage sanitiseHtml
  space

  deleteThread moveThread deleteForever emptyFolder markFolderRead junk notJunk markUnread markThreadRead setDone
  setStarred snooze leaveList doneFromSender serverFolders createFolder renameFolder deleteFolder syncedFolders
  setSyncedFolders

  identities addAlias renameAlias removeAlias signature aliasSignature setSignature setAliasSignature
  clearAliasSignature displayName setDisplayName contacts invite answerInvite replyDraft forwardDraft send cancelSend
  outbox clearSendNote retrySend discardSend flushOutbox resolveUnknown

  beginDraft saveDraft closeDraft drafts draftCounts recoveredDrafts keepDrafts discardDraft restoreDraft
  pickAttachments attachDropped attachPasted dropAttachment attachmentRoom

  saveAttachment saveAllAttachments previewAttachment exportMessage exportFolder importMail openMessageWindow
  printMessage

  storeStatus launchAtLogin setLaunchAtLogin emailApp chooseEmailApp neverAskEmailApp

  checkForUpdate getUpdate runUpdate

  saveSetup bringSetupBack

  capabilities beginAttach detach aiSummarise aiDraft aiToday`;

/**
 * Kept apart from ASKED because these names are only checked for being there: the round of empty
 * calls leaves them out.
 */
const HEARD = `
  onUpdateReady onUpdateNote onPrinted onMenuCompose onMenuSettings onMenuCommand onContextAction onShowCourt
  onShowMeeting onCalendarChanged onMailArrived onFetchTrouble onFolderLost onSyncProgress onDraftTrouble onAttached
  onBookProgress`;

/**
 * Line breaks and blank lines in the lists are only for reading, as any run of white space
 * separates two names. Without the trim, the leading line break would yield an empty first name.
 */
const namesIn = (text: string): string[] => text.trim().split(/\s+/);

test('a page can ask for these and nothing else, and asking without saying for what ends nothing', async () => {
  using computer = newComputer();
  await using program = await new Program(computer).loaded();
  const asked = namesIn(ASKED);
  const offered = await program.page<string[]>('Object.keys(vtr)');
  // Both sides are sorted, so order does not count, but a name listed twice fails because object
  // keys are distinct.
  assert.deepEqual(offered.sort(), [...asked, ...namesIn(HEARD), 'contextHint'].sort());

  // The async wrapper turns a call that throws at once into a rejected promise, and allSettled
  // waits for the rest whatever becomes of one.
  await program.page(`Promise.allSettled(${JSON.stringify(asked)}.map(async (name) => vtr[name]()))`);
  // An empty list also shows that the bare addMailbox call left no mailbox behind.
  assert.deepEqual(await program.page('vtr.mailboxes()'), { ok: true, data: [] });
});
