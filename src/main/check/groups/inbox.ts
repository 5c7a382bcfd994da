import { once } from 'node:events';
import { built } from '../../frame.ts';
import { seedForUiSmoke } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

/** The first look at a mailbox with mail in it: sorted by whose move it is, and each row ready to be dealt with. */
export async function inbox(t: CheckTools): Promise<void> {
  const mailbox = built('mailbox');
  seedForUiSmoke(built('store'), mailbox);
  // The list remembers its order and filters, and every check that counts rows depends on them.
  mailbox.setPref('list-sort', 'new');
  mailbox.setPref('list-filters', '');
  t.window.webContents.reload();
  await once(t.window.webContents, 'did-finish-load');
  await t.until(({ $ }) => $('n-none').textContent !== '' && $('list').querySelector('.msg'));

  await checkList(t);
  await checkPicking(t);
  await checkRowActions(t);
  await checkKeysCard(t);
  await checkUnsubscribe(t);
}

async function checkList(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const list = $('list');
    return {
      isSetupShown: $('setup').offsetHeight > 0,
      courts: [...$('folder-list').querySelectorAll<HTMLElement>('[data-state]')].filter(
        ({ offsetHeight }) => offsetHeight > 0,
      ).length,
      isDraftsOffered: $('rail-drafts').offsetHeight > 0 && $('n-drafts').textContent === '',
      chosen: $('folder-list').querySelector('[data-state].on .rail-label')?.textContent,
      title: $('view-title').textContent,
      rows: list.querySelectorAll('.msg').length,
      stars: list.querySelectorAll('.msg .msg-star').length,
      picks: list.querySelectorAll('.msg .msg-pick').length,
      isBulkShown: $('bulk').offsetHeight > 0,
      counts: ['n-yours', 'n-theirs', 'n-none'].map((id) => $(id).textContent).join(' '),
      first: list.querySelector('.msg-subj')?.textContent,
    };
  });
  t.say(!seen.isSetupShown, 'a mailbox that is set up opens on its mail');
  t.say(seen.courts === 5, 'all five lists stand in the rail', seen.courts);
  t.say(seen.isDraftsOffered, 'Drafts is in the rail while there are none');
  t.say(seen.title === seen.chosen, 'the list says what it shows', seen.title);
  t.say(
    seen.rows > 0 && seen.stars === seen.rows && seen.picks === seen.rows,
    'every row can be starred and picked',
    `${seen.stars} stars, ${seen.picks} picks, ${seen.rows} rows`,
  );
  t.say(!seen.isBulkShown, 'nothing is picked, so nothing is offered for picks');
  t.say(seen.counts === '3 1 1', '⭐ mail is sorted by whose move it is', seen.counts);
  const [count] = seen.counts.split(' ');
  t.say(seen.rows === Number(count), 'the open list shows what its count says', `${seen.rows} of ${count}`);
  t.say(seen.first === 'Lunch on Thursday?', 'the newest comes first', seen.first);
}

async function checkPicking(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    $('list').querySelector<HTMLElement>('.msg-pick')?.click();
    return {
      said: $('bulk').offsetHeight > 0 ? $('bulk-n').textContent : '',
      // The row is marked before its conversation is there.
      isOpened: $('list').querySelector('.msg[aria-current]') !== null,
    };
  });
  t.say(seen.said === '1 conversation', 'picking a row counts it', seen.said);
  t.say(!seen.isOpened, '⛔ picking is not opening');
  await t.press('[data-bulk="clear"]');
}

async function checkRowActions(t: CheckTools): Promise<void> {
  await t.page(({ $ }) => $('list').querySelectorAll<HTMLElement>('.msg')[1]?.focus());
  t.key('Up');
  // They fade in.
  await t.until(({ $ }) => {
    const strip = $('list').querySelector('.msg .msg-acts');
    return strip && getComputedStyle(strip).opacity === '1';
  });
  const seen = await t.page(({ $ }) => {
    const row = $('list').querySelector('.msg');
    const strip = row?.querySelector('.msg-acts');
    if (!row || !strip) return null;
    const [inner, outer, { opacity, pointerEvents }] = [
      strip.getBoundingClientRect(),
      row.getBoundingClientRect(),
      getComputedStyle(strip),
    ];
    return {
      acts: [...strip.querySelectorAll<HTMLElement>('button')].map(({ dataset }) => dataset.act).join(' '),
      isOffered: opacity === '1' && pointerEvents !== 'none',
      isInside:
        inner.left >= outer.left &&
        inner.right <= outer.right &&
        inner.top >= outer.top &&
        inner.bottom <= outer.bottom,
    };
  });
  t.say(seen?.acts === 'done later delete', 'a row offers Done, Later today and Delete', seen?.acts);
  t.say(seen?.isOffered === true, 'they appear for the keyboard too');
  t.say(seen?.isInside === true, 'they lie within the row');
  await t.photograph('row-actions.png');
}

async function checkKeysCard(t: CheckTools): Promise<void> {
  t.key('Shift+?');
  await t.until(({ $ }) => $('keys-card').offsetHeight > 0);
  const seen = await t.page(({ $ }) => {
    const card = $('keys-card').querySelector('.card');
    const { width = 0, right = 0, bottom = 0 } = card?.getBoundingClientRect() ?? {};
    return {
      isOpen: $('keys-card').offsetHeight > 0,
      groups: $('keys-list').querySelectorAll('section').length,
      keys: $('keys-list').querySelectorAll('kbd').length,
      fits: width > 0 && right <= innerWidth && bottom <= innerHeight,
      isWhole: card !== null && card.scrollWidth <= card.clientWidth,
    };
  });
  t.say(seen.isOpen, '"?" opens the keyboard card');
  t.say(seen.groups === 3 && seen.keys >= 20, 'it shows the keys', `${seen.groups} groups, ${seen.keys} keys`);
  t.say(seen.fits && seen.isWhole, 'it fits the window, and its keys fit the card');
  await t.photograph('keys-card.png');
  t.key('Escape');
  await t.until(({ $ }) => $('keys-card').offsetHeight === 0);
  await t.page(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
}

async function checkUnsubscribe(t: CheckTools): Promise<void> {
  await t.press('[data-state="none"]');
  await t.until(({ $ }) => $('list').textContent.includes('Shop'));
  await t.open('Shop');
  const isOffered = await t.until(({ $ }) => $('reader').querySelector('[data-action="unsubscribe"]'));
  t.say(isOffered, 'a newsletter offers a way out beside its sender');
  if (isOffered) await t.press('#reader [data-action="unsubscribe"]');
  const seen = await t.page(({ $ }) => ({
    isOpen: $('leave-card').offsetHeight > 0,
    button: $('leave-go').textContent.trim(),
    words: ['leave-title', 'leave-how'].map((id) => $(id).textContent).join(' '),
  }));
  t.say(
    seen.isOpen && seen.button === 'Open their page',
    'the card says how it will leave, before it does',
    `${seen.words} [${seen.button}]`,
  );
  await t.photograph('unsubscribe-card.png');
  await t.press('#leave-cancel');
  await t.press('[data-state="yours"]');
  await t.until(({ $ }) => /statement/i.test($('list').textContent));
}
