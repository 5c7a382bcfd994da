import { topCard } from '../../kit/cards.ts';
import { $ } from '../../kit/elements.ts';
import { attempt } from '../../kit/failure.ts';
import { focusHome } from '../../kit/focus.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { said } from '../../kit/notices.ts';
import { laterToday } from '../../kit/times.ts';
import { undoInField } from '../../kit/undo-in-field.ts';
import { forwardFrom, replyTo } from '../composer/composer.ts';
import { composerEditor } from '../composer/editor.ts';
import { toggleReader } from '../layout/reading-pane.ts';
import { currentSubject } from '../open-conversation.ts';
import { printConversation } from '../printing.ts';
import { acctOf } from '../row-keys.ts';
import { COURTS, type Court, isSoloWindow, type Row } from '../state.ts';
import { armDelete } from '../triage/deleting.ts';
import { openMove } from '../triage/moving.ts';
import { markThread } from '../triage/reading-marks.ts';
import { toggleStar } from '../triage/stars.ts';
import { markDone, snoozeThread, targetThread } from '../triage/triage.ts';
import { typingBegins } from '../typing-on.ts';
import { comeToMail, openRef, switchView } from '../views.ts';
import { commandAlone, openKeySheet } from './key-sheet.ts';
import { stepMessage } from './list-steps.ts';
import { findInMail } from './page-keys.ts';
import { stepPane } from './panes.ts';

type OpenConversation = NonNullable<ReturnType<typeof openRef>>;

/** What acts on the page, whatever is open. */
const PAGE_COMMANDS: Record<string, () => unknown> = {
  find: findInMail,
  shortcuts: openKeySheet,
  nextMessage: () => stepMessage(1),
  previousMessage: () => stepMessage(-1),
  ...Object.fromEntries(COURTS.map((court) => [`view:${court}`, () => goToCourt(court)])),
  nextPane: () => stepPane(1),
  previousPane: () => stepPane(-1),
  'go:mail': () => neighbours.calendar?.showView('mail'),
  'go:calendar': () => neighbours.calendar?.showView('calendar'),
  'go:contacts': () => neighbours.calendar?.showView('contacts'),
  readerPane: () => isMailShown() && toggleReader(),
};

/** In another view, nobody sees what is open here. */
const isMailShown = (): boolean => !$('mail').hidden;

async function goToCourt(court: Court): Promise<void> {
  await comeToMail();
  const at = document.activeElement;
  await switchView(court);
  // Meanwhile the person can have gone on to write.
  if ([at, document.body].includes(document.activeElement)) focusHome();
}

/** What tidies the focused row, else the open conversation. */
const TIDYING: Record<string, (row: Row) => unknown> = {
  done: markDone,
  later: (row) => snoozeThread(row, laterToday()),
  delete: (row) => armDelete(row),
  markRead: (row) => markThread(row, true),
  markUnread: (row) => markThread(row, false),
  star: toggleStar,
  move: openMove,
};

/** What answers or shows the open conversation. */
const ANSWERING: Record<string, (open: OpenConversation) => unknown> = {
  reply: (open) => replyTo(open, open.threadId),
  replyAll: (open) => replyTo(open, open.threadId, true),
  forward: forwardFrom,
  openWindow: (open) => vtr.openMessageWindow(acctOf(open), open.threadId, currentSubject()),
  print: (open) => printConversation(acctOf(open), open.threadId, currentSubject()),
};

function actOn<Target>(target: Target | null, act: (target: Target) => unknown): unknown {
  return target ? act(target) : said('Open a conversation first.');
}

/** Whoever answers by a key goes on typing, also when there is nothing to answer. */
function answerOpen(answer: (open: OpenConversation) => unknown): unknown {
  const open = isMailShown() ? openRef() : null;
  if (!open) typingBegins();
  return actOn(open, answer);
}

/** Only the page knows what covers the screen, so a menu item's key is judged here. A click on the item always acts. */
function runCommand(command: string): unknown {
  const name = command.replace(/^key:/, '');
  if (command !== name) {
    const card = topCard()?.id;
    if (card === 'composer' && name === 'markUnread') return composerEditor.run('underline');
    if (card && !(card === 'composer' && name.startsWith('format:'))) return;
  }
  if (name === 'undo' || name === 'redo') {
    return $('c-body').matches(':focus') ? composerEditor.run(name) : undoInField(name);
  }
  if (name.startsWith('format:')) return composerEditor.run(name.slice('format:'.length));
  const [page, tidy, answer] = [PAGE_COMMANDS[name], TIDYING[name], ANSWERING[name]];
  if (page) return page();
  if (tidy) return actOn(isMailShown() ? targetThread() : null, tidy);
  if (answer) return answerOpen(answer);
}

/** A one-message window has no menu to carry these. */
function soloKey(event: KeyboardEvent): void {
  if (!isSoloWindow() || event.defaultPrevented || event.altKey || !(event.ctrlKey || event.metaKey)) return;
  const key = event.key.toUpperCase();
  // Where a sign stands on the keyboard decides whether it needs Shift.
  const pressed = event.shiftKey && /^[A-Z]$/.test(key) ? `Ctrl+Shift+${key}` : `Ctrl+${key}`;
  const command = commandAlone(pressed);
  if (command) void attempt(() => runCommand(`key:${command}`));
  else if (pressed === 'Ctrl+P') void attempt(() => runCommand('print'));
  else if (pressed === 'Ctrl+W') window.close();
  else return;
  event.preventDefault();
}

document.addEventListener('keydown', soloKey);

export function listenForMenuCommands(): void {
  vtr.onMenuCommand((command) => attempt(() => runCommand(command)));
}
