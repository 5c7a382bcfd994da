import { messageOf } from '../../kit/call.ts';
import { $, iconButton } from '../../kit/elements.ts';
import { moreMenu } from '../../kit/more-menu.ts';
import { addSavedReply, loadSavedReplies } from '../../kit/saved-replies.ts';
import { sayInComposer } from './notes.ts';
import { bodyAsSent, insertWords, selectedWords } from './rich-text.ts';
import { writtenText } from './written-text.ts';

/** Ends the words of one's own: the sign-off, or who wrote what is quoted below. */
export const ENDS_OWN_WORDS = /^(?:--\s*|On .+ wrote:\s*)$/;

/** The selected words, else all of one's own. */
export function composerOwnWords(): string {
  return selectedWords().trim() ? selectedWords() : ownWords();
}

/** What stands above the sign-off and the quote. */
export function ownWords(): string {
  const lines = writtenText(bodyAsSent()).split('\n');
  const end = lines.findIndex((line) => ENDS_OWN_WORDS.test(line));
  return lines
    .slice(0, end === -1 ? undefined : end)
    .join('\n')
    .trim();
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
  const replies = await loadSavedReplies().catch(() => []);
  const items = replies.map(({ id, name, text }) => {
    const item = iconButton('note', name, { cls: 'more-item' });
    item.title = text.slice(0, 300);
    item.dataset.saved = id;
    item.addEventListener('click', () => insertWords(text));
    return item;
  });
  const label = selectedWords().trim() ? 'Save the selected words as a reply' : 'Save this message as a reply';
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
