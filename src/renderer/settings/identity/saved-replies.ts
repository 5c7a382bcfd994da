/*
 * Keeps the list of saved replies on the settings page: it loads them, draws one row for each, and
 * adds or removes them. After a change the whole list is loaded and drawn again, so the rows
 * follow what is stored and not what was pressed. Problems are told in the note beside the list.
 */
import { messageOf } from '../../kit/call.ts';
import { $, make, oneAtATime, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import {
  addSavedReply,
  firstWords,
  loadSavedReplies,
  removeSavedReply,
  type SavedReply,
} from '../../kit/saved-replies.ts';
import { inTwoPresses } from '../../kit/second-press.ts';

const REMOVE_LAPSES_MS = 5000;

export async function paintSavedReplies(): Promise<void> {
  const rows = (await loadSavedReplies()).map(savedReplyRow);
  $('saved-list').replaceChildren(...rows);
}

function savedReplyRow({ id, name, text }: SavedReply): HTMLElement {
  const remove = textButton('Remove');
  const removeReply = async (): Promise<void> => {
    // A failed removal is told in the note and goes no further, so the list is drawn again either
    // way and the reply shows if it is still stored.
    await removeSavedReply(id).catch((failure) => sayShort($('saved-note'), messageOf(failure)));
    await paintSavedReplies();
  };
  inTwoPresses(remove, removeReply, { asks: 'Press again to remove', lapsesAfter: REMOVE_LAPSES_MS });
  remove.ariaDescription = name;
  const words = make('div', 'set-words', make('strong', '', name));
  const begins = firstWords(afterName(name, text));
  if (begins) words.append(make('p', 'fine', begins));
  return make('li', 'set-row', words, remove);
}

/** A reply named after its first line does not say that line twice. */
function afterName(name: string, text: string): string {
  if (name !== firstWords(text)) return text;
  // Trimming comes first, so blank lines at the top do not count as the first line. “Hello” over
  // “See you soon” leaves “See you soon”; a reply of one line leaves nothing, and its row gets no
  // second paragraph.
  return text.trim().split('\n').slice(1).join(' ');
}

async function addReply(): Promise<void> {
  const [name, text] = [$('saved-name', HTMLInputElement), $('saved-text', HTMLTextAreaElement)];
  try {
    const reply = await addSavedReply(name.value, text.value);
    if (!reply) return sayShort($('saved-note'), 'Write the reply first.');
    // The boxes are emptied only once the reply is stored. After a failure the words are still
    // there to try again.
    name.value = '';
    text.value = '';
    sayShort($('saved-note'), `Added “${reply.name}”.`);
    await paintSavedReplies();
  } catch (failure) {
    sayShort($('saved-note'), messageOf(failure));
  }
}

oneAtATime($('saved-add', HTMLButtonElement), addReply);
