import { $ } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { googleKeepsMail } from '../state.ts';
import { closeComposer } from './card.ts';
import { sayInComposer } from './notes.ts';
import { select } from './rich-text.ts';
import { ENDS_OWN_WORDS, ownWords } from './saved-replies.ts';
import { writing } from './state.ts';
import { withSpacesKept } from './written-text.ts';

const button = $('c-ai-draft', HTMLButtonElement);

/** Only an answer can be drafted: a new message answers nothing. */
export function offerDraftReply(): void {
  const answers = writing?.answers ?? null;
  button.hidden = !answers || !neighbours.assistant || googleKeepsMail(answers.accountId);
  button.disabled = false;
}

async function draftReply(): Promise<void> {
  const asked = writing;
  if (!asked?.answers || button.disabled) return;
  const { accountId, ...message } = asked.answers;
  button.disabled = true;
  sayInComposer('Drafting…');
  const answer = await vtr.aiDraft(accountId, message, ownWords()).catch(() => null);
  // Another message is on screen, or this one is on its way out.
  if (asked !== writing) return;
  button.disabled = false;
  if (asked.sending) return;
  const { assistant } = neighbours;
  if (answer?.ok) {
    putDraftInBody(answer.text);
    sayInComposer('Drafted. Read it before you send.');
    if (assistant) $('composer-error').append(' ', assistant.reportRow('Draft reply', answer));
    return;
  }
  sayInComposer(answer?.why ?? 'The server could not do that just now.');
  if (!answer?.connect || !assistant) return;
  const connect = assistant.connectButton();
  // The other view is behind this card.
  if (connect) connect.addEventListener('click', closeComposer);
  $('composer-error').append(' ', connect);
}

/** In the place of the person's own words, and as typing: it is saved, and Undo brings theirs back. */
function putDraftInBody(text: string): void {
  const body = $('c-body');
  body.focus();
  const own = document.createRange();
  own.selectNodeContents(body);
  const end = endOfOwnWords(body);
  if (end) own.setEndBefore(end);
  select(own);
  document.execCommand('insertText', false, withSpacesKept(end ? `${text}\n\n` : text));
}

/** The line of the sign-off, or of who wrote what is quoted. */
function endOfOwnWords(body: HTMLElement): Node | null {
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { currentNode } = texts;
    if (!ENDS_OWN_WORDS.test((currentNode.textContent ?? '').replaceAll('\u00a0', ' '))) continue;
    let line: Node = currentNode;
    while (!line.previousSibling && line.parentNode && line.parentNode !== body) line = line.parentNode;
    return line;
  }
  return null;
}

button.addEventListener('click', draftReply);
