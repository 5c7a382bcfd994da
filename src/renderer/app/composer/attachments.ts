import type { AttachmentChip } from '../../../bridge/operations/drafts.ts';
import { call } from '../../kit/call.ts';
import { $, icon, make, onPress } from '../../kit/elements.ts';
import { attempt } from '../../kit/failure.ts';
import { sayShort } from '../../kit/notices.ts';
import { counted, MEGABYTE, namesOf, niceSize } from '../../kit/words.ts';
import { disarmSend } from './asked.ts';
import { dropNote, sayInComposer } from './notes.ts';
import { isClipboardPicture } from './rich-text.ts';
import { isUnderway, type Writing, writing } from './state.ts';

/** What the main process takes into one message. */
const MOST_FILES = 20;
/** Pasted files cross to the main process whole. Nothing as large as this can be sent. */
const LARGEST_PASTE = 32 * MEGABYTE;

const forget = (file: AttachmentChip): void => {
  vtr.dropAttachment(file.id).catch(() => {});
};

/** The names of those that the draft could not keep. */
export const missingFiles = (files: AttachmentChip[]): string[] =>
  files.filter(({ isMissing }) => isMissing).map(({ name }) => name);

/** What a draft that is opened again says of them. */
export function notKept(files: AttachmentChip[]): string | null {
  const names = missingFiles(files);
  return names.length > 0 ? `Not kept with this draft: ${namesOf(names)}. Please attach again.` : null;
}

/** The person has attached them again, or sends the message without them. Without `names`, all. */
export function missNoLonger(of: Writing, names?: string[]): void {
  const isSettled = ({ isMissing, name }: AttachmentChip): boolean =>
    isMissing === true && (names?.includes(name) ?? true);
  of.attached.filter(isSettled).forEach(forget);
  of.attached = of.attached.filter((file) => !isSettled(file));
}

/** Adds files to the message that is open now. Answers them, or null when it was closed before they came. */
function addFiles(coming: Promise<{ files: AttachmentChip[] }>): Promise<AttachmentChip[] | null> {
  const to = writing;
  const add = async (): Promise<AttachmentChip[] | null> => {
    const { files } = await coming.catch(() => ({ files: [] }));
    if (!to || to !== writing) {
      files.forEach(forget);
      return null;
    }
    if (files.length > 0) {
      changeFiles(to, () => {
        missNoLonger(
          to,
          files.map(({ name }) => name),
        );
        to.attached.push(...files);
      });
    }
    return files;
  };
  const added = add();
  if (to) isUnderway(to, added);
  return added;
}

/** What was said or asked of the files before may hold no longer. */
function changeFiles(of: Writing, change: () => void): void {
  const before = notKept(of.attached);
  change();
  dropNote(before, notKept(of.attached));
  disarmSend();
  paintAttachments();
  void showAttachmentRoom();
  of.autosave.touch();
}

export function paintAttachments(): void {
  const files = writing?.attached ?? [];
  const here = files.filter(({ isMissing }) => !isMissing);
  const total = here.reduce((sum, { size }) => sum + (size || 0), 0);
  const sum = here.length > 1 ? [make('span', 'fine', `${counted(here.length, 'file')} · ${niceSize(total)}`)] : [];
  $('attach-list').replaceChildren(...files.map(chipOf), ...sum);
}

function chipOf(file: AttachmentChip): HTMLElement {
  const remove = make('button', 'attach-drop', icon('close'));
  remove.type = 'button';
  remove.title = `Remove ${file.name}`;
  remove.ariaLabel = remove.title;
  onPress(remove, () => {
    const of = writing;
    if (!of) return;
    changeFiles(of, () => {
      of.attached = of.attached.filter(({ id }) => id !== file.id);
    });
    forget(file);
    // That it was attached, or that the files are too large.
    sayInComposer(null);
    $('c-attach').focus();
  });
  const name = make('span', 'attach-name', file.name);
  name.title = file.name;
  const size = make('span', 'fine', file.isMissing ? 'missing' : niceSize(file.size));
  return make('span', `attach-chip${file.isMissing ? ' missing' : ''}`, icon('attachment'), name, size, remove);
}

