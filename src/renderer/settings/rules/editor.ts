/*
 * Runs the card in which a mail rule is written, changed or deleted. openRule puts a rule, or an
 * empty one, into the controls and starts a new ruleDraft. Conditions are edited in that draft as
 * the person types, while the name, mailbox, folder and actions stay in their controls until
 * saving. Save and delete both go through storeAndClose, which changes the stored list, hides the
 * card and calls back to the list that opened it. Folders load in the background, so their answer
 * is checked against the draft before it is used.
 */
import type { Rule } from '@veltrane/desktop-core/records';
import { messageOf } from '../../kit/call.ts';
import { lockCard, whileLocked } from '../../kit/cards.ts';
import { $, iconButton, make, onPress } from '../../kit/elements.ts';
import { folderPath, foldersToFileInto } from '../../kit/folder-names.ts';
import { sayShort } from '../../kit/notices.ts';
import { inTwoPresses } from '../../kit/second-press.ts';
import { mail } from '../mail.ts';
import { changeRules } from './stored.ts';
import { WHEN_FIELDS, WHEN_OPS } from './words.ts';

type Condition = Rule['when'][number];

/**
 * Copied each time it is used. The rows write into their condition, and a shared one would carry
 * old words into the next new rule.
 */
const FIRST_CONDITION: Condition = { field: 'from', op: 'contains', value: '' };
const EVERY_MAILBOX = '';

interface RuleDraft {
  /** Null for a new rule. */
  id: string | null;
  when: Condition[];
  /** Where the stored rule files to. It is offered even when the mailbox has no such folder. */
  folder: string | null;
  /** Draws the list that it was opened from. */
  saved: () => Promise<void>;
}

/** The rule in the editor. Everything but its conditions is read from the controls when it is saved. */
let ruleDraft: RuleDraft = { id: null, when: [], folder: null, saved: () => Promise.resolve() };

const picker = (id: string): HTMLSelectElement => $(id, HTMLSelectElement);
const ruleCard = $('rule-editor');
/**
 * Collected once, when the module loads. An action box added to the card later would be neither
 * filled nor saved.
 */
const actionBoxes = [...ruleCard.querySelectorAll<HTMLInputElement>('[data-rule-action]')];

export async function openRule(rule: Rule | null, saved: () => Promise<void>): Promise<void> {
  // Each condition is copied, because the rows write into them at every key. Without the copies,
  // closing the card unsaved would still have changed the caller's rule.
  const when = (rule?.when ?? []).map((each) => ({ ...each }));
  const folder = rule?.then.find(({ action }) => action === 'move')?.folder ?? null;
  ruleDraft = { id: rule?.id ?? null, when, folder, saved };
  $('rule-title').textContent = rule ? 'Edit rule' : 'New rule';
  $('rule-name', HTMLInputElement).value = rule?.name ?? '';
  $('rule-stop', HTMLInputElement).checked = rule?.stop ?? false;
  picker('rule-match').value = rule?.match ?? 'all';
  // A new rule starts with the mailbox in hand. A stored rule keeps its own, where null means
  // every mailbox.
  fillMailboxes(rule ? rule.accountId : mail().mailbox());
  for (const box of actionBoxes) {
    box.checked = rule?.then.some(({ action }) => action === box.dataset.ruleAction) ?? false;
  }
  paintRuleConditions();
  // A first press made for the rule shown before must not count towards deleting this one.
  deleteRuleArmed.disarm();
  $('rule-delete').hidden = rule === null;
  sayRuleError('');
  lockCard(ruleCard, false);
  ruleCard.hidden = false;
  $('rule-name').focus();
  // The stored folder goes in as the only option before the real ones load. fillRuleFolders keeps
  // what is picked, so this is how the rule's own folder stays chosen. It also leaves a folder to
  // save if the person is quicker than the server.
  picker('rule-folder').replaceChildren(...(folder ? [new Option(folderPath(folder), folder)] : []));
  await fillRuleFolders();
}

