import { avatar, dress, icon, make } from '../../kit/elements.ts';
import { goneNote } from '../../kit/gone-note.ts';
import { counted, shortTime } from '../../kit/words.ts';
import { noteWhereItIsListed } from '../open-conversation.ts';
import { acctOf, pickKeyOf, rowKeyOf } from '../row-keys.ts';
import { localView, openId, openIndex, picked, type Row, setOpen, state, unified } from '../state.ts';
import { COURT_WORDS } from './courts.ts';
import { paintDeleteArm } from './delete-arm.ts';
import { drawRows } from './draw.ts';
import { paintEmpty } from './empty.ts';
import { markOpen, markPicked, markStar, paintBeingMoved } from './row-marks.ts';
import { isOverdue, mailboxChip, mailboxTag, waitingLabel, whoWith } from './row-words.ts';

/** Draws `items` into the list. */
export function renderRows(rows: Row[], emptyText: string, searching = false): void {
  const faces = rows.map((row) => faceOf(row, searching));
  const elements = drawRows(
    faces.map((face, index) => ({
      // A search finds messages, and several can be of one conversation.
      key: `${searching ? messageKey(rows[index]) : rowKeyOf(rows[index])}`,
      about: `${rowKeyOf(rows[index])}`,
      look: face,
      content: () => rowContent(face),
    })),
  );
  setOpen(openId === null ? -1 : rows.findIndex((row) => rowKeyOf(row) === openId), openId);
  noteWhereItIsListed();
  for (const [index, row] of rows.entries()) {
    const [element, face] = [elements[index], faces[index]];
    if (element && face) dressRow(element, row, index, face);
  }
  paintDeleteArm();
  paintBeingMoved();
  paintEmpty(rows.length > 0 ? null : emptyText, searching ? 'search' : COURT_WORDS[state].iconName);
}

const messageKey = (row: Row | undefined): string =>
  `${row?.accountId ?? ''}/${row?.folder}:${row?.uidvalidity}:${row?.uid}`;

/** What a row shows, but for its marks. */
interface RowFace {
  from: string;
  outbound: boolean;
  who: string;
  when: string;
  overdue: boolean;
  subject: string;
  preview: string;
  /** In All mailboxes. Its name depends on what the others are called. */
  mailbox: { id: number; tag: string } | null;
  messages: number;
  back: string;
  gone: boolean;
}

function faceOf(row: Row, searching: boolean): RowFace {
  const waiting = state === 'theirs' && !searching && row.waitingMs ? row.waitingMs : null;
  return {
    from: row.from,
    outbound: row.outbound,
    who: whoWith(row),
    when: waiting === null ? shortTime(row.date) : waitingLabel(waiting),
    overdue: waiting !== null && isOverdue(waiting),
    subject: row.subject || '(no subject)',
    preview: row.preview ?? '',
    mailbox: unified() ? { id: acctOf(row), tag: mailboxTag(acctOf(row)) } : null,
    messages: row.messages ?? 1,
    back: (row.snoozedUntil ?? 0) > Date.now() ? shortTime(row.snoozedUntil) : '',
    gone: row.gone === true,
  };
}

function rowContent(face: RowFace): Node[] {
  const { pick, star, acts } = copyOfControls();
  pick.prepend(avatar(face.from, { outbound: face.outbound }));
  pick.ariaLabel = `Select: ${face.subject}`;
  for (const button of acts.querySelectorAll('button')) button.ariaLabel = `${button.title}: ${face.subject}`;
  return [pick, rowBody(face), star, acts];
}

function rowBody({ who, when, overdue, subject, preview, mailbox, messages, back, gone }: RowFace): HTMLElement {
  const top = make('div', 'msg-top', make('span', 'msg-from', who), make('span', 'msg-when', when));
  top.lastElementChild?.classList.toggle('overdue', overdue);
  const body = make('div', 'msg-body', top, make('div', 'msg-subj', subject));
  if (preview) body.append(make('div', 'msg-preview', preview));
  // Cut at their ends, on whichever side these are.
  for (const line of body.querySelectorAll<HTMLElement>('.msg-subj, .msg-preview')) line.dir = 'auto';
  const marks = make('div', 'msg-marks');
  if (mailbox) marks.append(mailboxChip(mailbox.id));
  if (messages > 1) {
    const count = make('span', 'count', String(messages));
    count.title = `${counted(messages, 'message')} in this conversation`;
    marks.append(count);
  }
  if (gone) marks.append(goneNote());
  if (back) marks.append(make('span', 'msg-snoozed', icon('clock'), back));
  if (marks.hasChildNodes()) body.append(marks);
  return body;
}

const ROW_ACTIONS = [
  ['done', 'Done', 'check'],
  ['later', 'Later today', 'clock'],
  ['delete', 'Delete', 'trash'],
] as const;

interface RowControls {
  pick: HTMLElement;
  star: HTMLElement;
  acts: HTMLElement;
}

let rowControls: RowControls | null = null;

/** Every row has the same: copying them is many times quicker than making them two hundred times. */
function copyOfControls(): RowControls {
  rowControls ??= makeControls();
  const { pick, star, acts } = rowControls;
  const copyOf = (element: HTMLElement): HTMLElement => document.importNode(element, true);
  return { pick: copyOf(pick), star: copyOf(star), acts: copyOf(acts) };
}

function makeControls(): RowControls {
  const button = (cls: string, iconName: string): HTMLButtonElement => {
    const made = make('button', cls, icon(iconName));
    made.type = 'button';
    return made;
  };
  const acts = ROW_ACTIONS.map(([act, title, iconName]) => {
    const action = button('msg-act', iconName);
    action.dataset.act = act;
    action.title = title;
    return action;
  });
  return {
    pick: button('msg-pick', 'check'),
    star: button('msg-star', 'star'),
    acts: make('div', 'msg-acts', ...acts),
  };
}

/** What changes without the row being another one. */
function dressRow(element: HTMLElement, row: Row, index: number, { who, subject, when, mailbox }: RowFace): void {
  element.classList.toggle('msg', true);
  element.classList.toggle('unread', row.unread);
  dress(element, {
    role: 'article',
    ariaLabel: `${row.unread ? 'Unread: ' : ''}${who}, ${subject}, ${when}${mailbox ? `, ${mailbox.tag}` : ''}`,
    tabIndex: 0,
    draggable: !unified() && localView === null && row.threadId !== '',
  });
  element.dataset.index = String(index);
  markOpen(element, index === openIndex);
  markPicked(element, picked.has(pickKeyOf(row)));
  markStar(element, row.starred === true);
}
