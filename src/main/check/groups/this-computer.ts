/*
 * Checks the settings pane for this computer, then the offer to search the mail server and the
 * muting of a conversation. `checkSpace` opens the pane that `checkPace` and `checkSetupFile` go
 * on using, and `closeCard` has to come before the two steps that press things in the mail view.
 * What the page says is held against the state of the main process: rows in the store, a
 * preference, the sync timer. The steps put back the interval, the search field and the muted
 * conversation, so later checks find them as they were.
 */
import { built, frame } from '../../frame.ts';
import { closeCard, fill, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/**
 * The list, the opening of the message and the query in the store all go by this subject.
 */
const LUNCH = 'Lunch on Thursday?';

/** What this computer keeps, when it looks for mail, and what it does without asking the mail server. */
export async function thisComputer(t: CheckTools): Promise<void> {
  await checkSpace(t);
  await checkPace(t);
  await checkSetupFile(t);
  await closeCard(t);
  await checkServerSearch(t);
  await checkMute(t);
}

async function checkSpace(t: CheckTools): Promise<void> {
  await openPane(t, 'computer');
  // The list of the biggest messages comes after the pane is open, so the numbers are read once it
  // has a row.
  await t.until(({ $ }) => $('space-biggest').querySelector('li'));
  // The labels of a row's buttons are joined with commas, so a row with a second button reads
  // "Open,…" and no longer equals "Open".
  const seen = await t.page(({ $ }) => ({
    entry: document.querySelector('#settings [aria-selected="true"]')?.textContent.trim(),
    total: $('space-total').textContent,
    mailboxes: $('space-mailboxes').children.length,
    buttons: [...$('space-biggest').querySelectorAll('li')].map((row) =>
      [...row.querySelectorAll('button')].map(({ textContent }) => textContent).join(),
    ),
    pace: $('check-minutes', HTMLSelectElement).value,
    setup: ['setup-save', 'setup-bring'].filter((id) => $(id).offsetHeight > 0).length,
  }));
  // A message that lies in two folders is stored once.
  const { count } = built('store').sql('SELECT COUNT(*) AS count FROM blobs').get() as { count: number };
  // The size is left open as two words, an amount and its unit, while the count must be the
  // store's own. With 40 blobs, "Mail is using 12 MB on this computer, for 40 emails." matches.
  const isCounted = new RegExp(`^Mail is using \\S+ \\S+ on this computer, for ${count} emails?\\.$`).test(seen.total);
  const isComplete = seen.mailboxes === built('mailbox').list().length;
  const isHere = seen.entry === 'This computer';
  t.say(isHere && isCounted && isComplete, 'Settings say what the mail of each mailbox takes', seen.total);
  // `every` is true of an empty list, so the length is asked for first.
  const onlyOpen = seen.buttons.length > 0 && seen.buttons.every((label) => label === 'Open');
  t.say(onlyOpen, '⛔ the biggest messages are offered for reading, never for deleting', seen.buttons.join(' '));
  t.say(seen.pace === '10', 'mail is looked for every ten minutes', seen.pace);
  t.say(seen.setup === 2, 'the settings can be taken to a new computer', seen.setup);
  await t.photograph('batch9-this-computer.png');
}

async function checkPace(t: CheckTools): Promise<void> {
  // Empties the note before choosing. Otherwise the words from the previous choice would end the
  // wait at once and be returned as the answer to this one.
  const choose = async (minutes: string): Promise<string> => {
    await t.page(({ $ }) => $('check-note').replaceChildren());
    await fill(t, '#check-minutes', minutes);
    await t.until(({ $ }) => $('check-note').textContent);
    return t.page(({ $ }) => $('check-note').textContent);
  };
  // Asks again at each call, because the preference changes between the two choices. It is kept as
  // text, hence '0' and '10'.
  const kept = (): unknown => built('mailbox').pref('sync_minutes');
  const said = await choose('0');
  // Both halves count: the running timer has to be gone, and the choice has to be stored.
  const isStopped = frame.syncTimer === null && kept() === '0';
  t.say(isStopped && said === 'Mail looks for new mail only when you press Get mail.', 'it can be left to them', said);
  // Returns to the ten minutes that `checkSpace` found.
  const again = await choose('10');
  t.say(frame.syncTimer !== null && kept() === '10', 'and begins again at once', again);
}

async function checkSetupFile(t: CheckTools): Promise<void> {
  await t.press('#setup-save');
  await t.until(({ $ }) => $('setup-note').offsetHeight > 0);
  const said = await t.page(({ $ }) => $('setup-note').textContent);
  t.say(said === 'Nothing is saved while a check runs behind the screen.', '⛔ no file box opens unseen', said);
}

async function checkServerSearch(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  // Setting `value` from a script fires no input event, so the list is refreshed by hand and
  // waited for.
  const search = (words: string): Promise<void> =>
    t.page(async ({ $, refreshList }, typed) => {
      $('q', HTMLInputElement).value = typed;
      await refreshList();
    }, words);
  // A hidden line reads as an empty string and a disabled button as "locked", so one comparison of
  // labels also tells whether the button can be pressed.
  const line = () =>
    t.page(({ $ }) => {
      const found = $('list').querySelector<HTMLElement>('.server-search');
      const button = found?.querySelector('button');
      return {
        words: found?.offsetHeight ? found.querySelector('span')?.textContent : '',
        button: button?.disabled ? 'locked' : button?.textContent,
      };
    });
  await search('quarterly');
  const before = await line();
  const isOffered = before.words === 'Older mail stays on your server.' && before.button === 'Search your server too';
  t.say(isOffered, 'a search offers the mail server too', before.words);
  await t.press('#list .server-search button');
  // A line that has vanished ends this wait too, since `undefined` is negated to true. The words
  // are then missing and the check below fails.
  await t.until(({ $ }) => !$('list').querySelector('.server-search span')?.textContent.startsWith('Searching'));
  const after = await line();
  // The same label as before means that the button is there and enabled again, for a disabled one
  // would read "locked".
  const isTold = /password/.test(after.words ?? '') && after.button === before.button;
  t.say(isTold, '⛔ a server that cannot be asked is said so, and can be tried again', after.words);
  await t.photograph('batch9-search-server.png');
  await search('');
}

async function checkMute(t: CheckTools): Promise<void> {
  const [mailbox, store, { accountId }] = [built('mailbox'), built('store'), t];
  await t.press('[data-state="yours"]');
  await t.until(({ $ }, words) => $('list').textContent.includes(words), LUNCH);
  await t.open(LUNCH);
  // The thread is taken from the open message, and the mute is later looked up and lifted by it.
  // With nothing open it is an empty string.
  const thread = await t.page(({ vtrOpenRef }) => vtrOpenRef()?.threadId ?? '');
  await t.press('#reader [data-action="more"]');
  // It is told a moment later whether the conversation is muted already.
  await t.until(() => document.querySelector('[data-action="mute"]')?.textContent.trim() === 'Mute');
  const label = await t.page(
    () => document.querySelector<HTMLElement>('[data-action="mute"]:not([hidden])')?.textContent.trim() ?? '',
  );
  t.say(label === 'Mute', 'a conversation can be muted from its menu', label);
  await t.photograph('batch9-mute.png');
  await t.press('[data-action="mute"]');
  await t.until(({ $ }) => $('sync-line').textContent.startsWith('Muted'));
  const said = await t.page(({ $ }) => $('sync-line').textContent);
  // The leading `%` also catches replies, such as "Re: Lunch on Thursday?". Counting rows without
  // `done_at` gives what is still open, so 0 means that the whole conversation is done.
  const left = store
    .sql('SELECT COUNT(*) AS count FROM messages WHERE account_id = ? AND subject LIKE ? AND done_at IS NULL')
    .get(accountId, `%${LUNCH}`) as { count: number };
  t.say(said === 'Muted. New replies go straight to Done.', 'it says what that means', said);
  t.say(mailbox.isMuted(accountId, thread) && left.count === 0, 'it is kept, and the conversation is done with');
  // Both effects of the mute are undone straight in the main process, which is why the page is
  // told to refresh its list afterwards.
  mailbox.setMuted(accountId, thread, false);
  store.setDone({ accountId, threadId: thread, done: false });
  await t.page(({ refreshList }) => refreshList());
}
