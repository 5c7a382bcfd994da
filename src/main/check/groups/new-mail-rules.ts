/*
 * Writes rules in the settings editor, delivers sample mail around them and looks at what each
 * rule touched. Order is the point: one message arrives and the rules run before any rule exists,
 * the next arrives after, and only that one may be changed. A second rule files mail, which goes
 * through a queue that is drained here against a replaced mailbox. Both rules are still there when
 * their order is swapped, and the rules and the messages are removed at the end.
 */
import { built } from '../../frame.ts';
import { OWN } from '../seed.ts';
import { putSampleMail } from '../seed-messages.ts';
import { closeCard, fill, openPane } from '../settings-card.ts';
import { type CheckTools, replaced } from '../tools.ts';

const DOMAIN = 'supplier.example';
const FIRST_UID = 8001;

/** Rules written by hand act on mail that comes after them, and on nothing else. */
export async function newMailRules(t: CheckTools): Promise<void> {
  const [mailbox, store, { accountId }] = [built('mailbox'), built('store'), t];
  let uid = FIRST_UID;
  // Delivers one message. The uid goes up before it is used, so the first is 8002, and the delete
  // at the end, for uids above 8001, takes in every one of them.
  const order = (number: number): void => {
    uid += 1;
    const mail = { uid, id: `order-${number}@${DOMAIN}`, subject: `Order ${number} dispatched`, to: OWN };
    const from = `Dispatch <post@${DOMAIN}>`;
    store.transaction(() =>
      putSampleMail(store, accountId, { ...mail, from, date: Date.now(), body: 'It is on its way.', unindexed: true }),
    );
  };
  // Everything up to here is old mail.
  order(4410);
  // Runs while there are no rules, so that order 4410 is already behind when the first rule is
  // written.
  mailbox.applyRules(accountId);

  await checkEditor(t);
  await writeRule(t, 'Supplier post', 'star');
  const says = await readBack(t);
  t.say(says === `When the sender is at “${DOMAIN}”, star it.`, 'a rule reads back as it was written', says);
  await closeCard(t);

  order(4411);
  const { applied } = mailbox.applyRules(accountId);
  await t.page(({ refreshList }) => refreshList());
  const stars = await t.page(({ items }) => items.filter(({ starred }) => starred).map(({ subject }) => subject));
  // One application in all, and on the right message: 4411 must have the star, and 4410, from the
  // same sender, must not.
  t.say(
    applied === 1 && stars.some((each) => each.includes('4411')) && !stars.some((each) => each.includes('4410')),
    '⛔ it acts on the next message, and on none that was here',
    stars.join(', '),
  );

  // Hands over the delivery as a function, because the message must arrive after the second rule
  // is saved, and the uids have to go on counting.
  await checkFiling(t, () => order(5511));
  await checkOrder(t);
  mailbox.setRules([]);
  store.sql('DELETE FROM messages WHERE account_id = ? AND uid > ?').run(accountId, FIRST_UID);
  await t.page(({ refreshList }) => refreshList());
}

async function checkEditor(t: CheckTools): Promise<void> {
  await openPane(t, 'rules');
  await t.press('#rule-new');
  // The folders are filled in after the editor opens, and their presence is taken as the sign that
  // it is ready.
  await t.until(({ $ }) => $('rule-folder').children.length > 0);
  const seen = await t.page(({ $ }) => ({
    actions: [...document.querySelectorAll<HTMLElement>('[data-rule-action]')].map((each) => each.dataset.ruleAction),
    mailboxes: [...$('rule-account', HTMLSelectElement).options].map(({ text }) => text),
    joins: [...$('rule-match', HTMLSelectElement).options].map(({ value }) => value),
    chosen: $('rule-account', HTMLSelectElement).selectedOptions[0]?.text,
  }));
  t.say(seen.actions.join() === 'done,star,snooze,move', 'the editor offers what rules do', seen.actions.join(', '));
  // Three entries: one for every mailbox and one for each of the two.
  t.say(seen.mailboxes[0] === 'Every mailbox' && seen.mailboxes.length === 3, 'a rule says whose mail it is for');
  t.say(seen.chosen === OWN, 'and begins with the mailbox in hand', seen.chosen);
  t.say(seen.joins.join() === 'all,any', 'all of its conditions must hold, or any', seen.joins.join(', '));
  await t.press('#rule-close');
}

