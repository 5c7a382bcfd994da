import type { AttachmentInfo } from '@veltrane/desktop-core/records';
import type { PreviewAnswer } from '../../../bridge/operations/files.ts';
import { call } from '../../kit/call.ts';
import { icon, make, oneAtATime, textButton } from '../../kit/elements.ts';
import { wentWrong } from '../../kit/failure.ts';
import { blocksOf } from '../../kit/long-text.ts';
import { counted } from '../../kit/words.ts';
import type { ReadMessage } from './read-message.ts';

/** Parts for programs: signatures, and the calendar file that the invitation card is made of. */
export function isMachinePart({ filename, contentType }: AttachmentInfo): boolean {
  const [name, type] = [filename.toLowerCase(), contentType.toLowerCase()];
  return (
    name.endsWith('.ics') ||
    ['signature.asc', 'smime.p7s'].includes(name) ||
    /text\/calendar|(?:pgp|pkcs7)-signature/.test(type)
  );
}

export function formatSize(size: number): string {
  const bytes = Number(size) || 0;
  if (bytes < 1024) return `${bytes} bytes`;
  if (bytes < 1024 * 1024) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / (1024 * 1024)).toFixed(1)} MB`;
}

/** The files a person can do something with. Null when there are none. */
export function attachmentList(attachments: AttachmentInfo[], message: ReadMessage): HTMLElement | null {
  const files = attachments.filter((part) => !isMachinePart(part));
  if (files.length === 0) return null;
  const heading = make('div', 'box-head', icon('attachment'), counted(files.length, 'attachment'));
  if (files.length > 1) heading.append(saveAllButton(files.length, message));
  return make('section', 'attachments', heading, ...files.map((file) => attachmentRow(file, message)));
}

/** A button that tells on its face what became of the press, and can be pressed again. */
function savingButton(label: string, save: () => Promise<string | null>): HTMLButtonElement {
  const button = textButton(label);
  oneAtATime(button, async () => {
    try {
      button.textContent = (await save()) ?? label;
    } catch (failure) {
      button.textContent = 'Could not save';
      wentWrong('Nothing was saved.', failure);
    }
  });
  return button;
}

const saveAllButton = (count: number, message: ReadMessage): HTMLButtonElement =>
  savingButton(`Save all ${count}…`, async () => {
    const answer = await call(vtr.saveAllAttachments(message.accountId, message));
    if ('cancelled' in answer) return null;
    return answer.saved > 0 ? `Saved ${answer.saved}` : 'Could not save';
  });

function attachmentRow(file: AttachmentInfo, message: ReadMessage): HTMLElement {
  const view = textButton('View');
  const name = make('span', 'attach-name', `${file.filename} · ${formatSize(file.size)}`);
  name.title = file.filename;
  const save = savingButton('Save…', async () => {
    const answer = await call(vtr.saveAttachment(message.accountId, message, file.index));
    if ('cancelled' in answer) return null;
    return answer.saved ? 'Saved' : 'Could not save';
  });
  for (const button of [view, save]) button.ariaDescription = file.filename;
  const row = make('div', 'attach-row', view, name, save);
  view.addEventListener('click', async () => {
    view.disabled = true;
    const shown = await call(vtr.previewAttachment(message.accountId, message, file.index)).catch(() => null);
    showAttachment(row, shown ?? { kind: 'none', reason: 'That could not be opened.' }, file);
    view.disabled = false;
  });
  return row;
}

/** Shows a file under its row, or takes it away again. A PDF is open in a window of its own by now. */
function showAttachment(row: HTMLElement, shown: PreviewAnswer, { index, filename }: AttachmentInfo): void {
  const open = row.parentElement?.querySelector(`.attach-view[data-view="${index}"]`);
  open?.remove();
  if (open || shown.kind === 'pdf') return;
  const panel = make('div', 'attach-view', ...previewOf(shown, filename));
  panel.dataset.view = String(index);
  row.after(panel);
}

function previewOf(shown: Exclude<PreviewAnswer, { kind: 'pdf' }>, filename: string): HTMLElement[] {
  switch (shown.kind) {
    case 'image': {
      const picture = make('img');
      picture.src = shown.dataUrl;
      picture.alt = filename;
      return [picture];
    }
    case 'text': {
      const rest = make('p', 'fine', 'Showing the beginning of this file. Save it to read the rest.');
      return [
        make('pre', '', ...blocksOf(shown.text).map((block) => make('div', '', block))),
        ...(shown.truncated ? [rest] : []),
      ];
    }
    case 'none':
      return [make('p', 'fine', shown.reason || 'This kind of file is not shown here.')];
  }
}
