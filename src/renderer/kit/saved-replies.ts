import { call } from './call.ts';

export interface SavedReply {
  id: string;
  name: string;
  text: string;
}

/** One more cannot be added. Those of two computers together can be more, and all stay. */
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
  return list.flatMap((entry): SavedReply[] => {
    const { id, name, text }: Record<string, unknown> = Object(entry);
    if (typeof text !== 'string' || text.trim() === '') return [];
    const given = typeof name === 'string' ? name.trim().slice(0, LONGEST_NAME) : '';
    return [{ id: String(id ?? ''), name: given || firstWords(text), text: text.slice(0, LONGEST_TEXT) }];
  });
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
  if (replies.length >= SAVED_MAX) throw new Error(`That is ${replies.length} saved replies. Remove one first.`);
  const id = `r${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`;
  const reply = { id, name: name.trim().slice(0, LONGEST_NAME) || firstWords(words), text: words };
  await storeSavedReplies([...replies, reply]);
  return reply;
}

export async function removeSavedReply(id: string): Promise<void> {
  await storeSavedReplies((await loadSavedReplies()).filter((reply) => reply.id !== id));
}
