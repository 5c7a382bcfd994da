import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';

const SUBJECT = 'Written when the lights went out';

/** A message that a run was holding when it died is offered back, and does not nag for ever. */
export async function recovery(t: CheckTools): Promise<void> {
  const store = built('store');
  const { accountId } = t;
  // Left open by a run that is not this one, which is what a power cut leaves behind.
  store.saveDraft({ accountId, sessionId: 'an-earlier-run', kind: 'new', subject: SUBJECT, bodyText: 'Dear all,' });

  /** Each asking is what a start of the program does. */
  const ask = () =>
    t.page(async ({ $, refreshRecovery }) => {
      await refreshRecovery();
      const isShown = $('recovery').offsetHeight > 0;
      return { isShown, words: $('recovery-text').textContent, button: $('recovery-open').textContent };
    });
  const first = await ask();
  t.say(first.isShown && first.words.includes('closed unexpectedly'), 'the page says what happened', first.words);
  t.say(
    first.words.includes(SUBJECT) && first.button.includes('Open it'),
    '⭐ it names the message and opens it',
    first.button,
  );
  t.say((await ask()).isShown, 'an offer that was not taken is made once more');
  t.say(!(await ask()).isShown, 'and then no more');
  t.say(
    store.drafts({ accountId }).some(({ subject }) => subject === SUBJECT),
    '⛔ the message stays in Drafts',
  );
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => $('list').textContent.includes('Lunch'));
}
