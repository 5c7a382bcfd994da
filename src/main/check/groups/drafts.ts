/*
 * Follows one draft through its life: typed, closed, listed, reopened, lengthened, thrown away and
 * brought back. The page is driven as a person would drive it, while the store is read directly in
 * the main process to learn what was really kept. The order matters, because the draft written by
 * `checkSavedWhileTyping` is the one that the later steps list, open and discard. `checkDone`
 * stands between them and uses a message from the list instead, which it puts back before it ends.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';

const SUBJECT = 'Half a thought';
const WORDS = 'It begins like this';

/** What is half-written is never lost by leaving it, and never kept by accident. */
export async function drafts(t: CheckTools): Promise<void> {
  await checkUntouched(t);
  await checkSavedWhileTyping(t);
  await checkList(t);
  await checkDone(t);
  await checkReopening(t);
  await checkDiscard(t);
}

/**
 * Asks the store afresh on each call, so these three helpers can be polled by `t.soon` and show
 * the present state.
 */
const kept = (t: CheckTools) => built('store').drafts({ accountId: t.accountId });
/**
 * Picking by subject keeps any other draft of this account out of the counts.
 */
const mine = (t: CheckTools) => kept(t).filter(({ subject }) => subject === SUBJECT);
const holdsWords = (t: CheckTools): boolean => mine(t).some(({ snippet }) => snippet.includes(WORDS));

async function checkUntouched(t: CheckTools): Promise<void> {
  // The count is compared with what was there before, so drafts that already exist do no harm.
  const before = kept(t).length;
  // At once: the composer has not even been told where its draft will lie.
  await t.page(({ $ }) => {
    $('btn-write').click();
    $('composer-close').click();
  });
  // Something that should not happen cannot be waited for. The pause gives a late save time to
  // show itself before the count is taken again.
  await pause(400);
  t.say(kept(t).length === before, 'a message that nobody wrote in leaves nothing behind', kept(t).length);
}

async function checkSavedWhileTyping(t: CheckTools): Promise<void> {
  // A value set from a script fires no `input` event, so the event is dispatched by hand to let
  // the page notice the typing.
  await t.page(({ $ }, subject) => {
    $('btn-write').click();
    $('c-subject', HTMLInputElement).value = subject;
    $('c-subject').dispatchEvent(new Event('input', { bubbles: true }));
  }, SUBJECT);
  // What is saved with the subject would tell nothing of the words.
  await t.soon(() => mine(t).length > 0);
  await t.page(({ $ }, words) => {
    $('c-body').textContent = words;
    $('c-body').dispatchEvent(new Event('input', { bubbles: true }));
  }, WORDS);
  t.say(await t.soon(() => holdsWords(t)), '⛔ words are saved while they are typed', mine(t)[0]?.snippet);
  t.key('Escape');
  t.say(await t.until(({ $ }) => $('composer').offsetHeight === 0), 'Escape closes the composer');
  // The words were already in the store before Escape, so looking at once would prove little. The
  // pause lets a removal or an overwrite set off by closing come through first.
  await pause(300);
  t.say(holdsWords(t), '⛔ and keeps its words');
}

async function checkList(t: CheckTools): Promise<void> {
  await openDrafts(t);
  // Title, rows and count are read in one call, so they describe the same moment. A blank count
  // becomes 0 and fails as soon as a row is listed.
  const drafts = await t.page(({ $ }, subject) => {
    const rows = [...$('list').querySelectorAll('.msg')];
    return {
      title: $('view-title').textContent,
      isListed: rows.some(({ textContent }) => textContent.includes(subject)),
      rows: rows.length,
      count: Number($('n-drafts').textContent),
      isEmptyShown: $('list-empty').offsetHeight > 0,
    };
  }, SUBJECT);
  t.say(drafts.title === 'Drafts' && drafts.isListed, 'it lists what was half-written', `${drafts.rows} rows`);
  t.say(
    drafts.count === drafts.rows && !drafts.isEmptyShown,
    'and the rail counts what it lists',
    `${drafts.count} counted, ${drafts.rows} listed`,
  );
}