/** A rule of a mailbox that is gone stays with it: saved for every mailbox, it would act on mail it was never meant for. */
function fillMailboxes(chosen: number | null): void {
  const present = mail()
    .mailboxes()
    .map(({ id, email }) => new Option(email, String(id)));
  const options = [new Option('Every mailbox', EVERY_MAILBOX), ...present];
  const value = chosen === null ? EVERY_MAILBOX : String(chosen);
  // For a rule of mailbox 7, with only 3 and 5 present, an option for 7 is added. Without it the
  // picker would have no match and read as an empty string, which is the value that stands for
  // every mailbox.
  if (!options.some((each) => each.value === value)) {
    options.push(new Option(`a mailbox that is gone (number ${value})`, value));
  }
  picker('rule-account').replaceChildren(...options);
  picker('rule-account').value = value;
}

/** Offers the folders of the chosen mailbox. The one that is picked stays, if it is among them. */
async function fillRuleFolders(): Promise<void> {
  const draft = ruleDraft;
  const chosen = picker('rule-account').value;
  // A rule for every mailbox has no folders of its own to offer, so those of the mailbox in hand
  // are shown.
  const mailbox = chosen === EVERY_MAILBOX ? mail().mailbox() : Number(chosen);
  const folders = mailbox === null ? [] : await foldersToFileInto(mailbox).catch(() => []);
  // While the folders loaded, another rule may have been opened or another mailbox chosen. Each
  // opening makes a new draft object, so comparing objects tells even when the same rule was
  // opened twice. The later call fills the picker.
  if (draft !== ruleDraft || chosen !== picker('rule-account').value) return;
  const options = folders.map(({ name }) => new Option(folderPath(name), name));
  const own = draft.folder;
  if (own && !options.some((each) => each.value === own)) {
    options.push(new Option(`${folderPath(own)} (not on the server)`, own));
  }
  // Read after the wait, so a choice made while the folders loaded is kept. If it is not among the
  // new options, the browser falls back to the first.
  const picked = picker('rule-folder').value;
  picker('rule-folder').replaceChildren(...options);
  if (options.some((each) => each.value === picked)) picker('rule-folder').value = picked;
}

/** One row a condition, and never none. */
function paintRuleConditions(): void {
  if (ruleDraft.when.length === 0) ruleDraft.when.push({ ...FIRST_CONDITION });
  $('rule-when').replaceChildren(...ruleDraft.when.map(conditionRow));
}

/**
 * The controls write straight into this condition, which is the same object as in ruleDraft.when.
 * Saving therefore reads the draft and never the rows.
 */
function conditionRow(condition: Condition, place: number): HTMLElement {
  const choices = (label: string, options: readonly (readonly [string, string, ...string[]])[], chosen: string) => {
    const choice = make('select', '', ...options.map(([value, words]) => new Option(words, value)));
    choice.ariaLabel = label;
    choice.value = chosen;
    return choice;
  };
  const field = choices('What to look at', WHEN_FIELDS, condition.field);
  const op = choices('How to compare it', WHEN_OPS, condition.op);
  const value = make('input');
  Object.assign(value, { type: 'text', maxLength: 200, value: condition.value, spellcheck: false, ariaLabel: 'With' });
  const paintExample = (): void => {
    value.placeholder = condition.op === 'domain' ? 'example.com' : 'newsletter';
  };
  paintExample();
  // The list field is a plain yes or no, so it has nothing to compare with and both other controls
  // are hidden.
  const takesValue = condition.field !== 'list';
  op.hidden = !takesValue;
  value.hidden = !takesValue;

  field.addEventListener('change', () => {
    condition.field = field.value;
    // The field decides which controls show, so the rows are built anew. That throws away the
    // select in use, and the next line gives the focus to the one now in its place.
    paintRuleConditions();
    $('rule-when').children[place]?.querySelector('select')?.focus();
  });
  op.addEventListener('change', () => {
    condition.op = op.value;
    paintExample();
  });
  // No repaint here: it would replace the box at each key and lose the cursor.
  value.addEventListener('input', () => {
    condition.value = value.value;
  });
  const remove = iconButton('close', 'Remove this condition', { cls: 'btn btn-sm btn-quiet', iconOnly: true });
  onPress(remove, () => {
    // Compared as objects, so of two conditions with the same words only the one pressed goes.
    // Taking away the last one brings back a fresh first row.
    ruleDraft.when = ruleDraft.when.filter((each) => each !== condition);
    paintRuleConditions();
  });
  return make('div', 'rule-condition field', field, op, value, remove);
}

