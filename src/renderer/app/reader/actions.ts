import { call } from '../../kit/call.ts';
import { icon, iconButton, make, onPress } from '../../kit/elements.ts';
import { attempt, wentWrong } from '../../kit/failure.ts';
import { moreMenu } from '../../kit/more-menu.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { said } from '../../kit/notices.ts';
import { SecondPress } from '../../kit/second-press.ts';
import { forwardFrom, replyTo } from '../composer/composer.ts';
import { deletesForGood } from '../on-screen.ts';
import { printConversation } from '../printing.ts';
import { acctOf, rowKeyOf } from '../row-keys.ts';
import { items, type Row } from '../state.ts';
import { deleteConversation } from '../triage/deleting.ts';
import { openMove } from '../triage/moving.ts';
import { markThread } from '../triage/reading-marks.ts';
import { paintStarButton, toggleStar } from '../triage/stars.ts';
import { isJunkFolder, junkIt, markDone, muteConversation, notJunk } from '../triage/triage.ts';
import { meetingFrom } from './meeting.ts';
import type { ReadMessage } from './read-message.ts';

function action(
  iconName: string,
  label: string,
  name: string,
  press: () => unknown,
  cls = 'btn btn-sm btn-quiet',
): HTMLButtonElement {
  const button = iconButton(iconName, label, { cls, action: name });
  button.title = label;
  // By its second click, a double click would do the same to the conversation that comes next.
  onPress(button, () => attempt(press));
  return button;
}

const separator = (): HTMLElement => {
  const line = make('span', 'act-sep');
  line.ariaHidden = 'true';
  return line;
};

/** What can be done with the open conversation. Answers go to its newest message. */
export function actionBar(row: Row, messages: ReadMessage[], newest: ReadMessage): HTMLElement {
  const { threadId, subject } = row;
  const junk = isJunkFolder(row.folder);
  const more = moreMenu([
    starButton(row),
    action('mail', 'Unread', 'unread', () => markThread(row, false)),
    action('folder', 'Move', 'move', () => openMove(row)),
    saveButton(newest, row),
    action('print', 'Print', 'print', () => printConversation(acctOf(row), threadId, subject)),
    junk
      ? action('inbox', 'Not junk', 'not-junk', () => notJunk(row))
      : action('shield', 'Junk', 'junk', () => junkIt(row)),
    muteButton(row),
    ...(neighbours.calendar
      ? [action('calendar', 'Make this a meeting', 'meeting', () => meetingFrom(messages, subject))]
      : []),
  ]);
  return make(
    'div',
    'read-actions',
    action('reply', 'Reply', 'reply', () => replyTo(newest, threadId), 'btn btn-sm'),
    action('replyAll', 'Reply all', 'reply-all', () => replyTo(newest, threadId, true)),
    action('forward', 'Forward', 'forward', () => forwardFrom(newest)),
    separator(),
    action('check', 'Done', 'done', () => markDone(row)),
    deleteButton(row),
    separator(),
    more.button,
    more.menu,
  );
}

function starButton(row: Row): HTMLButtonElement {
  // A redrawn list brings new rows.
  const listed = (): Row => items.find((each) => rowKeyOf(each) === rowKeyOf(row)) ?? row;
  const button = action('star', 'Star', 'star', () => toggleStar(listed()));
  paintStarButton(button, listed().starred === true);
  return button;
}

function saveButton(newest: ReadMessage, row: Row): HTMLButtonElement {
  const button = action('save', 'Save as file', 'export-message', async () => {
    button.disabled = true;
    const subject = newest.subject || row.subject || 'message';
    try {
      const answer = await call(vtr.exportMessage(newest.accountId, { ...newest, subject }));
      if (answer.saved) said('Saved, exactly as it arrived.');
    } catch (failure) {
      wentWrong('Could not save that message to a file.', failure);
    }
    button.disabled = false;
  });
  return button;
}

function muteButton(row: Row): HTMLButtonElement {
  const button = action('mute', 'Mute', 'mute', async () => {
    await muteConversation(row, button.dataset.action === 'mute');
    await show();
  });
  const show = async (): Promise<void> => {
    const muted = await call(vtr.isMuted(acctOf(row), row.threadId)).catch(() => false);
    button.dataset.action = muted ? 'unmute' : 'mute';
    button.replaceChildren(icon('mute'), make('span', '', muted ? 'Unmute' : 'Mute'));
  };
  void show();
  return button;
}

/** Asks by its own words before the second press, and does only what those words said. */
function deleteButton(row: Row): HTMLButtonElement {
  const armed = new SecondPress(() => {
    const words = armed.armedFor;
    // The words lie over its neighbours: in a longer row, another button would come under the pointer.
    button.style.width = words === null ? '' : `${button.offsetWidth}px`;
    button.classList.toggle('btn-danger', words !== null);
    button.replaceChildren(
      ...(words === null ? [icon('trash'), make('span', '', 'Delete')] : [make('span', 'act-words', words)]),
    );
  });
  const press = (): unknown => {
    const words = deletesForGood(row) ? 'Press again to delete for good' : 'Move to Trash — press again';
    return armed.press(words) && deleteConversation(row);
  };
  const button = action('trash', 'Delete', 'delete', press, 'btn btn-sm btn-quiet-danger');
  return button;
}
