/*
 * Manages the folders on the mail server: which are fetched, and creating, renaming, deleting,
 * exporting and importing. refreshFolderManager reads the list and builds the rows, and each row's
 * controls hold on to the mailbox they were drawn for. Create, rename and delete go through
 * onMailServer, which does the work, reads the list again and then reports. All share one message
 * line, so the order in which they write to it matters.
 */
import type { ListedFolder } from '../../bridge/operations/actions.ts';
import { promptFor } from '../kit/ask.ts';
import { call, messageOf } from '../kit/call.ts';
import { $, make, oneAtATime, textButton } from '../kit/elements.ts';
import { folderLabel, renamedPath } from '../kit/folder-names.ts';
import { sayShort } from '../kit/notices.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { counted } from '../kit/words.ts';
import { mail } from './mail.ts';
import { savedTick } from './saving.ts';

/** Whose folders are listed. What is pressed here happens there, whichever mailbox is in hand by then. */
let foldersOf: number | null = null;
/**
 * Counts the readings begun, so that a late answer can tell it has been overtaken.
 */
let readings = 0;

function folderNote(text: string, isProblem = false): void {
  const note = $('folder-msg');
  note.className = isProblem ? 'err-box' : 'fine';
  sayShort(note, text);
  note.hidden = text === '';
}

/**
 * Mail servers treat this one name alike in any mix of capitals.
 */
const isInbox = (name: string): boolean => name.toUpperCase() === 'INBOX';

/** Asks the server for its folders. False: it did not tell, and the line says why. */
export async function refreshFolderManager(): Promise<boolean> {
  const mailbox = mail().mailbox();
  // Counted even when there is no mailbox, so a reading still under way for the former one is
  // dropped. The rows go at once, before the server answers, so none of the old ones can be
  // pressed meanwhile.
  const reading = ++readings;
  foldersOf = null;
  $('folder-manage-list').replaceChildren();
  if (mailbox === null) return false;
  folderNote('Reading the folder list from your mail server…');
  try {
    const folders = await call(vtr.serverFolders(mailbox));
    // If reading 1 is slow and reading 2 starts, 1 finds readings at 2 and leaves list and message
    // alone. Its false also keeps onMailServer from reporting over the newer reading.
    if (reading !== readings) return false;
    foldersOf = mailbox;
    folderNote('');
    $('folder-manage-list').replaceChildren(...folders.map((folder) => folderRow(mailbox, folder)));
    return true;
  } catch (failure) {
    if (reading === readings) folderNote(messageOf(failure), true);
    return false;
  }
}

function folderRow(mailbox: number, folder: ListedFolder): HTMLElement {
  const { name, selectable, held, synced } = folder;
  const label = isInbox(name) ? folderLabel(name) : folder.label || name;
  const fetched = make('input');
  fetched.type = 'checkbox';
  fetched.checked = synced;
  // The inbox cannot be unticked, nor a folder that only holds others be ticked. saveFolders reads
  // disabled boxes too, so a ticked inbox is still sent along.
  fetched.disabled = isInbox(name) || !selectable;
  fetched.dataset.folder = name;
  fetched.addEventListener('change', () => void saveFolders(mailbox));
  const holds = !selectable ? 'holds other folders' : held > 0 ? `${held} held here` : 'nothing fetched yet';
  const row = make('li', 'set-row', make('label', 'tick set-words', fetched, label, make('span', 'fine', holds)));
  row.title = name;
  if (!selectable || isInbox(name)) return row;
  const rename = textButton('Rename');
  rename.addEventListener('click', () => void renameFolderFlow(mailbox, folder));
  const remove = textButton('Delete');
  const deleteFolder = (): Promise<void> =>
    onMailServer(`Deleting ${label}…`, async () => {
      await call(vtr.deleteFolder(mailbox, name));
      // Reached only once the server has deleted the folder; a refusal throws first, and the rest
      // of the page is told nothing. The null says there is no new place.
      await mail().folderMoved(mailbox, name, null);
      return `Deleted ${label}.`;
    });
  inTwoPresses(remove, deleteFolder, { asks: 'Delete for good — press again' });
  for (const button of [rename, remove]) button.ariaDescription = label;
  row.append(make('div', 'button-row', rename, remove));
  return row;
}

/** Does it on the server, reads the list again, and then says how it went. A failure leaves the list as it is. */
async function onMailServer(saying: string, work: () => Promise<string>): Promise<void> {
  folderNote(saying);
  try {
    const done = await work();
    // The outcome is said last because the reading writes its own text to the same line and then
    // clears it. If the reading fails, its reason stays there instead.
    if (await refreshFolderManager()) folderNote(done);
  } catch (failure) {
    folderNote(messageOf(failure), true);
  }
}

