/*
 * Tries the tools above the list: the written hints for searching, the order, the filters and the
 * layout of the head. Names and counts are read from the rows as drawn, after a refresh has been
 * awaited, so a verdict is about what can be seen. The checks share one list: checkFilters sets
 * marks on its first rows, and those stay. Filters also stay pressed from one call to the next,
 * until a call without any takes them off.
 */
import type { CheckTools } from '../tools.ts';

/** Sorting loses nothing, and filters leave exactly what they name. */
export async function sorting(t: CheckTools): Promise<void> {
  await checkOperators(t);
  await checkOrder(t);
  await checkFilters(t);
  await checkNothingLeft(t);
  await checkHead(t);
  // With no names given this takes all filters off, so that the list is whole for what comes next.
  await press(t);
}

async function checkOperators(t: CheckTools): Promise<void> {
  await t.press('#q-help');
  // The hints are filled in after the press, so the first operator is waited for before they are
  // read.
  await t.until(({ $ }) => $('q-hints').querySelector('code'));
  const seen = await t.page(({ $ }) => {
    const hints = $('q-hints');
    const words = [...hints.querySelectorAll('code')];
    return {
      isShown: hints.offsetHeight > 0,
      operators: words.map(({ textContent }) => textContent),
      cutOff: words.filter((each) => each.scrollWidth > each.clientWidth + 1 && each.clientWidth > 0).length,
      box: $('q').offsetWidth,
      isOverList: hints.getBoundingClientRect().bottom > $('list').getBoundingClientRect().top + 1,
    };
  });
  const { operators } = seen;
  t.say(
    seen.isShown && operators.length >= 6 && operators.some((each) => each.includes('from:')),
    'what can be searched for is written down where people search',
    operators.join('  '),
  );
  // An operator counts as cut off when its content is more than one pixel wider than its box.
  // Those with no width are passed over, since hidden and inline elements report 0.
  t.say(seen.cutOff === 0, 'none of it is cut off', seen.cutOff);
  t.say(seen.box > 200, 'the search box keeps its width beside it', `${seen.box}px`);
  t.say(!seen.isOverList, 'it stands above the list, not on it');
  // The same button closes the hints, and the next checks start once they have no height.
  await t.press('#q-help');
  await t.until(({ $ }) => $('q-hints').offsetHeight === 0);
}

const senders = (t: CheckTools): Promise<string[]> =>
  t.page(({ $ }) => [...$('list').querySelectorAll('.msg-from')].map(({ textContent }) => textContent.trim()));

/** Answers the names once the list has been drawn in the new order. */
async function sortBy(t: CheckTools, order: string): Promise<string[]> {
  // Setting the value fires no event, so the change is sent by hand. The refresh is awaited inside
  // the page, so that the names are read only after it.
  await t.page(async ({ $, refreshList }, value) => {
    $('sort', HTMLSelectElement).value = value;
    $('sort').dispatchEvent(new Event('change', { bubbles: true }));
    await refreshList();
  }, order);
  return senders(t);
}

async function checkOrder(t: CheckTools): Promise<void> {
  const newest = await senders(t);
  const byName = await sortBy(t, 'sender');
  // toSorted returns a copy, which leaves byName in the order of the page. Both sides are lowered
  // first, so that capitals do not sort before small letters.
  const climbing = byName.toSorted((one, other) => (one.toLowerCase() < other.toLowerCase() ? -1 : 1));
  t.say(
    byName.join() !== newest.join() && byName.length === newest.length,
    'sorting changes the order and drops nothing',
    `${newest.length} rows, then ${byName.length}`,
  );
  t.say(byName.join() === climbing.join(), 'by sender it runs from A to Z', byName.join(', '));
  // Two other orders now lie between the first reading and the next, so an equal result shows that
  // neither left a trace.
  await sortBy(t, 'old');
  const again = await sortBy(t, 'new');
  t.say(again.join() === newest.join(), 'the first order comes back as it was', again.join(', '));
}

