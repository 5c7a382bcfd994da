import { messageOf } from '../../kit/call.ts';
import { $, iconButton } from '../../kit/elements.ts';
import { moreMenu } from '../../kit/more-menu.ts';
import { addSavedReply, loadSavedReplies } from '../../kit/saved-replies.ts';
import { sayInComposer } from './notes.ts';
import { select, selectionIn } from './rich-text.ts';
import { withSpacesKept, writtenText } from './written-text.ts';

/** Where the caret was, and what was selected, when the menu took the focus. */
let savedCaret: Range | null = null;
let savedPick = '';

function noteCaret(): void {
  savedCaret = selectionIn($('c-body'))?.cloneRange() ?? null;
  savedPick = savedCaret ? String(getSelection()) : '';
}

/** Ends the words of one's own: the sign-off, or who wrote what is quoted below. */
export const ENDS_OWN_WORDS = /^(?:--\s*|On .+ wrote:\s*)$/;

/** The selected words, else all of one's own. */
export function composerOwnWords(): string {
  // With another message in the body, the selection has collapsed.
  return savedPick.trim() && savedCaret?.collapsed === false ? savedPick : ownWords();
}

/** What stands above the sign-off and the quote. */
export function ownWords(): string {
  const lines = writtenText($('c-body')).split('\n');
  const end = lines.findIndex((line) => ENDS_OWN_WORDS.test(line));
  return lines
    .slice(0, end === -1 ? undefined : end)
    .join('\n')
    .trim();
}

function insertSavedReply(text: string): void {
  const body = $('c-body');
  body.focus();
  if (savedCaret && body.contains(savedCaret.startContainer)) select(savedCaret);
  else getSelection()?.collapse(body, 0);
  savedCaret = null;
  savedPick = '';
  // As typing: it is saved, and Undo takes it back.
  document.execCommand('insertText', false, withSpacesKept(text));
}

async function saveOwnWords(): Promise<void> {
  const words = composerOwnWords();
  if (!words) return sayInComposer('Write something first, then save it.');
  try {
    const reply = await addSavedReply('', words);
    sayInComposer(`Saved as a reply: “${reply?.name}”.`);
  } catch (failure) {
    sayInComposer(messageOf(failure), 'err-box');
  }
}

async function savedMenuItems(): Promise<HTMLElement[]> {
  noteCaret();
  const replies = await loadSavedReplies().catch(() => []);
  const items = replies.map(({ id, name, text }) => {
    const item = iconButton('note', name, { cls: 'more-item' });
    item.title = text.slice(0, 300);
    item.dataset.saved = id;
    item.addEventListener('click', () => insertSavedReply(text));
    return item;
  });
  const label = savedPick.trim() ? 'Save the selected words as a reply' : 'Save this message as a reply';
  const save = iconButton('plus', label, { cls: 'more-item', action: 'save-reply' });
  save.addEventListener('click', saveOwnWords);
  return [...items, save];
}

export function placeSavedReplies(): void {
  const { button, menu } = moreMenu([], {
    label: 'Saved replies',
    iconName: 'note',
    action: 'saved-replies',
    fill: savedMenuItems,
  });
  $('saved-slot').append(button, menu);
}
