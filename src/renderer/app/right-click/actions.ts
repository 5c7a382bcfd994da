import type { ContextHint } from '../../../bridge/operations/context-hint.ts';
import { attempt } from '../../kit/failure.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { said } from '../../kit/notices.ts';
import { composerEditor } from '../composer/editor.ts';
import { syncNow } from '../fetching/get-mail.ts';
import { searchFor } from '../list/search.ts';
import { drawnFolders } from '../rail/folders.ts';
import { rowKeyOf } from '../row-keys.ts';
import { items, type Row } from '../state.ts';
import {
  askToEmpty,
  deleteFromRail,
  markFolderReadFlow,
  newFolderInside,
  renameFromRail,
} from '../triage/folder-actions.ts';
import { comeToMail, openFolder } from '../views.ts';
import { takePointedRow } from './hint.ts';
import { MESSAGE_ACTIONS } from './message-actions.ts';

type Hint = Partial<ContextHint> & { query?: string };

const FOLDER_ACTIONS: Record<string, (folder: string) => unknown> = {
  open: openFolder,
  'mark-read': markFolderReadFlow,
  empty: askToEmpty,
  new: newFolderInside,
  rename: renameFromRail,
  delete: deleteFromRail,
};

/** An item of the right-click menu was chosen. Each runs what the page's own button for it runs. */
async function act(action: string, hint: Hint): Promise<void> {
  const [kind, name = ''] = action.split(':');
  switch (kind) {
    case 'msg': {
      const row = rowFor(hint);
      if (row) await MESSAGE_ACTIONS[name]?.(row, hint.inBin === true);
      return;
    }
    case 'folder':
      if (name === 'sync') await syncNow();
      else if (!hint.folder) return;
      // Renamed or deleted elsewhere while the menu was open.
      else if (!drawnFolders().includes(hint.folder)) said('That folder is no longer there.');
      else await FOLDER_ACTIONS[name]?.(hint.folder);
      return;
    case 'format':
      return composerEditor.run(name);
    case 'search':
      await comeToMail();
      return searchFor(hint.query ?? '');
    case 'event':
      return actOnEvent(name, hint.id ?? '');
    case 'person':
      return actOnPerson(name, Number(hint.id));
  }
}

/** The row that was pointed at, wherever it stands now; without one, the row at the hint's place. */
function rowFor(hint: Hint): Row | undefined {
  const pointed = takePointedRow();
  return pointed ? items.find((row) => rowKeyOf(row) === pointed.key) : items[hint.index ?? -1];
}

async function copy(text: string, saying: string): Promise<void> {
  await vtr.copyText(text);
  said(saying);
}

async function actOnEvent(name: string, id: string): Promise<void> {
  const { calendar } = neighbours;
  const occurrence = calendar?.occurrenceById(id);
  if (!calendar || !occurrence) return;
  if (name === 'copy-title') await copy(occurrence.summary || '(no title)', 'Title copied.');
  else if (name === 'copy-when') await copy(calendar.whenTextOf(occurrence), 'Date and time copied.');
  // Deleting and inviting are confirmed in the editor, never done from a menu.
  else await calendar.openEvent(occurrence);
}

async function actOnPerson(name: string, id: number): Promise<void> {
  const { contacts } = neighbours;
  if (name === 'open') return contacts?.showPerson(id);
  // Deleting is confirmed in the editor, never done from a menu.
  if (name === 'edit' || name === 'delete') return contacts?.editPerson(id);
  const person = await contacts?.person(id).catch(() => null);
  if (!person) return;
  if (name === 'write') return person.address ? neighbours.mail?.writeTo(person.address) : contacts?.showPerson(id);
  const text = name === 'copy-name' ? person.name : person.address;
  if (text) await copy(text, name === 'copy-name' ? 'Name copied.' : 'Address copied.');
  else said('Nothing to copy — no email address saved for them.');
}

export function listenForContextActions(): void {
  vtr.onContextAction(({ action = '', hint = {} }) => attempt(() => act(action, hint)));
}
