/*
 * Replaces the three AI requests with fixed answers and the opening of web pages with a list, then
 * reports an answer by each way there is. The summary goes to a maker's form by way of the
 * clipboard and to the program's own address by a message, and the drafted reply goes to a maker
 * by mail. The conversation opened at the start stays in the reader with its report row, which
 * both reports of the summary press. The outbox and drafts tables show what became of the
 * messages.
 */
import { clipboard, shell } from '../../../shell/index.ts';
import { mailai } from '../../ai/requests.ts';
import { built } from '../../frame.ts';
import { type CheckTools, replaced, withClipboard } from '../tools.ts';
import { aiAsksToConnect, replyToLunch, showWaiting } from './ai-asks-to-connect.ts';

const SUMMARY = 'Maya can make Thursday at one. Noor will book the table.';
const DRAFT = 'Thursday at one works for me.';
const KEPT = 'Something of the person’s own';
/**
 * Has to agree with the model and provider of the `summarise` answer below; change them together.
 */
const WROTE_SUMMARY = 'Written by: claude-sonnet-5-5, made by Anthropic';

/**
 * Three answers with three different makers, so a report that took its maker from the wrong answer
 * would show it.
 */
const ANSWERS = {
  summarise: { text: SUMMARY, hidden: 2, model: 'claude-sonnet-5-5', provider: 'anthropic' },
  today: { text: 'Noor is waiting on lunch.', hidden: 1, model: 'gpt-6.1-terra', provider: 'openai' },
  draft: { text: DRAFT, hidden: 1, model: 'grok-4.3', provider: 'xai' },
};

/** An answer can be reported to us and to whoever made the model that wrote it. Nothing is sent by itself. */
export async function reportingAnswers(t: CheckTools): Promise<void> {
  // Addresses land here instead of in a browser, and the report on the page is later checked
  // against the whole list.
  const opened: string[] = [];
  using _answers = replaced(mailai, {
    summarise: async () => ({ ok: true, ...ANSWERS.summarise }),
    today: async () => ({ ok: true, ...ANSWERS.today }),
    draft: async () => ({ ok: true, ...ANSWERS.draft }),
  });
  using _browser = replaced(shell, { openExternal: async (address) => void opened.push(address) });
  await showWaiting(t);
  await t.open('Lunch on Thursday');
  await checkChoices(t);
  // Two layers with different tasks. The outer one gives back what the clipboard held before the
  // group began; the inner one is under test, and must restore the text written between them.
  await withClipboard(async () => {
    await clipboard.writeText(KEPT);
    await withClipboard(() => checkReportOnPage(t, opened));
    const now = await clipboard.readText();
    // Just the length is passed on for printing, as the clipboard might hold something else if the
    // check fails.
    t.say(now === KEPT, 'what the person had copied before is put back', now.length);
  });
  await checkReportToUs(t);
  await checkToday(t);
  await checkReportByMail(t);
}
reportingAnswers.after = [aiAsksToConnect];

/**
 * Asks for the summary, opens its report row and reads the card in one visit. It leaves the row
 * open, and the two reports of the summary press its buttons.
 */
async function checkChoices(t: CheckTools): Promise<void> {
  await t.until(({ $ }) => $('reader').querySelector('[data-action="summarise"]'));
  await t.press('#reader [data-action="summarise"]');
  await t.until(({ $ }) => $('reader').querySelector('[data-action="ai-report"]'));
  await t.press('#reader [data-action="ai-report"]');
  const seen = await t.page(({ $ }) => {
    const card = $('reader').querySelector('.ai-answer');
    const row = card?.querySelector('.ai-report');
    // Colours are gathered in a set, so a size of 1 means that the choices and the buttons in the
    // card's head all look alike. Finding no buttons gives 0 and fails.
    const colourOf = (button: Element) => getComputedStyle(button).backgroundColor;
    // The first button is the one that was pressed. It stays in the row but must have no height;
    // if it can still be seen, `asked` becomes false and the comparison with its label fails.
    const [asked, ...choices] = [...(row?.querySelectorAll<HTMLElement>('button') ?? [])];
    const who = row?.querySelector('p');
    return {
      answer: card?.querySelector('.ai-answer-text')?.textContent,
      asked: asked?.offsetHeight === 0 && asked.textContent,
      choices: choices.map(({ textContent }) => textContent).join(),
      who: who?.textContent,
      hasOwnLine: who && row ? Math.abs(who.offsetWidth - row.clientWidth) <= 2 : false,
      areQuiet: new Set([...choices, ...(card?.querySelectorAll('.card-head button') ?? [])].map(colourOf)).size === 1,
    };
  });
  t.say(seen.answer === SUMMARY, 'a summary stands in the conversation', seen.answer);
  t.say(
    seen.asked === 'Report this answer' && seen.choices === 'Tell Veltrane,Tell Anthropic',
    'it can be reported to us and to its maker',
    seen.choices,
  );
  t.say(seen.who === 'Written by claude-sonnet-5-5, made by Anthropic.', 'who wrote it is said', seen.who);
  t.say(seen.hasOwnLine && seen.areQuiet, 'on a line of its own, under two quiet buttons');
  await t.photograph('batch14-report.png');
}