async function saveFolders(mailbox: number): Promise<void> {
  // The whole set of ticks is sent at each change, not just the box that changed, so the rows must
  // all belong to this one mailbox.
  const boxes = [...$('folder-manage-list').querySelectorAll<HTMLInputElement>('input[data-folder]')];
  const chosen = boxes.filter(({ checked }) => checked).map(({ dataset }) => dataset.folder ?? '');
  try {
    const { folders } = await call(vtr.setSyncedFolders(mailbox, chosen));
    folderNote(`Fetching ${counted(folders.length, 'folder')} from now on. Existing mail stays where it is.`);
    savedTick($('folder-new'));
  } catch (failure) {
    folderNote(messageOf(failure), true);
  }
}

async function createFolder(): Promise<void> {
  const field = $('folder-new', HTMLInputElement);
  const name = field.value.trim();
  // foldersOf is null while the list is being read or could not be; then the mailbox in hand is
  // used.
  const mailbox = foldersOf ?? mail().mailbox();
  if (name === '') return folderNote('Give the folder a name.', true);
  if (mailbox === null) return;
  await onMailServer(`Creating ${name}…`, async () => {
    const { created } = await call(vtr.createFolder(mailbox, name));
    // Emptied only after the server has created the folder, so a refused name is still there to
    // correct.
    field.value = '';
    return `Created ${created}.`;
  });
}

async function renameFolderFlow(mailbox: number, { name, label, delimiter }: ListedFolder): Promise<void> {
  const current = label || folderLabel(name);
  const typed = await promptFor(`Rename “${current}” to`, '', { ok: 'Rename', value: current });
  // Nothing typed, or the same name again, ends here without asking the server.
  if (!typed || typed === current) return;
  await onMailServer(`Renaming ${current}…`, async () => {
    // name is the server's own name for the folder and typed is what the user sees, so the new one
    // is worked out from both. '/' stands in where the server gave no delimiter.
    const after = renamedPath(name, typed, delimiter || '/');
    const { renamed, folder } = await call(vtr.renameFolder(mailbox, name, after));
    // The name that came back is preferred to the one asked for, so the page follows the folder to
    // where it really is.
    await mail().folderMoved(mailbox, name, folder ?? after);
    return `Renamed. ${counted(renamed, 'message')} moved with it.`;
  });
}

/** The folder open in the list. */
const openFolderNow = (): string => mail().folder() ?? 'INBOX';

async function exportFolder(): Promise<void> {
  // Both are taken before any waiting, so opening another folder meanwhile does not change what is
  // exported.
  const [mailbox, folder] = [mail().mailbox(), openFolderNow()];
  const label = folderLabel(folder);
  if (mailbox === null) return;
  folderNote(`Exporting ${label}…`);
  try {
    const done = await call(vtr.exportFolder(mailbox, folder));
    if (!done.saved) return folderNote('');
    // With 120 in total and 113 exported, 7 are short; if 2 of them are damaged, both reasons are
    // given, otherwise only the missing download is named.
    const short = done.total - done.exported;
    if (short === 0) return folderNote(`Exported all ${counted(done.total, 'message')} from ${label}.`);
    const why =
      done.corrupt > 0
        ? `${done.corrupt} are damaged on this computer, and ${done.missing} have not been downloaded yet.`
        : 'their bodies have not been downloaded yet.';
    folderNote(`Exported ${done.exported} of ${done.total} from ${label}. ${short} could not be written — ${why}`);
  } catch (failure) {
    folderNote(messageOf(failure), true);
  }
}

async function importMail(): Promise<void> {
  const [mailbox, folder] = [mail().mailbox(), openFolderNow()];
  const label = folderLabel(folder);
  if (mailbox === null) return;
  folderNote(`Importing into ${label}…`);
  try {
    const done = await call(vtr.importMail(mailbox, folder));
    if ('cancelled' in done) return folderNote('');
    const { imported, failed, total, reason } = done;
    // Done before reporting, since reading the list would wipe the report from the shared line.
    await refreshFolderManager();
    if (failed > 0) {
      folderNote(`Imported ${imported} of ${total} into ${label}. ${failed} were refused: ${reason}`, true);
    } else folderNote(`Imported ${counted(imported, 'message')} into ${label}. They will appear after the next sync.`);
  } catch (failure) {
    folderNote(messageOf(failure), true);
  }
}

oneAtATime($('folder-add', HTMLButtonElement), createFolder);
oneAtATime($('folder-refresh', HTMLButtonElement), refreshFolderManager);
oneAtATime($('folder-export', HTMLButtonElement), exportFolder);
oneAtATime($('folder-import', HTMLButtonElement), importMail);
$('folder-new').addEventListener('keydown', ({ key }) => {
  // Goes through the button rather than calling createFolder, so Enter is held to the same
  // one-at-a-time rule as a press.
  if (key === 'Enter') $('folder-add').click();
});
