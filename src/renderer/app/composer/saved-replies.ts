import { call, messageOf } from '../../kit/call.ts';
import { $, iconButton } from '../../kit/elements.ts';
import { moreMenu } from '../../kit/more-menu.ts';
import { sayInComposer } from './notes.ts';
import { select, selectionIn } from './rich-text.ts';
import { withSpacesKept, writtenText } from './written-text.ts';

export interface SavedReply {
  id: string;
  name: string;
  text: string;
}

const SAVED_MAX = 50;
const LONGEST_NAME = 60;
const LONGEST_TEXT = 10_000;
const LONGEST_FIRST_WORDS = 40;

/** What a reply without a name is called. */
export function firstWords(text: string): string {
  const line = text.trim().split('\n', 1)[0]?.trim() ?? '';
  return line.length > LONGEST_FIRST_WORDS ? `${line.slice(0, LONGEST_FIRST_WORDS - 1)}…` : line;
}

function savedRepliesFrom(stored: string | null): SavedReply[] {
  let list: unknown;
  try {
    list = JSON.parse(stored || '[]');
  } catch {
    return [];
  }
  if (!Array.isArray(list)) return [];
  return list
    .flatMap((entry): SavedReply[] => {
      const { id, name, text }: Record<string, unknown> = Object(entry);
      if (typeof text !== 'string' || text.trim() === '') return [];
      const given = typeof name === 'string' ? name.trim().slice(0, LONGEST_NAME) : '';
      return [{ id: String(id ?? ''), name: given || firstWords(text), text: text.slice(0, LONGEST_TEXT) }];
    })
    .slice(0, SAVED_MAX);
}

/** Read afresh each time: another window may have saved one. A failure to read must not pass for an empty list. */
export const loadSavedReplies = async (): Promise<SavedReply[]> =>
  savedRepliesFrom((await call(vtr.pref('saved_replies'))).value);

const storeSavedReplies = (replies: SavedReply[]): Promise<unknown> =>
  call(vtr.setPref('saved_replies', JSON.stringify(replies)));

/** Null when there is nothing to save. */
export async function addSavedReply(name: string, text: string): Promise<SavedReply | null> {
  const words = text.trimEnd().slice(0, LONGEST_TEXT);
  if (words === '') return null;
  const replies = await loadSavedReplies();
  if (replies.length >= SAVED_MAX) throw new Error(`That is ${SAVED_MAX} saved replies. Remove one first.`);
  const id = `r${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const reply = { id, name: name.trim().slice(0, LONGEST_NAME) || firstWords(words), text: words };
  await storeSavedReplies([...replies, reply]);
  return reply;
}

export async function removeSavedReply(id: string): Promise<void> {
  await storeSavedReplies((await loadSavedReplies()).filter((reply) => reply.id !== id));
}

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
