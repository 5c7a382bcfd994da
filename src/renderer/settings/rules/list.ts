/*
 * Draws the stored rules as rows and turns what is pressed in a row into a change of the stored
 * list. Ticking, moving and removing go through changeAndDraw, which writes and then redraws from
 * storage; editing and adding hand refreshRules to the editor instead. A row keeps the rule as it
 * was when drawn, so these changes look the rule up again by its id in the list read at the write.
 */
import type { Rule } from '@veltrane/desktop-core/records';
import { messageOf } from '../../kit/call.ts';
import { $, make, onPress, textButton } from '../../kit/elements.ts';
import { sayShort } from '../../kit/notices.ts';
import { mailboxAddress } from '../mail.ts';
import { openRule } from './editor.ts';
import { changeRules, storedRules } from './stored.ts';
import { describeRule } from './words.ts';

/** Draws the stored rules, in the order they run. */
export async function refreshRules(): Promise<void> {
  const rules = await storedRules();
  const rows = rules.map((rule, place) => ruleRow(rule, place, rules.length));
  $('rule-list').replaceChildren(...(rows.length > 0 ? rows : [make('li', 'fine', 'No rules yet.')]));
}

/** Changes the stored rules and draws them anew. What failed is said, and the list shows what holds. */
async function changeAndDraw(work: (rules: Rule[]) => Rule[] | null): Promise<void> {
  sayShort($('rule-note'), '');
  try {
    await changeRules(work);
  } catch (failure) {
    sayShort($('rule-note'), messageOf(failure));
  }
  // This runs after a failed write too, so a tick that was not stored is undone on the screen. If
  // the reading fails as well, the old rows stay.
  await refreshRules().catch(() => {});
}

function whoseMail({ accountId }: Rule): string {
  if (accountId === null) return 'every mailbox';
  return mailboxAddress(accountId) || 'a mailbox that is gone';
}

function ruleRow(rule: Rule, place: number, count: number): HTMLElement {
  const { id, name } = rule;
  const on = make('input');
  on.type = 'checkbox';
  on.checked = rule.enabled;
  on.ariaLabel = `${name}: on`;
  on.addEventListener('change', () => {
    const enabled = on.checked;
    void changeAndDraw((rules) => rules.map((each) => (each.id === id ? { ...each, enabled } : each)));
  });

  const step = (by: 1 | -1): HTMLButtonElement => {
    const [sign, when] = by === -1 ? ['↑', 'earlier'] : ['↓', 'later'];
    const button = textButton(sign, 'btn btn-sm btn-quiet btn-icon');
    button.title = `Run this rule ${when}`;
    button.ariaLabel = `Move ${name} ${when}`;
    button.dataset.step = `${id} ${by}`;
    // Locked, not hidden, so that every row has its buttons in the same place.
    button.disabled = place + by < 0 || place + by >= count;
    button.addEventListener('click', async () => {
      await changeAndDraw((rules) => movedTo(rules, id, place + by));
      // The keyboard stays on the rule that it moves.
      const moved = [...$('rule-list').querySelectorAll<HTMLButtonElement>('[data-step]')];
      // The redraw replaced every row, so the pressed button is gone; its successor is found by
      // the same id and direction. At either end of the list that button is locked and takes no
      // focus.
      moved.find((each) => each.dataset.step === `${id} ${by}` && !each.disabled)?.focus();
    });
    return button;
  };
  const edit = textButton('Edit');
  edit.ariaLabel = `Edit ${name}`;
  edit.addEventListener('click', () => void openRule(rule, refreshRules));
  const remove = textButton('Remove');
  remove.ariaLabel = `Remove ${name}`;
  onPress(remove, () => void changeAndDraw((rules) => rules.filter((each) => each.id !== id)));

  const head = make('div', 'rule-head', make('strong', '', name), make('span', 'fine', whoseMail(rule)));
  const words = make('div', 'set-words', head, make('p', 'rule-says', describeRule(rule)));
  return make('li', 'set-row', on, words, make('div', 'button-row', step(-1), step(1), edit, remove));
}

/**
 * The place counts in the finished list: moving A to place 1 in A, B, C first leaves B, C and then
 * gives B, A, C. Null, for a rule that is gone or a place outside the list, makes changeRules
 * write nothing.
 */
function movedTo(rules: Rule[], id: string, place: number): Rule[] | null {
  const moved = rules.find((each) => each.id === id);
  if (!moved || place < 0 || place >= rules.length) return null;
  return rules.filter((each) => each !== moved).toSpliced(place, 0, moved);
}

$('rule-new').addEventListener('click', () => void openRule(null, refreshRules));
