import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { wentWrong } from '../kit/failure.ts';
import { clampListWidth, vtrSayGrips } from '../kit/grips.ts';
import { readPref, savePref } from '../kit/preferences.ts';
import { showUpdateLine } from '../kit/update-offer.ts';
import { refreshDraftCount } from './composer/draft-count.ts';
import { readSignOff } from './composer/mailbox-in-hand.ts';
import { refreshRecovery } from './composer/recovery.ts';
import { askToBeTheEmailApp } from './email-app.ts';
import { takeUpFetches } from './fetching/get-mail.ts';
import { listenForMenuCommands } from './keys/commands.ts';
import { restoreLayout } from './layout/restore.ts';
import { restoreArrangement } from './list/arrangement-controls.ts';
import { refreshOutbox } from './list/outbox-line.ts';
import { refreshList } from './list/refresh.ts';
import { listenForPushes } from './pushes.ts';
import { refreshFolders } from './rail/folders.ts';
import { paintAccounts } from './rail/mailboxes.ts';
import { showOneThread } from './reader/solo.ts';
import { listenForContextActions } from './right-click/actions.ts';
import { openSetup } from './setup/setup.ts';
import {
  accounts,
  isSoloWindow,
  setAccountId,
  setAccounts,
  setAllMail,
  soloParams,
  soloThread,
  unified,
} from './state.ts';
import { showStoreNote } from './store-note.ts';
import { restoreAfterLeave } from './triage/leaving.ts';

/** Runs once, when everything else on the page is in place. */
export async function start(): Promise<void> {
  const { promise: started, resolve: hasStarted } = Promise.withResolvers<void>();
  // Before anything is waited for: such a window has no way back from another view.
  if (soloThread !== null) document.body.classList.add('solo');
  try {
    listenForPushes(started);
    listenForMenuCommands();
    listenForContextActions();
    restoreLayout();
    void restoreAfterLeave();
    await showVersion();
    if (!isSoloWindow()) void showStoreNote();
    setAccounts(await call(vtr.mailboxes()));
    if (accounts.length > 0) await showMail();
    else if (await readPref('seen_welcome')) openSetup();
    else {
      $('welcome').hidden = false;
      $('hello-go').focus();
    }
  } catch (failure) {
    // Neither as though it were still starting nor like a first start: whoever has mailboxes would add them again.
    $('mail').hidden = false;
    wentWrong('The app could not start properly.', failure);
  } finally {
    hasStarted();
  }
}

async function showVersion(): Promise<void> {
  const { version, shellVersion, platform } = await vtr.about();
  const shell = shellVersion && `Electron ${shellVersion}`;
  // Only Electron's engine fetches one.
  if (!shellVersion) $('hello-dictionary').remove();
  $('build-line').textContent = [`v${version}`, shell, platform].filter(Boolean).join(' · ');
}

async function showMail(): Promise<void> {
  await takeFirstMailbox();
  if (soloThread !== null) {
    $('mail').hidden = false;
    await showOneThread(soloThread);
    return;
  }
  if (accounts.length >= 2) setAllMail((await readPref('all_mailboxes')) !== '');
  if (unified()) $('account-line').textContent = 'All mailboxes';
  $('mail').hidden = false;
  // Until now there was nothing to measure.
  clampListWidth();
  vtrSayGrips();
  paintAccounts();
  // Before the first list is drawn, so that it never opens in one order and then jumps into another.
  await restoreArrangement();
  for (const refresh of [refreshList, refreshFolders, refreshOutbox, refreshDraftCount, refreshRecovery]) {
    // The mail is on screen: whatever else cannot be read takes nothing with it.
    await refresh().catch((failure) => wentWrong('The app could not start properly.', failure));
    // From there the arrow keys lead to the rows; a ring round one would be there before any key.
    if (document.activeElement === document.body) $('list').focus({ preventScroll: true });
  }
  takeUpFetches();
  void askToBeTheEmailApp();
  void showUpdateLine();
}

async function takeFirstMailbox(): Promise<void> {
  const named = isSoloWindow() ? accounts.find(({ id }) => id === Number(soloParams.get('account'))) : undefined;
  const mailbox = named ?? accounts[0];
  if (!mailbox) return;
  setAccountId(mailbox.id);
  $('account-line').textContent = mailbox.email;
  await readSignOff(mailbox.id);
}

$('hello-go').addEventListener('click', () => {
  // Written on leaving the welcome: whoever gets stuck later is not shown it again.
  savePref('seen_welcome', '1');
  $('welcome').hidden = true;
  openSetup();
});
