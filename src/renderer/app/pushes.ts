import { messageOf } from '../kit/call.ts';
import { heldBack, notWrongAnyMore, wentWrong } from '../kit/failure.ts';
import { folderPath } from '../kit/folder-names.ts';
import { neighbours } from '../kit/neighbours.ts';
import { said } from '../kit/notices.ts';
import { noteUpdate, offerUpdate } from '../kit/update-offer.ts';
import { openComposer } from './composer/composer.ts';
import { keepWhatIsLeft } from './composer/keeping.ts';
import { noteStore } from './composer/notes.ts';
import { writing } from './composer/state.ts';
import { fetchingStopped, sayProgress } from './fetching/get-mail.ts';
import { sayUntilFetched } from './fetching/sync-status.ts';
import { clearPicked } from './list/picks.ts';
import { refreshList } from './list/refresh.ts';
import { emptySearch } from './list/search.ts';
import { paintRail } from './rail/rail.ts';
import { redrawMail } from './redraw.ts';
import { accountId, accounts, setView, unified } from './state.ts';
import { switchAccount } from './switch-mailbox.ts';

const QUIT_HELD_BACK = 'A message is not in Drafts yet. Quit again to leave without it.';

/**
 * What the main process tells without being asked. Menu commands and right-click actions have files of their own.
 * What a person asked for can arrive while the page is starting: there is no mailbox in hand yet, and it waits.
 */
export function listenForPushes(started: Promise<void>): void {
  vtr.onPrinted((text) => {
    if (text) said(text);
  });
  vtr.onMenuCompose(async (link) => {
    await started;
    // A link only ever fills the composer.
    const { body, ...fields } = link ?? { body: '' };
    openComposer(link ? { ...fields, text: body } : {});
  });
  vtr.onMenuSettings(() => void started.then(() => neighbours.settings?.open()));
  vtr.onUpdateReady(offerUpdate);
  vtr.onUpdateNote(noteUpdate);
  vtr.onShowCourt(({ accountId }) => void started.then(() => showCourt(accountId)));
  vtr.onShowMeeting((meeting) => void started.then(() => showMeeting(meeting)));
  vtr.onMailArrived(({ fetched }) => {
    void redrawMail();
    if (fetched > 0) sayUntilFetched('New mail arrived.');
  });
  vtr.onFolderLost((folder) =>
    wentWrong(
      `The folder ${folderPath(folder)} is no longer on your mail server.`,
      'If it has another name now, choose that one in Settings, under Folders. What was fetched stays on this computer.',
    ),
  );
  vtr.onFetchTrouble(fetchingStopped);
  vtr.onSyncProgress(sayProgress);
  vtr.onDraftTrouble(({ saving = false, message = 'the app could not write to its own store.', holdsQuit }) => {
    // A composer can be open in any window; only the one on screen has something to lose.
    if (writing) writing.autosave.isStuck = !saving;
    noteStore(saving, writing ? `This message is not being saved: ${message}` : null);
    if (saving) {
      notWrongAnyMore(QUIT_HELD_BACK);
      keepWhatIsLeft();
    }
    if (!holdsQuit) return;
    neighbours.calendar?.showView('mail').catch(() => {});
    heldBack(QUIT_HELD_BACK, message);
  });
}

/** A notification of new mail was clicked. */
async function showCourt(mailbox: number): Promise<void> {
  neighbours.calendar?.showView('mail').catch(() => {});
  // It may have been removed since.
  if (!accounts.some(({ id }) => id === mailbox)) return;
  // Not waited for: what is pressed while it is read would be overruled.
  const taken = mailbox !== accountId && !unified() ? switchAccount(mailbox) : null;
  setView({ state: 'yours', folder: null, localView: null });
  emptySearch();
  clearPicked();
  paintRail();
  await Promise.allSettled([taken, refreshList()]);
}

/** A reminder was clicked. The calendar comes first, or the meeting would open over the inbox. */
async function showMeeting(meeting: { eventId: number; startsAt: number; endsAt?: number } | null): Promise<void> {
  const { calendar } = neighbours;
  const { eventId, startsAt, endsAt } = meeting ?? {};
  if (!calendar || !Number.isFinite(Number(eventId ?? Number.NaN)) || !Number.isFinite(Number(startsAt))) return;
  if (calendar.keepsUnsaved()) return;
  const [event, begins, ends] = [Number(eventId), Number(startsAt), Number(endsAt)];
  try {
    await calendar.showView('calendar');
    await calendar.openEvent({ eventId: event, startsAt: begins, endsAt: Number.isFinite(ends) ? ends : begins });
  } catch (failure) {
    calendar.sayOnGrid('That meeting could not be opened. It may have been changed since the reminder.');
    console.error(`[reminder] ${messageOf(failure)}`);
  }
}