/** Says while it can still be mended that the files will not fit into a message, in the numbers that Send goes by. */
export async function showAttachmentRoom(): Promise<void> {
  const asked = writing?.attached;
  const line = $('attach-room');
  const said = asked && asked.length > 0 ? await roomLine(asked) : '';
  if (writing?.attached !== asked) return;
  sayShort(line, said);
  line.hidden = !said;
}

async function roomLine(files: AttachmentChip[]): Promise<string> {
  const tooMany = files.length - missingFiles(files).length - MOST_FILES;
  if (tooMany > 0) return `Remove ${counted(tooMany, 'file')} to send this. A message takes ${MOST_FILES}.`;
  const room = await call(vtr.attachmentRoom(files.map(({ id }) => id))).catch(() => null);
  if (!room?.over) return '';
  const [bytes, wire] = [room.bytes, room.wire].map((size) => (size / MEGABYTE).toFixed(1));
  const limit = Math.round(room.limit / MEGABYTE);
  return `These come to ${bytes} MB, which becomes ${wire} MB once encoded for email — over the ${limit} MB most servers accept. Send fewer, or a link instead.`;
}

function pastedName(file: File, number: number, count: number, stamp: string): string {
  if (file.name && !isClipboardPicture(file)) return file.name;
  return count === 1 ? `pasted-${stamp}.png` : `pasted-${stamp}-${number}.png`;
}

async function handOver(pasted: File[]): Promise<{ files: AttachmentChip[] }> {
  if (pasted.reduce((sum, { size }) => sum + size, 0) > LARGEST_PASTE) return { files: [] };
  const stamp = new Date().toISOString().replace(/[:.]/g, '-');
  const read = async (file: File, index: number) => ({
    filename: pastedName(file, index + 1, pasted.length, stamp),
    mime: file.type || null,
    bytes: new Uint8Array(await file.arrayBuffer()),
  });
  return call(vtr.attachPasted(await Promise.all(pasted.map(read))));
}

const sayNothingAttached = (): void => sayInComposer('That could not be attached.', 'err-box');

/** The main process leaves the others out. */
const sayOnlySome = (): void => sayInComposer(`Only the first ${MOST_FILES} files were attached.`, 'err-box');

async function pickFiles(): Promise<void> {
  const picking = call(vtr.pickAttachments());
  if ((await addFiles(picking)) && (await picking).picked > MOST_FILES) sayOnlySome();
}

export async function attachPastedFiles(pasted: File[]): Promise<void> {
  const files = await addFiles(handOver(pasted));
  if (!files) return;
  const [first] = files;
  if (!first) sayNothingAttached();
  else if (pasted.length > MOST_FILES) sayOnlySome();
  // They do not appear in the body.
  else sayInComposer(files.length === 1 ? `“${first.name}” was attached.` : `${files.length} files were attached.`);
}

async function attachDropped(dropped: File[]): Promise<void> {
  const files = await addFiles(call(vtr.attachDropped(dropped)));
  if (files?.length === 0) sayNothingAttached();
  else if (files && dropped.length > MOST_FILES) sayOnlySome();
}

const carriesFiles = (event: DragEvent): boolean => event.dataTransfer?.types.includes('Files') ?? false;

const dropZone = $('composer');

dropZone.addEventListener('dragover', (event) => {
  if (!carriesFiles(event) || !event.dataTransfer) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'copy';
  dropZone.classList.add('dropping');
});
dropZone.addEventListener('dragleave', (event) => {
  if (!(event.relatedTarget instanceof Node && dropZone.contains(event.relatedTarget))) {
    dropZone.classList.remove('dropping');
  }
});
dropZone.addEventListener('drop', (event) => {
  dropZone.classList.remove('dropping');
  if (!carriesFiles(event)) return;
  event.preventDefault();
  void attachDropped([...(event.dataTransfer?.files ?? [])]);
});

// Dropped anywhere else, a file would take the page's place.
addEventListener('drop', (event) => event.preventDefault());
addEventListener('dragover', (event) => {
  if (!event.defaultPrevented && event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  event.preventDefault();
});

$('c-attach').addEventListener('click', () => attempt(pickFiles));
