/*
 * Reads the identity pane of Settings in three passes: what it says about mailboxes, updates and
 * reports, then the server panel of the first mailbox, then sizes and layout. Each pass collects
 * its facts in one page step and judges them outside it. The second pass also presses, opening the
 * server panel and pressing Remove once, so it has to stop before anything is really removed. The
 * look is measured last, after those presses.
 */
import { openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** Every mailbox with its servers, and no sentence that claims more than is known. */
export async function settings(t: CheckTools): Promise<void> {
  await openPane(t, 'identity');
  const seen = await t.page(({ $ }) => ({
    mailboxes: $('set-mailboxes').children.length,
    update: $('set-update').textContent,
    isInstallOffered: !$('set-install').hidden,
    reports: $('set-reports').textContent,
    servers: $('setup').querySelectorAll('#in-host, #in-port, #in-smtp-host, #in-smtp-port, #in-user').length,
  }));
  t.say(seen.mailboxes === 2, 'every mailbox is listed', seen.mailboxes);
  t.say(
    // This run asks the maker nothing.
    /latest version|not signed yet|not been checked/i.test(seen.update),
    'nothing found is no failure',
    seen.update,
  );
  t.say(!seen.isInstallOffered, 'nothing is offered that was not found');
  t.say(/never sent anywhere|No crash reports/.test(seen.reports), 'crash reports stay here', seen.reports);
  // Counts how many of the five boxes named in the selector exist in the form. Whether they can be
  // seen is not part of this.
  t.say(seen.servers === 5, 'a new mailbox can be given its servers and its login', seen.servers);
  await checkServers(t);
  await t.photograph('settings.png');
  await checkLook(t);
}

/**
 * Works on the first mailbox alone, and expects the pane to be open with its server panel still
 * folded.
 */
async function checkServers(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const row = $('set-mailboxes').firstElementChild;
    const panel = row?.querySelector<HTMLElement>('.server-panel');
    const buttons = [...(row?.querySelectorAll<HTMLElement>('.set-row button') ?? [])];
    // Taken before the click. Without a panel this is undefined and not 0, so a missing panel
    // fails the check instead of passing as folded.
    const before = panel?.offsetHeight;
    // Heights and boxes are read in the same step, so the panel has to open and be filled at once,
    // without waiting for anything.
    buttons.find(({ textContent }) => textContent === 'Server settings')?.click();
    const fields = [...(panel?.querySelectorAll('label') ?? [])].map((label) => {
      const box = label.querySelector('input');
      return { label: label.textContent, value: box?.value ?? '', placeholder: box?.placeholder ?? '' };
    });
    return { before, after: panel?.offsetHeight ?? 0, fields, last: buttons.at(-1)?.textContent };
  });
  // Labels are matched by how they begin, since a label's text may go on after the first word.
  const field = (label: string) => seen.fields.find((each) => each.label.startsWith(label));
  t.say(seen.before === 0 && seen.after > 0, 'its servers are folded away until they are asked for');
  t.say(Boolean(field('Incoming')?.value), 'they show what is in use', field('Incoming')?.value);
  const outgoing = field('Outgoing');
  // The box has to be empty while the guess shows as its placeholder, because a placeholder is not
  // part of a box's value.
  t.say(
    outgoing?.value === '' && outgoing.placeholder.includes('worked out'),
    '⛔ a guess never stands in a box, where it would be saved',
    outgoing?.placeholder,
  );
  t.say(field('Login')?.placeholder.includes('@') === true, 'the login is the address unless another is given');

  t.say(seen.last === 'Remove', 'what removes stands last', seen.last);
  // Pressed once and no more. The first press should only change the button's words to ask for a
  // second one.
  await t.press('#set-mailboxes > li:first-child .set-row .btn:last-child');
  // Answered after whatever the press has asked for.
  const asked = await t.page(async ({ $, call }) => ({
    mailboxes: (await call(vtr.mailboxes())).length,
    words: $('set-mailboxes').querySelector('.set-row .btn:last-child')?.textContent ?? '',
  }));
  // The count comes from the mailboxes that the call returns, not from rows on the page, so it
  // shows that nothing was removed behind the list.
  t.say(asked.mailboxes === 2 && asked.words.includes('press again'), '⛔ and one press never does it', asked.words);
}

async function checkLook(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    // A selector that finds nothing gives NaN. Comparisons with NaN are false, so a missing
    // element fails the size check.
    const sizeOf = (selector: string): number => {
      const found = $('pane-identity').querySelector(selector);
      return found ? Number.parseFloat(getComputedStyle(found).fontSize) : Number.NaN;
    };
    const panes = [...document.querySelectorAll<HTMLElement>('.set-pane')];
    return {
      bottom: $('settings').querySelector('.card')?.getBoundingClientRect().bottom ?? Number.NaN,
      room: innerHeight,
      heading: sizeOf('h3'),
      fine: sizeOf('.fine'),
      panes: panes.length,
      drawn: panes.filter(({ offsetHeight }) => offsetHeight > 0).length,
      tabs: $('settings-tabs').children.length,
    };
  });
  t.say(seen.bottom <= seen.room, 'the card fits into the window', `${Math.round(seen.bottom)} of ${seen.room}px`);
  t.say(seen.fine <= 14 && seen.heading <= 16, 'its words are no larger than those around it');
  // As many tabs as panes, and just one pane with any height, so the others have to be hidden and
  // not merely scrolled away.
  t.say(seen.tabs === seen.panes && seen.drawn === 1, 'one subject at a time', `${seen.drawn} of ${seen.panes}`);
}