async function checkDone(t: CheckTools): Promise<void> {
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => $('list').querySelector('.msg[data-index]'));
  // The subject is remembered because the rest of this step follows that message: out of the list,
  // into Recently done, and back again.
  const subject = await t.page(({ $ }) => $('list').querySelector('.msg-subj')?.textContent ?? '');
  await t.press('#list .msg [data-act="done"]');
  // The next list is opened only after the row has gone from this one.
  await t.until(({ $ }, words) => !$('list').textContent.includes(words), subject);
  await t.press('[data-local="done"]');
  await t.until(({ $ }) => $('view-title').textContent === 'Recently done');
  // The title is blanked unless the rail's entry is visible, so one comparison covers both. The
  // subjects are joined and compared whole, so a second row in the list would fail the check too.
  const done = await t.page(({ $ }) => ({
    title: $('rail-done').offsetHeight > 0 ? $('view-title').textContent : '',
    subjects: [...$('list').querySelectorAll('.msg-subj')].map(({ textContent }) => textContent).join(),
  }));
  t.say(
    done.title === 'Recently done' && done.subjects === subject,
    'Recently done has a list of its own',
    done.subjects,
  );
  await t.press('#list [data-action="undo-done"]');
  const isEmpty = await t.until(({ $ }) => $('list-empty').offsetHeight > 0);
  const words = await t.page(({ $ }) => $('list-empty').textContent);
  t.say(isEmpty && /put back/i.test(words), 'an empty list says what would fill it', words);
  await t.press('[data-state="yours"]');
  // Ending with the message back in its list leaves the mailbox as this step found it.
  const isBack = await t.until(({ $ }, wanted) => $('list').textContent.includes(wanted), subject);
  t.say(isBack, 'what was done can be put back from there', subject);
}

async function openDrafts(t: CheckTools): Promise<void> {
  await t.press('[data-local="drafts"]');
  // The title alone is not enough, since rows are needed by whoever calls this. It also means that
  // at least one draft has to exist beforehand.
  await t.until(({ $ }) => $('view-title').textContent === 'Drafts' && $('list').querySelector('.msg[data-id]'));
}

/** Opens the draft from the list that is on screen. */
async function openMine(t: CheckTools): Promise<void> {
  // The draft is found by its subject anywhere in the row's text. A missing row throws, because
  // without it there is nothing for the following steps to work on.
  await t.page(({ $ }, subject) => {
    const row = [...$('list').querySelectorAll<HTMLElement>('.msg')].find((each) => each.textContent.includes(subject));
    if (!row) throw new Error('The draft is not in the list.');
    row.click();
  }, SUBJECT);
  // A visible composer could still hold earlier contents, so the wait is for the subject to be
  // filled in.
  await t.until(({ $ }, subject) => $('c-subject', HTMLInputElement).value === subject, SUBJECT);
}

async function checkReopening(t: CheckTools): Promise<void> {
  await openDrafts(t);
  await openMine(t);
  const seen = await t.page(({ $ }) => ({
    subject: $('composer').offsetHeight > 0 ? $('c-subject', HTMLInputElement).value : '',
    body: $('c-body').textContent,
  }));
  t.say(seen.subject === SUBJECT, 'a draft opens again', seen.subject);
  t.say(seen.body.includes(WORDS), '⛔ with its words', seen.body.slice(0, 40));
  await t.photograph('drafts.png');

  // The longer text still contains `WORDS`, which is why `holdsWords` goes on being true for this
  // draft and can be used again after the discard.
  const longer = `${WORDS} and goes on`;
  await t.page(({ $ }, words) => {
    $('c-body').textContent = words;
    $('c-body').dispatchEvent(new Event('input', { bubbles: true }));
  }, longer);
  await t.press('#composer-close');
  // Looking for `WORDS` would succeed on the earlier save. Waiting for "It begins like this and
  // goes on" proves that the new text arrived, and only then does a count of one show that it
  // replaced the old draft instead of adding another.
  const isWritten = await t.soon(() => mine(t).some(({ snippet }) => snippet.includes(longer)));
  t.say(isWritten && mine(t).length === 1, '⛔ it stays one draft, however often it is opened', mine(t).length);
}

async function checkDiscard(t: CheckTools): Promise<void> {
  await openDrafts(t);
  await openMine(t);
  await t.press('#composer-discard');
  // Read between the two presses: the composer must still be open, with its button now worded as a
  // warning.
  const asked = await t.page(({ $ }) => ({
    isOpen: $('composer').offsetHeight > 0,
    button: $('composer-discard').textContent,
    note: $('composer-note').textContent,
  }));
  t.say(asked.isOpen && /throw/i.test(asked.button), 'Discard says first what it will do', asked.note);
  // The store is asked as well, since the page could say one thing while the draft was already
  // gone.
  t.say(mine(t).length === 1, '⛔ and has done nothing yet');

  await t.press('#composer-discard');
  t.say(await t.soon(() => mine(t).length === 0), 'the second press throws it away');
  t.say(await t.until(({ $ }) => $('draft-undo').offsetHeight > 0), 'and it can still be put back');
  await t.press('#draft-undo');
  // A row with the right subject would not be enough here, so the restored draft is looked up by
  // its words.
  t.say(await t.soon(() => holdsWords(t)), '⛔ with its words');
}