/** Presses filters, or takes all of them off, and answers what is left. */
async function press(t: CheckTools, ...filters: string[]): Promise<{ rows: number; unread: number }> {
  await t.page(async ({ $, refreshList }, wanted) => {
    for (const chip of document.querySelectorAll<HTMLElement>('.chip[data-filter]')) {
      const isOn = chip.ariaPressed === 'true';
      // A click toggles, so a chip is clicked only if its state differs from the wanted one. After
      // "unread" alone, asking for "unread" and "starred" clicks just the second, and asking for
      // nothing then clicks both off.
      if (isOn !== wanted.includes(chip.dataset.filter ?? '')) chip.click();
    }
    await refreshList();
    return $('list').childElementCount;
  }, filters);
  // Counted in a step of its own after the refresh. Unread rows are counted apart from all rows,
  // so that a filter can be checked against the count taken without it.
  return t.page(({ $ }) => ({
    rows: $('list').querySelectorAll('.msg').length,
    unread: $('list').querySelectorAll('.msg.unread').length,
  }));
}

async function checkFilters(t: CheckTools): Promise<void> {
  // The first has both marks, and the next two have one each.
  await mark(t, [
    { isUnread: true, isStarred: true },
    { isUnread: true, isStarred: false },
    { isUnread: false, isStarred: true },
  ]);
  const all = await press(t);
  const unread = await press(t, 'unread');
  // Some rows have to be unread and some not, or a filter that did nothing could pass. What is
  // left must match the earlier count and be unread throughout.
  t.say(
    all.unread > 0 && unread.rows === all.unread && unread.rows < all.rows && unread.unread === unread.rows,
    'a filter leaves exactly what it names',
    `${all.rows} rows, ${all.unread} unread, ${unread.rows} left`,
  );
  const both = await press(t, 'unread', 'starred');
  // One row is left because only the first of the three has both marks. Another row further down
  // with both would break this count.
  t.say(both.rows === 1, 'two filters leave what passes both', `${unread.rows}, then ${both.rows}`);
  const isMarked = await t.until(() => {
    // "unread" is still pressed from the call above and "mine" is not, so their colours have to
    // differ.
    const [on, off] = ['unread', 'mine'].map((filter) => {
      const chip = document.querySelector(`.chip[data-filter="${filter}"]`);
      return chip && getComputedStyle(chip).backgroundColor;
    });
    return on !== off;
  });
  t.say(isMarked, 'a pressed filter can be told from one that is not');
}

/** Marks the first rows, from the top. */
async function mark(t: CheckTools, marks: { isUnread: boolean; isStarred: boolean }[]): Promise<void> {
  await t.page(async ({ accountId, items, call, refreshList }, wanted) => {
    const mailbox = accountId ?? 0;
    for (const [nth, { isUnread, isStarred }] of wanted.entries()) {
      // The place in items decides which thread gets which marks, so the refresh waits until the
      // loop is done.
      const { threadId = '' } = items[nth] ?? {};
      // Each mark is set either way, on or off, so the earlier state of a row does not matter.
      await call(isUnread ? vtr.markUnread(mailbox, threadId) : vtr.markThreadRead(mailbox, threadId));
      await call(vtr.setStarred(mailbox, threadId, isStarred));
    }
    await refreshList();
  }, marks);
}

/**
 * Relies on no unread conversation being from oneself, so that these two filters together leave
 * nothing.
 */
async function checkNothingLeft(t: CheckTools): Promise<void> {
  const { rows } = await press(t, 'mine', 'unread');
  const words = await t.page(({ $ }) => ($('list-empty').offsetHeight > 0 ? $('list-empty').textContent : ''));
  t.say(
    rows === 0 && words.includes('from you') && words.includes('unread'),
    'an empty list names the filters, not the mailbox',
    words,
  );
  // Filters off again, since they would otherwise still hold in the checks after this one.
  await press(t);
}

async function checkHead(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const sort = $('sort');
    const { borderTopStyle, borderTopWidth } = getComputedStyle(sort);
    const [box, tools] = [$('q'), sort.closest('.list-tools')].map((part) => part?.getBoundingClientRect());
    return {
      box: box?.width ?? 0,
      overlap: Math.round(Math.min(box?.bottom ?? 0, tools?.bottom ?? 0) - Math.max(box?.top ?? 0, tools?.top ?? 0)),
      height: sort.offsetHeight,
      hasBorder: borderTopStyle !== 'none' && borderTopWidth !== '0px',
    };
  });
  t.say(seen.box > 200, 'sorting does not crush the search box', `${seen.box}px`);
  // The lower top edge is taken from the higher bottom edge. With a box from 10 to 50 and tools
  // from 58 to 90 that is 50 − 58 = −8, a gap; tools starting at 40 would give 10, an overlap.
  t.say(seen.overlap <= 0, 'it stands below it', seen.overlap);
  t.say(seen.hasBorder && seen.height >= 28, 'the order looks like something to choose', `${seen.height}px`);
}
