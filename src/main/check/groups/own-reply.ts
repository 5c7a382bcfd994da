/*
 * Checks answering a message that one wrote oneself. The reply drafts are first asked for
 * directly, to see whom they address; then a name and a signature are saved in the settings, and a
 * real reply is opened to see where the signature lands. The signature has to be saved before that
 * reply is opened, since the last check looks for it there.
 */
import { CORRESPONDENT, OWN } from '../seed.ts';
import { closeCard, fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const NAME = 'Ashby, Robin';
const SIGN_OFF = 'Robin Ashby\nHarbour Works';

/** An answer to one's own message goes on to whom it was written, signed off once. */
export async function ownReply(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await t.press('[data-state="theirs"]');
  await t.until(({ $ }) => $('list').textContent.includes('Any news on the quote'));
  await t.open('Any news on the quote');
  const people = await t.page(async ({ call, vtrOpenRef }, id) => {
    const open = vtrOpenRef();
    if (!open) return [];
    // Asked once for a plain answer and once with all set to true. A missing draft becomes an
    // empty string, which then fails the search for CORRESPONDENT.
    const drafts = await Promise.all([false, true].map((all) => call(vtr.replyDraft(id, open, all))));
    return drafts.map((draft) => [draft?.to, draft?.cc].flat().filter(Boolean).join(', '));
  }, t.accountId);
  // On an empty list every() is true, so the count of two is checked beside it.
  const areRight = people.every((each) => each.includes(CORRESPONDENT) && !each.includes(OWN));
  t.say(people.length === 2 && areRight, '⛔ nobody answers themselves', people.join(' | '));

  await openPane(t, 'identity');
  await fill(t, '#sig-text', SIGN_OFF);
  await fill(t, '#from-name', NAME);
  const isTicked = await t.until(({ $ }) => $('pane-identity').querySelector('h3')?.textContent.includes('Saved'));
  const own = await t.page(({ $ }) => [$('name-for').textContent, $('from-preview').textContent]);
  t.say(isTicked && own[0] === `Send as, from ${OWN}`, 'a name is saved for the mailbox that is named', own[0]);
  t.say(own[1] === `They will see: "${NAME}" <${OWN}>`, 'and shown as others will see it', own[1]);
  await closeCard(t);

  await t.page(async ({ vtrOpenRef, vtrReplyTo }) => {
    const open = vtrOpenRef();
    if (open) await vtrReplyTo(open, open.threadId);
  });
  const body = await t.page(({ vtrComposerText }) => vtrComposerText() ?? '');
  const [first = ''] = SIGN_OFF.split('\n');
  // With the m flag, ^ matches at the start of each line, so this finds the first line that begins
  // with > or reads like "On ... wrote:". Without a quote it is -1, and the comparison below
  // fails, as no index is smaller.
  const quote = body.search(/^(?:>|On .+ wrote:)/m);
  // Splitting at the first line of the signature gives two parts exactly when it occurs once; none
  // gives one part, and two give three.
  t.say(body.split(first).length === 2 && body.indexOf(first) < quote, 'it is signed off once, above the quote');
  await t.press('#composer-close');
  await t.press('[data-state="yours"]');
}
