import { $ } from '../../kit/elements.ts';
import { neighbours } from '../../kit/neighbours.ts';
import { googleKeepsMail } from '../state.ts';
import { closeComposer } from './card.ts';
import { sayInComposer } from './notes.ts';
import { replaceWords } from './rich-text.ts';
import { ENDS_OWN_WORDS, ownWords } from './saved-replies.ts';
import { writing } from './state.ts';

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
    replaceWords(answer.text, (line) => ENDS_OWN_WORDS.test(line.replaceAll('\u00a0', ' ')));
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

button.addEventListener('click', draftReply);