function sayRuleError(why: string): void {
  sayShort($('rule-error'), why);
  $('rule-error').hidden = why === '';
}

/**
 * Blank conditions are dropped, not refused. From “from contains (blank)”, “list” and “subject
 * contains ‘ offer ’”, two are left: list is yes, and subject contains “offer”. A list condition
 * gets its fixed op and value here, whatever its hidden controls held.
 */
function conditionsToSave(): Condition[] {
  return ruleDraft.when
    .filter(({ field, value }) => field === 'list' || value.trim() !== '')
    .map(({ field, op, value }) =>
      field === 'list' ? { field, op: 'is', value: 'yes' } : { field, op, value: value.trim() },
    );
}

function actionsToSave(): Rule['then'] {
  const folder = picker('rule-folder').value;
  return actionBoxes
    .filter(({ checked }) => checked)
    .map(({ dataset: { ruleAction: action = '' } }) => (action === 'move' ? { action, folder } : { action }));
}

async function saveRule(): Promise<void> {
  const name = $('rule-name', HTMLInputElement).value.trim();
  const [when, then] = [conditionsToSave(), actionsToSave()];
  if (when.length === 0) return sayRuleError('Say when this rule should run.');
  if (then.length === 0) return sayRuleError('Say what it should do.');
  // Only filing carries a folder; for other actions it is undefined and passes. It is empty when
  // the picker has no options, as when no folders could be loaded.
  if (then.some(({ folder }) => folder === '')) {
    return sayRuleError('Pick a folder to file it into, or untick filing.');
  }
  if (name === '') return sayRuleError('Give the rule a name, so you can recognise it later.');
  const account = picker('rule-account').value;
  // A stored rule keeps its id, which is how the change below finds it. A new one gets “r” and the
  // time in base 36: 1700000000000 gives “rloyw3v28”.
  const rule: Rule = {
    id: ruleDraft.id ?? `r${Date.now().toString(36)}`,
    name,
    enabled: true,
    stop: $('rule-stop', HTMLInputElement).checked,
    accountId: account === EVERY_MAILBOX ? null : Number(account),
    match: picker('rule-match').value === 'any' ? 'any' : 'all',
    when,
    then,
  };
  // An edited rule keeps its place among the others. One whose id is not stored, new or deleted
  // meanwhile, goes to the end.
  await storeAndClose((rules) =>
    rules.some(({ id }) => id === rule.id)
      ? rules.map((each) => (each.id === rule.id ? rule : each))
      : [...rules, rule],
  );
}

/** Changes the stored rules and closes the editor. What failed keeps it open. */
async function storeAndClose(change: (rules: Rule[]) => Rule[]): Promise<void> {
  // Taken before the wait, so the list told about the change is the one this draft was opened
  // from.
  const { saved } = ruleDraft;
  sayRuleError('');
  try {
    await whileLocked(ruleCard, () => changeRules(change));
    ruleCard.hidden = true;
    await saved();
  } catch (failure) {
    sayRuleError(messageOf(failure));
  }
}

/**
 * The id is read at the second press, from the draft then open. For a new rule the button is
 * hidden.
 */
const deleteRuleArmed = inTwoPresses($('rule-delete', HTMLButtonElement), () => {
  const { id } = ruleDraft;
  return storeAndClose((rules) => rules.filter((each) => each.id !== id));
});

$('rule-save').addEventListener('click', () => void saveRule());
// Closing stores nothing. The draft stays in memory until the next openRule replaces it.
$('rule-close').addEventListener('click', () => {
  ruleCard.hidden = true;
});
$('rule-add-when').addEventListener('click', () => {
  ruleDraft.when.push({ field: 'subject', op: 'contains', value: '' });
  paintRuleConditions();
  $('rule-when').lastElementChild?.querySelector('select')?.focus();
});
$('rule-account').addEventListener('change', () => void fillRuleFolders());
