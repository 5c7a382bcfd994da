import { $ } from '../../kit/elements.ts';
import { COURTS, type Court, draggingMail, folder, setDraggingMail } from '../state.ts';
import { showAllMailboxes, switchAccount } from '../switch-mailbox.ts';
import { dropOnFolder } from '../triage/moving.ts';
import { showList } from '../views.ts';

const isCourt = (name: string | undefined): name is Court => COURTS.some((court) => court === name);

// One listener for each event of the whole rail: its mailboxes and folders come and go.

const rail = $('folder-list');

const entryAt = ({ target }: Event): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('.rail-item') : null;

function pressEntry({ id, dataset }: HTMLElement): Promise<void> | undefined {
  const { account, folder: name, state: court, local } = dataset;
  if (id === 'all-mailboxes') return showAllMailboxes();
  if (account !== undefined) return switchAccount(Number(account));
  // A second press shows the whole court again.
  if (name !== undefined) return showList({ folder: name === folder ? null : name });
  if (isCourt(court)) return showList({ state: court });
  if (local === 'drafts' || local === 'done') return showList({ folder: null, localView: local });
}

rail.addEventListener('click', (event) => {
  // A double click on a folder would open it and leave it again.
  const entry = event.detail < 2 && entryAt(event);
  if (entry) pressEntry(entry)?.catch(() => {});
});

/** The folder that rows of the list are held over. Nothing else that is dragged can be dropped. */
const folderUnder = (event: Event): HTMLElement | null => {
  const entry = draggingMail && entryAt(event);
  return entry?.dataset.folder === undefined ? null : entry;
};

rail.addEventListener('dragover', (event) => {
  const entry = folderUnder(event);
  if (!entry) return;
  event.preventDefault();
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'move';
  entry.classList.add('drop-on');
});

rail.addEventListener('dragleave', (event) => {
  const entry = entryAt(event);
  if (entry && !(event.relatedTarget instanceof Node && entry.contains(event.relatedTarget))) {
    entry.classList.remove('drop-on');
  }
});

rail.addEventListener('drop', (event) => {
  const entry = folderUnder(event);
  const [keys, name] = [draggingMail, entry?.dataset.folder];
  if (!entry || !keys || name === undefined) return;
  event.preventDefault();
  entry.classList.remove('drop-on');
  setDraggingMail(null);
  void dropOnFolder(keys, name);
});
