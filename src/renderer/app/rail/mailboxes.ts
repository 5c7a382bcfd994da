import { $, fillIfChanged, icon, make } from '../../kit/elements.ts';
import { accountId, accounts, unified } from '../state.ts';
import { paintMailboxAlert } from './mailbox-alert.ts';
import { markEntry } from './rail.ts';
import { paintSessionNote } from './session-note.ts';

/** Redraws the rail's mailboxes, the mailbox alert and the session note from `accounts`. */
export function paintAccounts(): void {
  paintMailboxAlert();
  paintSessionNote();
  $('rail-folders').hidden = unified();
  $('rail-accounts').hidden = accounts.length < 2;
  if (accounts.length < 2) return;
  const look = [accounts.map(({ id, email, hasPassword }) => [id, email, hasPassword]), unified() ? 'all' : accountId];
  fillIfChanged($('rail-accounts'), look, fillAccounts);
}

function fillAccounts(): void {
  const all = mailboxEntry('inbox', 'All mailboxes', unified());
  all.id = 'all-mailboxes';
  const entries = accounts.map(({ id, email, hasPassword }) => {
    const entry = mailboxEntry('user', email, !unified() && id === accountId);
    entry.dataset.account = String(id);
    if (!hasPassword) entry.append(warningMark());
    return entry;
  });
  const focused = [...$('rail-accounts').children].indexOf(document.activeElement ?? all);
  $('rail-accounts').replaceChildren(make('h2', 'rail-head', 'Mailboxes'), all, ...entries);
  if (focused !== -1) [all, ...entries][focused - 1]?.focus({ preventScroll: true });
}

function mailboxEntry(iconName: string, label: string, on: boolean): HTMLButtonElement {
  const entry = make('button', 'rail-item', icon(iconName), make('span', 'rail-label', label));
  markEntry(entry, on);
  entry.type = 'button';
  entry.title = label;
  return entry;
}

function warningMark(): HTMLElement {
  const mark = make('span', 'rail-warning', icon('warning'));
  mark.title = 'Cannot sign in';
  mark.role = 'img';
  mark.ariaLabel = 'Cannot sign in';
  return mark;
}
