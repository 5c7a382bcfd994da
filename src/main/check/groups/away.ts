/*
 * Checks the settings for absence, forwarding and rules against both the words on the pane and
 * what the mailbox service has stored. The absence is first made to run, then to lie in the past,
 * and is then switched off directly in the service, after which the pane is opened again for
 * forwarding. checkList works without the page: it swaps in a rule of its own, applies it to two
 * sample messages, and then restores the rules and deletes the messages.
 */
import { localZone, wallOf, zonePartsAt } from '@veltrane/desktop-core';
import { built } from '../../frame.ts';
import { OTHER_OWN, OWN } from '../seed.ts';
import { putSampleMail } from '../seed-messages.ts';
import { closeCard, fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** What answers by itself answers for one mailbox, ends by itself, and promises what it keeps. */
export async function away(t: CheckTools): Promise<void> {
  await openPane(t, 'away');
  const gap = await t.page(({ $ }) => {
    // Measures the tick against its label: a box that ends at 40 and words that begin at 48 give
    // an across of 8, within the 0 to 19 that pass. A negative value would mean that they overlap.
    const [box, words] = [$('ooo-on'), $('ooo-on-label')].map((part) => part.getBoundingClientRect());
    return box && words ? { down: Math.abs(box.top - words.top), across: Math.round(words.left - box.right) } : null;
  });
  t.say(gap !== null && gap.down < 12 && gap.across >= 0 && gap.across < 20, 'a tick stands beside its words');

  // The line changes only some time after a tick or an entry, so each claim about it waits for its
  // words.
  const state = (words: string) => t.until(({ $ }, wanted) => $('ooo-state').textContent.includes(wanted), words);
  await t.press('#ooo-on');
  await fill(t, '#ooo-text', 'Back on Monday.');
  t.say(await state('Replying now'), 'being away begins at once');
  const label = await t.page(({ $ }) => $('ooo-on-label').textContent);
  t.say(label.endsWith(OWN), 'it names the mailbox that answers', label);
  await t.photograph('while-you-are-away.png');
  const mailbox = built('mailbox');
  const other = mailbox.list().find(({ email }) => email === OTHER_OWN)?.id ?? 0;
  // Both are read from the service and not from the pane, which shows one mailbox at a time.
  const [here, there] = [t.accountId, other].map((id) => mailbox.awaySettings(id).enabled);
  t.say(here === true && there === false, '⛔ no other mailbox answers', `${here}, ${there}`);

  // 86,400,000 milliseconds are one day. The time is turned into local wall time before it is cut
  // to its ten characters of date, because near midnight the date in UTC can be a different one.
  const yesterday = wallOf(zonePartsAt(Date.now() - 86_400_000, localZone())).slice(0, 10);
  await fill(t, '#ooo-to', yesterday);
  t.say(await state('has passed'), 'it ends by itself');
  const { enabled, answering, why } = mailbox.awaySettings(t.accountId);
  // The setting stays enabled although nothing is answered any more; the end date alone stops it,
  // and why says so.
  t.say(enabled && !answering && why === 'over', '⛔ and answers nobody then', why);
  // Switched off behind the pane's back, which is why the pane is opened anew before forwarding is
  // looked at.
  mailbox.setAwaySettings(t.accountId, { enabled: false, message: '', from: '', to: '' });

  await openPane(t, 'away');
  const { note, isOn } = await t.page(async ({ $, call }, id) => {
    $('fwd-on').click();
    // Answered after whatever the tick has asked for.
    const { forwarding } = await call(vtr.away(id));
    return { note: $('away-note').textContent, isOn: forwarding.enabled };
  }, t.accountId);
  t.say(note.includes('enter the address') && !isOn, '⛔ forwarding to nobody never looks on', note);
  await t.press('#fwd-on');
  await checkPromises(t);
  await closeCard(t);
  checkList(t);
}

async function checkPromises(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => ({
    words: $('settings-body').textContent.toLowerCase(),
    rules: $('rule-list').textContent.trim(),
  }));
  t.say(seen.rules !== '', 'the rules were read', seen.rules);
  // The pane's text was put in lower case above, so the words to look for must be in lower case as
  // well.
  for (const [words, promise] of [
    ['no delete', 'nothing that a rule does is for good'],
    ['still syncs', 'quiet hours silence, and fetch all the same'],
    ['cannot loop', 'two automatic answers never answer each other'],
  ] as const) {
    t.say(seen.words.includes(words), promise);
  }
}

/** Numbers that no other row of the run has. */
const LETTER = 4242;
const PERSON = 4243;

/** A rule for mailing lists files a newsletter and no person. */
function checkList(t: CheckTools): void {
  const [mailbox, store, { accountId }] = [built('mailbox'), built('store'), t];
  // setRules puts a new list in place of the old one, so the earlier rules are kept here and set
  // again at the end.
  const before = mailbox.rules();
  mailbox.setRules([
    { name: 'Newsletters', when: [{ field: 'list', op: 'is', value: 'yes' }], then: [{ action: 'done' }] },
  ]);
  // Both messages carry exactly this time and applyRules starts from it, so older mail stays out
  // of the count of one.
  const since = Date.now() - 1;
  const letter = { subject: 'Weekly roundup', to: OWN, date: since, body: 'This week.', unindexed: true };
  store.transaction(() => {
    // Apart from sender, uid and id, this is all that sets the newsletter apart from the letter of
    // a person.
    const unsubscribe = '<https://letters.example/leave>';
    putSampleMail(store, accountId, { ...letter, uid: LETTER, id: 'l@x', from: 'news@letters.example', unsubscribe });
    putSampleMail(store, accountId, { ...letter, uid: PERSON, id: 'p@x', from: 'pat@friend.example' });
  });
  const { applied } = mailbox.applyRules(accountId, { since });
  // done_at is null until a message is filed as done. In the order of the list, true,false means
  // that the newsletter was filed and the person's letter was not.
  const done = [LETTER, PERSON].map(
    (uid) => store.getMessage({ accountId, folder: 'INBOX', uidvalidity: 1, uid })?.done_at !== null,
  );
  t.say(applied === 1 && done.join() === 'true,false', 'a rule for mailing lists leaves people alone', done.join());
  // The sample messages go before the old rules return, so neither is left in the mailbox for
  // whatever runs next.
  store.sql('DELETE FROM messages WHERE account_id = ? AND uid IN (?, ?)').run(accountId, LETTER, PERSON);
  mailbox.setRules(before);
}
