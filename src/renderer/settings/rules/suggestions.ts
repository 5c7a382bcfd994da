/*
 * Asks for rule proposals for the current mailbox and shows at most five as cards, or one line
 * when there are none or the call fails. Adding a card's proposal appends it through changeRules,
 * takes the card away and redraws the rule list.
 */
import type { RuleProposal } from '@veltrane/desktop-core/records';
import { call, messageOf } from '../../kit/call.ts';
import { $, make, onPress, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { mail } from '../mail.ts';
import { refreshRules } from './list.ts';
import { changeRules } from './stored.ts';

const MOST_SUGGESTIONS = 5;

/** Offers rules drawn from what the person does. None is stored before it is added. */
async function refreshSuggestions(): Promise<void> {
  const mailbox = mail().mailbox();
  const place = $('rule-suggestions');
  place.replaceChildren();
  if (mailbox === null) return;
  const line = make('div', 'fine');
  try {
    const { suggestions } = await call(vtr.suggestions(mailbox));
    if (suggestions.length > 0) {
      place.replaceChildren(...suggestions.slice(0, MOST_SUGGESTIONS).map(suggestionCard));
      return;
    }
    sayShort(line, 'Nothing to suggest yet — this needs a while of you using the app first.');
  } catch (failure) {
    sayShort(line, messageOf(failure));
  }
  place.replaceChildren(line);
}

/**
 * The reason is split off because it is only shown; the rest of the proposal becomes the stored
 * rule.
 */
function suggestionCard({ reason, ...proposal }: RuleProposal): HTMLElement {
  const line = make('p', 'fine', reason);
  const add = textButton('Add this rule');
  const card = make('div', 'set-row', make('div', 'set-words', make('strong', '', proposal.name), line), add);
  onPress(add, async () => {
    // Locked while the write runs, so a second press cannot add the rule twice; a failure unlocks
    // it for another try.
    add.disabled = true;
    try {
      await changeRules((rules) => [
        ...rules,
        { ...proposal, accountId: null, id: `s${Date.now()}${rules.length}`, enabled: true },
      ]);
      card.remove();
      await refreshRules();
    } catch (failure) {
      add.disabled = false;
      line.textContent = messageOf(failure);
    }
  });
  return card;
}

$('rule-suggest').addEventListener('click', () => void refreshSuggestions());
