/*
 * Checks the places where the program meets the desktop: its menu, an email link and, on Windows,
 * what the system allows. It then switches between two mailboxes to see that an undo from one
 * cannot be used in the other. That last part works on real sample mail: it marks a conversation
 * done in the first mailbox, looks around in the second, then returns and reverses the mark
 * itself. The inbox is left as it was found and photographed.
 */
import { app, Menu, Notification } from '../../../shell/index.ts';
import { launchesAtLogin, setBadge } from '../../desktop/os.ts';
import { send } from '../../windows/push.ts';
import { OTHER_OWN, OWN } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

const ELSEWHERE = 'Only in the other mailbox';
const PREFILL = { to: ['pat@friend.example'], cc: [], bcc: [], subject: 'From a link', body: 'Hello.' };

/** What belongs to the desktop, and a mailbox that takes nothing of the last one along. */
export async function native(t: CheckTools): Promise<void> {
  checkMenu(t);
  if (process.platform === 'win32') checkWindows(t);

  // Sent straight to the page, so the composer is tested without the system having to open a link.
  send('vtr:menu-compose', PREFILL);
  await t.until(({ $ }) => $('composer').offsetHeight > 0);
  const to = await t.page(({ $ }) => $('c-to', HTMLTextAreaElement).value);
  t.say(to.includes(PREFILL.to[0] ?? ''), 'an email link opens a message to its address', to);
  await t.press('#composer-close');

  await checkSwitch(t);
}

/** Elsewhere a check run never reaches the desktop, and all of this would hold whatever the program did. */
function checkWindows(t: CheckTools): void {
  // Starting claims nothing: the person is asked.
  t.say(!app.isDefaultProtocolClient('mailto'), '⛔ no email link was claimed');
  t.say(Notification.isSupported(), 'this desktop shows notifications');
  // The second call puts the count back to nothing, so no badge of 3 is left on the taskbar.
  t.say(setBadge(t.window, 3) && setBadge(t.window, 0), 'the taskbar takes a count, and loses it');
  t.say(typeof launchesAtLogin() === 'boolean', 'the system says whether the program starts with it');
}

function checkMenu(t: CheckTools): void {
  const menus = Menu.getApplicationMenu()?.items ?? [];
  // The & marks the letter that opens a menu from the keyboard: &Edit is compared as Edit.
  const labels = menus.map(({ label }) => label.replace('&', ''));
  t.say(labels.includes('Edit'), 'there is a menu', labels.join(', '));
  const view = menus.find(({ label }) => label.includes('View'))?.submenu?.items ?? [];
  const forDevelopers = view.filter(({ role }) => /^(?:reload|toggledevtools)$/i.test(role ?? ''));
  // The comparison with 0 comes first, and the two sides must differ. Packaged with no such
  // entries gives false against true and holds; run from sources with two gives true against false
  // and holds too.
  t.say(
    forDevelopers.length > 0 !== app.isPackaged,
    'only a copy run from its sources has the tools of those who write it',
    forDevelopers.length,
  );
}

async function checkSwitch(t: CheckTools): Promise<void> {
  const rail = await t.page(({ $ }) => $('rail-accounts').querySelectorAll('[data-account]').length);
  t.say(rail === 2, 'the rail has both mailboxes', rail);

  await t.press('[data-state="theirs"]');
  await t.until(({ $ }) => $('list').querySelector('.msg'));
  await t.press('#list .msg');
  await t.until(({ $ }) => $('reader').querySelector('[data-action="done"]'));
  await t.press('#reader [data-action="done"]');
  await t.until(({ $ }) => $('undo').offsetHeight > 0);
  // Taken before the switch, since the page has to forget it then. Its lastDone is needed at the
  // end to reverse what was done.
  const armed = await t.page(({ $, vtrUndoState }) => ({ text: $('undo-text').textContent, ...vtrUndoState() }));
  t.say(armed.lastDone !== null, 'what was done can be undone', armed.text);

  // Waits until the account line shows the address, so that what is read next belongs to the new
  // mailbox.
  const takeInHand = async (address: string): Promise<void> => {
    await t.pressNamed('#rail-accounts [data-account]', address);
    await t.until(({ $ }, wanted) => $('account-line').textContent === wanted, address);
  };
  await takeInHand(OTHER_OWN);
  // Counts whatever the undo state still holds, without naming its fields, so a kind of undo that
  // is added later is covered too.
  const left = await t.page(({ $, vtrUndoState }) => ({
    isShown: $('undo').offsetHeight > 0,
    button: $('undo-btn').textContent,
    held: Object.values(vtrUndoState()).filter((each) => each !== null).length,
  }));
  t.say(
    !left.isShown && left.held === 0 && left.button === 'Undo',
    '⛔ in the next mailbox nothing of the last can be undone',
    left.held,
  );
  await t.press('[data-state="yours"]');
  const isRead = await t.until(({ $ }, subject) => $('list').textContent.includes(subject), ELSEWHERE);
  t.say(isRead, 'its own mail can be read');

  await takeInHand(OWN);
  // The undo bar has forgotten the action by now, so it is reversed by a direct call. One thread,
  // a list or nothing are all taken: 7 becomes [7], [7, 8] stays as it is, and null becomes an
  // empty list that calls nothing.
  await t.page(
    async ({ call, refreshList }, id, threads) => {
      for (const thread of [threads ?? []].flat()) await call(vtr.setDone(id, thread, false));
      await refreshList();
    },
    t.accountId,
    armed.lastDone,
  );
  await t.until(({ $ }) => $('list').querySelector('.msg'));
  await t.photograph('inbox.png');
}