/** What the newest rule says that it does. */
const readBack = (t: CheckTools): Promise<string> =>
  t.page(({ $ }) => $('rule-list').querySelector('li:last-child .rule-says')?.textContent ?? '');

/** Leaves Settings open on the list. */
async function writeRule(t: CheckTools, name: string, action: 'star' | 'move'): Promise<void> {
  await openPane(t, 'rules');
  await t.press('#rule-new');
  await t.until(({ $ }) => $('rule-folder').children.length > 0);
  await fill(t, '#rule-name', name);
  // Says what the condition looks at, its second choice, before the value is typed.
  await fill(t, '.rule-condition select:nth-of-type(2)', 'domain');
  await fill(t, '.rule-condition input', DOMAIN);
  await t.press(`[data-rule-action="${action}"]`);
  await t.press('#rule-save');
  // A hidden editor alone would not show that the rule was kept, so its name has to be in the list
  // as well.
  await t.until(({ $ }, wanted) => $('rule-editor').hidden && $('rule-list').textContent.includes(wanted), name);
}

async function checkFiling(t: CheckTools, deliver: () => void): Promise<void> {
  const [mailbox, store, { accountId }] = [built('mailbox'), built('store'), t];
  await writeRule(t, 'File the supplier', 'move');
  deliver();
  mailbox.applyRules(accountId);
  // Applying the rule does not move anything yet: it leaves an action in the store, and that one
  // is read here before the queue is drained.
  const owed = store.owedRuleActions({ accountId });
  // The editor's own choice of folder was left as it stood, so the expected name is read from the
  // saved rule.
  const folder = mailbox.rules().find(({ name }) => name === 'File the supplier')?.then[0]?.folder;
  const says = await readBack(t);
  t.say(
    says.toLowerCase().endsWith(`, file it into ${folder?.toLowerCase()}.`),
    'a rule that files names the folder',
    says,
  );
  t.say(owed.length === 1 && owed[0]?.target === folder, 'a move waits for the server', folder);

  const moved: string[] = [];
  // Put in place only after the action was seen waiting. It answers that one message was moved, so
  // the queue can count the action as finished.
  using _server = replaced(mailbox, {
    async moveThread(_account, _thread, target) {
      moved.push(target);
      return { moved: 1, folder: target };
    },
  });
  const { filed } = await mailbox.drainRuleActions(accountId);
  const left = store.owedRuleActions({ accountId }).length;
  // The joined names equal the folder only when there was exactly one move: a second would add a
  // comma and the name again.
  t.say(filed === 1 && moved.join() === folder && left === 0, '⛔ and is made once', `${filed} filed, ${left} left`);
}

async function checkOrder(t: CheckTools): Promise<void> {
  const names = () =>
    t.page(({ $ }) => [...$('rule-list').querySelectorAll('strong')].map(({ textContent }) => textContent));
  const before = await names();
  // Presses the step that ends in -1, which moves the last rule up by one.
  await t.press('#rule-list li:last-child [data-step$=" -1"]');
  await t.until(({ $ }, last) => $('rule-list').querySelector('strong')?.textContent === last, before.at(-1));
  const after = await names();
  const stored = built('mailbox').rules();
  // One step equals a full reversal only with two rules, which is what the steps before have left:
  // A, B becomes B, A. The stored order is compared too, so a list that was merely redrawn would
  // fail.
  t.say(
    after.join() === before.toReversed().join() && after.join() === stored.map(({ name }) => name).join(),
    'rules run in the order that they are put into',
    after.join(', '),
  );
  // The first such button in the list belongs to the top rule.
  const isLocked = await t.page(({ $ }) => $('rule-list').querySelector<HTMLButtonElement>('[data-step]')?.disabled);
  t.say(isLocked === true, 'the first cannot go further up');
  await closeCard(t);
}
