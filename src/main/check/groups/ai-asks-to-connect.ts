/*
 * Checks that AI, asked for in mail while no account is connected, answers with one fixed sentence
 * and a way to connect. Two answers are first written into the store to make a conversation of
 * three; then the list, the reader and the composer are each made to ask in turn. cardUnder reads
 * the answer card for the list and the reader, while the composer shows the sentence in its error
 * line. Each step starts from the view that the one before has left, so the order counts.
 */
import { built } from '../../frame.ts';
import { COLLEAGUE, OWN } from '../seed.ts';
import { putSampleMail } from '../seed-messages.ts';
import type { CheckTools } from '../tools.ts';

/**
 * Compared as a whole with what the page shows, so any change to the wording there has to be made
 * here too.
 */
const SENTENCE = 'Connect an account to use AI here.';
const SUBJECT = 'Re: Lunch on Thursday?';
const FIRST_UID = 8101;

/** Wherever AI is offered in mail, it says that an account is needed, and leads there. */
export async function aiAsksToConnect(t: CheckTools): Promise<void> {
  // Must come before showWaiting, which draws the list from the store, and before checkSummary,
  // which needs the third message.
  lengthenLunch(t);
  await showWaiting(t);
  await checkToday(t);
  await checkSummary(t);
  await checkDraft(t);
}

/** Two answers, half a minute old: a summary is offered from the third message on. */
function lengthenLunch(t: CheckTools): void {
  const [store, { accountId }] = [built('store'), t];
  const answers = [
    { from: OWN, to: COLLEAGUE.address, body: 'Thursday suits me. Shall we ask Noor?' },
    { from: 'Noor Haddad <noor@harbour.example>', to: OWN, body: 'Count me in.' },
  ];
  // One transaction stores both answers or neither, so the conversation is never left at two
  // messages.
  store.transaction(() =>
    answers.forEach((mail, nth) => {
      const ids = { uid: FIRST_UID + nth, id: `lunch-reply-${nth + 1}@example.org` };
      const answered = nth === 0 ? 'lunch@example.org' : `lunch-reply-${nth}@example.org`;
      // With two answers the first is dated 60 seconds ago and the second 30, so they stand in
      // order and neither lies in the future.
      const date = Date.now() - 30_000 * (answers.length - nth);
      putSampleMail(store, accountId, { ...mail, ...ids, subject: SUBJECT, date, answers: answered, unindexed: true });
    }),
  );
}

/** "Needs your reply" of the first mailbox, drawn anew. */
export async function showWaiting(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  await t.page(({ switchAccount }, id) => switchAccount(id), t.accountId);
  await t.press('[data-state="yours"]');
  // The answers were written straight to the store and not through the page, so the list is read
  // again here.
  await t.page(({ refreshList }) => refreshList());
  await t.until(({ $ }) => $('list').querySelector('[data-action="today"]') && $('list').textContent.includes('Lunch'));
}

/** The card of an answer, once something has come back. */
const cardUnder = async (t: CheckTools, place: string) => {
  // The card appears with a passing "Asking…" in it, so both a missing text and that word mean
  // that the wait goes on.
  await t.until((_page, where) => {
    const words = document.querySelector(`${where} .ai-answer-text`)?.textContent;
    return words && words !== 'Asking…';
  }, place);
  // A card that is not there leaves words undefined and edge 0, so the comparisons of the callers
  // fail instead of throwing.
  return t.page((_page, where) => {
    const card = document.querySelector<HTMLElement>(`${where} .ai-answer`);
    return {
      title: card?.querySelector('h3')?.textContent,
      words: card?.querySelector('.ai-answer-text')?.textContent,
      connects: card?.querySelector<HTMLElement>('[data-action="ai-connect"]')?.offsetHeight !== undefined,
      reports: card?.querySelector('[data-action="ai-report"]') !== null,
      edge: card ? Number.parseFloat(getComputedStyle(card).borderLeftWidth) : 0,
      isUnderHead: card?.previousElementSibling?.classList.contains('read-head') === true,
    };
  }, place);
};

async function checkToday(t: CheckTools): Promise<void> {
  // The label is read before the press, since pressing may redraw the list that holds the button.
  const label = await t.page(({ $ }) => $('list').querySelector('[data-action="today"]')?.textContent);
  await t.press('#list [data-action="today"]');
  const card = await cardUnder(t, '#list');
  t.say(
    label === 'What needs me today?' && card.words === SENTENCE && card.connects && card.edge > 2,
    `${label} says that it needs an account, and leads to one`,
    card.words,
  );
  t.say(!card.reports, '⛔ a refusal is no answer to report');
  await t.photograph('batch6-today.png');
}

async function checkSummary(t: CheckTools): Promise<void> {
  await t.open('Lunch on Thursday');
  const isOffered = await t.until(({ $ }) => $('reader').querySelector('[data-action="summarise"]'));
  t.say(isOffered, 'a conversation of three can be summarised');
  await t.press('#reader [data-action="summarise"]');
  const card = await cardUnder(t, '#reader');
  t.say(
    card.title === 'Summary' && card.words === SENTENCE && card.connects && card.isUnderHead,
    'so does Summarise, in a card above the messages',
    card.words,
  );
  await t.photograph('batch6-summarise.png');

  // Leaves the mail view for the AI view, which is why mail is pressed again at the end:
  // checkDraft starts from there.
  await t.press('#reader [data-action="ai-connect"]');
  const isThere = await t.until(({ $ }) => $('ai').offsetHeight > 0 && $('ai-cta').querySelector('[data-product]'));
  t.say(isThere, 'Connect leads to where an account is connected');
  await t.press('[data-view="mail"]');
}

async function checkDraft(t: CheckTools): Promise<void> {
  await replyToLunch(t);
  const label = await t.page(({ $ }) => ($('c-ai-draft').offsetHeight > 0 ? $('c-ai-draft').textContent.trim() : ''));
  await t.press('#c-ai-draft');
  await t.until(({ $ }) => $('composer-error').querySelector('[data-action="ai-connect"]'));
  const line = await t.page(({ $ }) => ($('composer-error').offsetHeight > 0 ? $('composer-error').textContent : ''));
  // The text of the line takes in its button, so the word Connect follows the sentence after a
  // space.
  t.say(label === 'Draft reply' && line === `${SENTENCE} Connect`, 'and Draft reply, in the composer', line);
  await t.photograph('batch6-draft.png');

  // The reply is closed first, then a composer is opened with no message to answer. The button's
  // height is taken while that composer is open, because once it is closed the height would say
  // nothing about what was offered.
  const isOffered = await t.page(async ({ $, closeComposer, openComposer }) => {
    await closeComposer();
    openComposer();
    const { offsetHeight } = $('c-ai-draft');
    await closeComposer();
    return offsetHeight > 0;
  });
  t.say(!isOffered, '⛔ a new message answers nothing, so none is drafted');
}

export async function replyToLunch(t: CheckTools): Promise<void> {
  await t.page(async ({ items, replyTo }) => {
    // Takes the first row whose subject contains these words, which an answer with "Re:" in front
    // does too. Without such a row nothing is opened, and the wait below finds no composer.
    const row = items.find(({ subject }) => subject.includes('Lunch on Thursday'));
    if (row) await replyTo(row, row.threadId);
  });
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
}
