import type { DoneRow, DraftListRow } from '@veltrane/desktop-core/records';
import { VTR_ADDRESSES } from '../../kit/addresses.ts';
import { icon, make, textButton } from '../../kit/elements.ts';
import { noteAboveList } from '../../kit/notices.ts';
import { displayName, shortTime } from '../../kit/words.ts';
import { acctOf } from '../row-keys.ts';
import { unified } from '../state.ts';
import { drawRows } from './draw.ts';
import { paintEmpty } from './empty.ts';
import { mailboxChip } from './row-words.ts';

// Lists kept on this computer. Their rows look like mail and are none: nothing can be picked or dragged.

type Placed<Line> = Line & { accountId?: number };

function localRow(who: string, at: number, subject: string, preview: string, marks: Node[]): Node[] {
  const top = make('div', 'msg-top', make('span', 'msg-from', who), make('span', 'msg-when', shortTime(at)));
  const body = make('div', 'msg-body', top, make('div', 'msg-subj', subject || '(no subject)'));
  if (preview) body.append(make('div', 'msg-preview', preview));
  if (marks.length > 0) body.append(make('div', 'msg-marks', ...marks));
  return [body];
}

const mailboxMark = (row: { accountId?: number }): Node[] => (unified() ? [mailboxChip(acctOf(row))] : []);

function draftMarks(draft: Placed<DraftListRow>): Node[] {
  const marks = mailboxMark(draft);
  const mark = (title: string, ...content: (Node | string)[]): void => {
    const element = make('span', 'msg-mark', ...content);
    element.title = title;
    marks.push(element);
  };
  if (draft.attachments > 0) mark(`${draft.attachments} attached`, icon('attachment'), String(draft.attachments));
  if (draft.forked_from !== null) mark('Open in two places at once, so both were kept.', 'second copy');
  if (!draft.closed_cleanly) mark('', 'was open when the app closed');
  return marks;
}

export function renderDraftRows(drafts: Placed<DraftListRow>[]): void {
  const elements = drawRows(
    drafts.map((draft) => ({
      key: `draft:${acctOf(draft)}:${draft.id}`,
      look: [draft, shortTime(draft.updated_at)],
      content: () => {
        const { to_addrs, updated_at, subject, snippet } = draft;
        const who = VTR_ADDRESSES.splitAddresses(to_addrs).map(displayName).join(', ');
        return localRow(who || 'No recipient yet', updated_at, subject, snippet, draftMarks(draft));
      },
    })),
  );
  for (const [index, draft] of drafts.entries()) {
    const element = elements[index];
    if (!element) continue;
    element.className = 'msg msg-local';
    element.role = 'article';
    element.tabIndex = 0;
    element.dataset.id = String(draft.id);
    element.dataset.account = String(acctOf(draft));
  }
  const nothing = 'Nothing half-written. Anything you start and close is kept here.';
  paintEmpty(drafts.length > 0 ? null : nothing, 'draft');
}

function putBackButton(done: Placed<DoneRow>): HTMLButtonElement {
  const button = textButton('Put back');
  button.ariaLabel = `Put back: ${done.subject}`;
  button.dataset.action = 'undo-done';
  button.dataset.account = String(acctOf(done));
  button.dataset.thread = done.threadId;
  return button;
}

export function renderDoneRows(done: Placed<DoneRow>[]): void {
  const elements = drawRows(
    done.map((row) => ({
      key: `done:${acctOf(row)}:${row.threadId}`,
      look: [row, shortTime(row.doneAt)],
      content: () => [
        ...localRow(displayName(row.from), row.doneAt, row.subject, '', mailboxMark(row)),
        putBackButton(row),
      ],
    })),
  );
  for (const element of elements) element.className = 'msg msg-local';
  const nothing = 'Nothing marked Done yet. Anything you finish with turns up here, and can be put back.';
  paintEmpty(done.length > 0 ? null : nothing, 'check');
  const note =
    'Done is kept on this computer only. These conversations still look unfinished in your mailbox everywhere else.';
  noteAboveList(done.length > 0 ? note : null);
}