async function checkReportOnPage(t: CheckTools, opened: string[]): Promise<void> {
  await t.press('#reader [data-action="ai-report-them"]');
  const isSaid = await t.until(
    ({ $ }) => $('sync-line').textContent === 'The report is copied. Paste it into their form.',
  );
  // The address comes from the page's own table, so the check follows when it changes there.
  const form = await t.page(({ AI_COMPANIES }) => {
    const { anthropic } = AI_COMPANIES;
    return anthropic && 'page' in anthropic ? anthropic.page : '';
  });
  // The list is joined with commas, so a second opened address would make the text longer than the
  // form's and fail.
  t.say(isSaid && opened.join() === form, 'their own form is opened, and only that', opened.join());
  const copied = await clipboard.readText();
  // Matches the heading on a line of its own, with the day and the minute in UTC left open. The
  // check after it wants the answer right below and the maker's line as the very end.
  const isWhole = /^--- The answer \(Summary, \d{4}-\d\d-\d\d \d\d:\d\d UTC\) ---$/m.test(copied);
  t.say(
    isWhole && copied.endsWith(`---\n${SUMMARY}\n\n${WROTE_SUMMARY}`),
    'the report is copied for it',
    copied.split('\n').at(-1),
  );
}

/** What the composer holds, once it is open for a report. */
async function report(t: CheckTools): Promise<{ to: string; subject: string; body: string; note: string }> {
  // Waiting for the subject and not just for an open composer matters when a reply is already open
  // there: its fields would be read before the report has taken their place.
  await t.until(({ $ }) => $('c-subject', HTMLInputElement).value.startsWith('Report'));
  return t.page(({ $ }) => ({
    to: $('c-to', HTMLTextAreaElement).value,
    subject: $('c-subject', HTMLInputElement).value,
    body: $('c-body').textContent,
    note: $('composer-note').offsetHeight > 0 ? $('composer-note').textContent.trim() : '',
  }));
}

async function checkReportToUs(t: CheckTools): Promise<void> {
  // A prepared statement that counts anew at each `get`; `pluck` makes it return the bare number,
  // so before and after can be compared with `===`.
  const queued = built('store').sql('SELECT count(*) FROM outbox').pluck();
  const before = queued.get();
  await t.press('#reader [data-action="ai-report-us"]');
  const { to, subject, body } = await report(t);
  const us = await t.page(({ AI_REPORT_TO }) => AI_REPORT_TO);
  t.say(to === us && subject === 'Report: an AI answer in Mail', 'a report to us is a message to write', to);
  const isPrepared =
    body.startsWith('What was wrong with it:') && body.includes(SUMMARY) && body.includes(WROTE_SUMMARY);
  t.say(isPrepared, 'it holds the answer, and room for what was wrong', `${body.length} characters`);
  t.say(queued.get() === before, '⛔ and it is not sent');
  await t.photograph('batch14-report-message.png');
  // Closes the report, so that the later reply starts from a composer that is not in use.
  await t.page(({ closeComposer }) => closeComposer());
}

/**
 * Everything is looked for inside the list, because the reader still holds a report row for the
 * summary with the same actions.
 */
async function checkToday(t: CheckTools): Promise<void> {
  await t.press('#list [data-action="today"]');
  await t.until(({ $ }) => $('list').querySelector('[data-action="ai-report"]'));
  await t.press('#list [data-action="ai-report"]');
  const them = await t.page(({ $ }) => $('list').querySelector('[data-action="ai-report-them"]')?.textContent);
  t.say(them === 'Tell OpenAI', 'each answer names the maker of its own model', them);
  await t.press('#list .ai-answer .card-head button');
}

/**
 * Drafts a reply, reports the draft to a maker that has a mail address, and then looks for the
 * reply in the store. The report takes over the composer that held the reply, so the reply must
 * have been kept first.
 */
async function checkReportByMail(t: CheckTools): Promise<void> {
  await replyToLunch(t);
  await t.press('#c-ai-draft');
  await t.until(({ $ }) => $('composer-error').querySelector('[data-action="ai-report"]'));
  const line = await t.page(({ $ }) => $('composer-error').textContent);
  t.say(line.includes('Drafted. Read it before you send.'), 'a drafted reply is to be read first', line);
  await t.press('#composer-error [data-action="ai-report"]');
  // Read before the press, since the row is gone from sight once the report fills the composer.
  const them = await t.page(
    ({ $ }) => $('composer-error').querySelector('[data-action="ai-report-them"]')?.textContent,
  );
  await t.press('#composer-error [data-action="ai-report-them"]');
  const { to, note } = await report(t);
  const address = await t.page(({ AI_COMPANIES }) => {
    const { xai } = AI_COMPANIES;
    return xai && 'address' in xai ? xai.address : '';
  });
  t.say(them === 'Tell xAI' && to === address, 'a maker without a form is written to', `${them}: ${to}`);
  const isQuiet = await t.page(({ $ }) => $('composer-error').offsetHeight === 0);
  t.say(note === 'Your reply is kept in Drafts.' && isQuiet, 'and the reply is said to be in Drafts', note);
  // The report quotes the drafted words too, so a search for them alone could find the report's
  // own draft. Leaving out drafts addressed to the maker makes sure that it is the reply that was
  // found.
  const kept = built('store')
    .sql(
      "SELECT count(*) FROM drafts WHERE account_id = ? AND state = 'open' AND body_text LIKE ? AND to_addrs NOT LIKE ?",
    )
    .pluck()
    .get(t.accountId, `%${DRAFT}%`, `%${to}%`);
  // One or more will do, as the count is of all open drafts of the account with these words.
  t.say(Number(kept) >= 1, '⭐ where it is', kept);
  await t.photograph('batch14-report-draft.png');
  await t.page(({ closeComposer }) => closeComposer());
}
