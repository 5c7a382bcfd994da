import { call } from '../call.ts';
import { closeComposer } from '../composer/composer.ts';
import { refreshDraftCount } from '../composer/drafts.ts';
import { refreshOutbox } from '../composer/outbox.ts';
import { writing } from '../composer/state.ts';
import { $, icon, make } from '../elements.ts';
import { clearPicked } from '../list/picks.ts';
import { refreshRecovery } from '../list/recovery.ts';
import { emptyList, refreshList } from '../list/refresh.ts';
import { emptySearch } from '../list/search.ts';
import { sayShort } from '../notices.ts';
import { savePref } from '../preferences.ts';
import { clearReader } from '../reader/reader.ts';
import {
  accountId,
  accounts,
  addressOfMailbox,
  setAccountId,
  setAllMail,
  setFromName,
  setRecovered,
  setSignature,
  setView,
  unified,
} from '../state.ts';
import { closeMove } from '../triage/moving.ts';
import { forgetWhereYouWere } from '../undo.ts';
import { forgetFolders, refreshFolders } from './folders.ts';
import { freeGetMail } from './get-mail.ts';
import { paintMailboxAlert } from './mailbox-alert.ts';
import { paintRail } from './rail.ts';
import { paintSessionNote } from './session-note.ts';

/** Redraws the rail's mailboxes, the mailbox alert and the session note from `accounts`. */
export function paintAccounts(): void {
  paintMailboxAlert();
  paintSessionNote();
  $('rail-folders').hidden = unified();
  $('rail-accounts').hidden = accounts.length < 2;
  if (accounts.length < 2) return;
  const all = mailboxEntry('inbox', 'All mailboxes', unified(), showAllMailboxes);
  all.id = 'all-mailboxes';
  const entries = accounts.map(({ id, email, hasPassword }) => {
    const entry = mailboxEntry('user', email, !unified() && id === accountId, () => switchAccount(id));
    entry.dataset.account = String(id);
    if (!hasPassword) entry.append(warningMark());
    return entry;
  });
  const focused = [...$('rail-accounts').children].indexOf(document.activeElement ?? all);
  $('rail-accounts').replaceChildren(make('h2', 'rail-head', 'Mailboxes'), all, ...entries);
  if (focused !== -1) [all, ...entries][focused - 1]?.focus({ preventScroll: true });
}

function mailboxEntry(iconName: string, label: string, on: boolean, press: () => Promise<void>): HTMLButtonElement {
  const entry = make('button', on ? 'rail-item on' : 'rail-item', icon(iconName), make('span', 'rail-label', label));
  entry.type = 'button';
  entry.title = label;
  entry.addEventListener('click', () => void press().catch(() => {}));
  return entry;
}

function warningMark(): HTMLElement {
  const mark = make('span', 'rail-warning', icon('warning'));
  mark.title = 'Cannot sign in';
  mark.role = 'img';
  mark.ariaLabel = 'Cannot sign in';
  return mark;
}

/** A message stays in the mailbox it is written from. */
function leaveComposer(next: number): void {
  if (!writing || writing.account === next) return;
  const where = addressOfMailbox(writing.account) || 'the other mailbox';
  const { isWritten } = writing.autosave;
  closeComposer();
  const said = isWritten
    ? `Your unfinished message was kept in ${where}’s Drafts.`
    : 'The composer was closed — it belonged to the other mailbox.';
  sayShort($('sync-line'), said);
}

/** Nothing of the mailbox being left may act in the next one. */
function leaveMailbox(): void {
  forgetWhereYouWere();
  setView({ folder: null, localView: null });
  clearPicked();
  clearReader();
  emptySearch();
  closeMove();
  emptyList();
  $('older').hidden = true;
  freeGetMail();
}

/** Takes another mailbox in hand. */
export async function switchAccount(id: number): Promise<void> {
  if (id === accountId && !unified()) return;
  if (unified()) {
    setAllMail(false);
    savePref('all_mailboxes', '');
  }
  leaveComposer(id);
  leaveMailbox();
  setAccountId(id);
  setRecovered([]);
  for (const line of ['recovery', 'draft-note']) $(line).hidden = true;
  $('account-line').textContent = addressOfMailbox(id);
  forgetFolders();
  paintAccounts();
  paintRail();
  await Promise.all([refreshList(), refreshFolders(), readSignOff(id)]);
  for (const refresh of [refreshOutbox, refreshDraftCount, refreshRecovery]) {
    if (accountId === id) await refresh();
  }
}

export async function showAllMailboxes(): Promise<void> {
  if (unified() || accounts.length < 2) return;
  leaveMailbox();
  setAllMail(true);
  savePref('all_mailboxes', '1');
  $('account-line').textContent = 'All mailboxes';
  paintAccounts();
  paintRail();
  await refreshList();
  await refreshDraftCount();
}

/** Takes a row's mailbox in hand without leaving All mailboxes. */
export async function adoptMailbox(id: number): Promise<void> {
  if (!id || id === accountId) return;
  setAccountId(id);
  await readSignOff(id);
  if (accountId === id) refreshOutbox().catch(() => {});
}

/** The last mailbox taken in hand wins. */
export async function readSignOff(id: number): Promise<void> {
  const [signOff, sender] = await Promise.all([
    call(vtr.signature(id)).catch(() => null),
    call(vtr.displayName(id)).catch(() => null),
  ]);
  if (accountId !== id) return;
  setSignature(signOff?.signature ?? '');
  setFromName(sender?.name ?? '');
}
