/*
 * Opens one message and measures how the reader lays it out: the warning at a misleading link, the
 * star, the width of its parts and the row of actions. The folder rail is checked first and its
 * settings card closed again, so that the message can be opened. The later steps all work on that
 * one open message. Most measurements are taken within a single call to the page and judged
 * afterwards, with a pixel of tolerance for rounding.
 */
import { closeCard } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** One message is one column: nothing hangs out of it, and its actions stand beside its subject. */
export async function readerLayout(t: CheckTools): Promise<void> {
  await checkFolders(t);
  await t.open('Lunch on Thursday');
  await t.photograph('reader.png');
  await checkWarning(t);
  await checkStar(t);
  await checkColumn(t);
  await checkActions(t);
}

async function checkFolders(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => ({
    isThere: $('rail-folders').offsetHeight > 0,
    isButton: $('folder-manage').offsetWidth > 0 && $('folder-manage').querySelector('svg') !== null,
    words: $('rail-folders').textContent,
  }));
  // Looks for "no" as a word by itself: "No folders" would fail, while a folder called "Notes"
  // passes.
  t.say(seen.isThere && !/\bno\b/i.test(seen.words), 'folders have their place in the rail');
  t.say(seen.isButton, 'with a button that makes one');
  await t.press('#folder-manage');
  // The pane and the focus are both waited for, since the field may get the keyboard later than
  // the pane appears.
  await t.until(({ $ }) => $('pane-folders').offsetHeight > 0 && document.activeElement === $('folder-new'));
  const focused = await t.page(({ $ }) =>
    $('pane-folders').offsetHeight > 0 ? document.activeElement?.id : 'no pane',
  );
  t.say(focused === 'folder-new', 'it leads to where the name is typed', focused);
  await closeCard(t);
}

async function checkWarning(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const row = $('reader').querySelector('.links .flagged');
    const warning = row?.querySelector('.link-warning');
    const link = row?.querySelector('.link-btn');
    if (!row || !warning || !link) return null;
    // Stretches the address to 328 characters, 20 times 16 and ".example", to see whether it
    // wraps.
    const host = link.textContent;
    link.textContent = `${'a-very-long-name'.repeat(20)}.example`;
    // Measuring makes the browser lay out the long text at once, so the real address can be put
    // back in the same turn, before anything is painted.
    const [box, inner, address, pane] = [row, warning, link, $('reader')].map((part) => part.getBoundingClientRect());
    link.textContent = host;
    if (!box || !inner || !address || !pane) return null;
    return {
      words: warning.textContent,
      isInRow: inner.left >= box.left - 1 && inner.right <= box.right + 1 && inner.bottom <= box.bottom + 1,
      isInPane: box.left >= pane.left - 1 && box.right <= pane.right + 1,
      isAddressInRow: address.right <= box.right + 1,
      isWhole: warning.scrollWidth <= warning.clientWidth + 1,
    };
  });
  t.say(seen !== null, 'the misleading link has its warning');
  t.say(seen?.isInRow === true && seen.isWhole, 'the warning stays in its box, whole', seen?.words);
  t.say(seen?.isInPane === true, 'the box stays in the reading pane');
  t.say(seen?.isAddressInRow === true, 'a long address wraps instead of running off');
}

async function checkStar(t: CheckTools): Promise<void> {
  // The state is read just before the click and in the same call, so nothing can change it in
  // between.
  const before = await t.page(({ $ }) => {
    const star = $('reader').querySelector<HTMLElement>('[data-action="star"]');
    const pressed = star?.ariaPressed;
    star?.click();
    return pressed;
  });
  // The button is looked up anew at each try, so it does not matter if the reader is redrawn after
  // the click. The star stays set when this check is over.
  await t.until(({ $ }) => $('reader').querySelector('[data-action="star"]')?.ariaPressed === 'true');
  const after = await t.page(({ $ }) => {
    const star = $('reader').querySelector('[data-action="star"]');
    return { pressed: star?.ariaPressed, words: star?.textContent ?? '' };
  });
  t.say(before === 'false' && after.pressed === 'true', 'a star is set from the reader', `${before}, ${after.pressed}`);
  t.say(after.words.includes('Starred'), 'the button says so', after.words);
  // The list is polled on its own, as its row may follow later than the button in the reader.
  t.say(
    await t.until(({ $ }) =>
      [...$('list').querySelectorAll('.msg')].some(
        (row) => row.textContent.includes('Lunch') && row.querySelector('.msg-star')?.ariaPressed === 'true',
      ),
    ),
    'the list shows the same star',
  );
}

async function checkColumn(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const message = $('reader').querySelector<HTMLElement>('.read-msg');
    const blocks = message?.querySelectorAll<HTMLElement>('.read-body, .links, .attachments, .invite') ?? [];
    // With no blocks the maximum would be -Infinity and pass as narrow enough, which is why the
    // number of blocks is checked as well.
    return {
      blocks: blocks.length,
      widest: Math.max(...[...blocks].map(({ offsetWidth }) => offsetWidth)),
      message: message?.offsetWidth ?? 0,
      pane: $('reader').offsetWidth,
    };
  });
  t.say(seen.blocks >= 2, 'the message has its parts', seen.blocks);
  t.say(seen.widest <= seen.message + 1, 'none is wider than the message', `${seen.widest} of ${seen.message}px`);
  // In a pane of 1000px the message has to stay under 800px.
  t.say(
    seen.message < 0.8 * seen.pane,
    'lines are short enough to read in a wide window',
    `${seen.message} of ${seen.pane}px`,
  );
}

async function checkActions(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const head = $('reader').querySelector('.read-head');
    const bar = head?.querySelector('.read-actions');
    const subject = head?.querySelector<HTMLElement>('.read-subj');
    if (!head || !bar || !subject) return null;
    // Just the direct children count; buttons deeper inside the bar, such as those of a menu,
    // would upset the number of rows.
    const buttons = [...bar.querySelectorAll<HTMLElement>(':scope > button')];
    // Buttons on one line share a rounded top, so the size of the set is the number of lines.
    // Groups are one more than the separators between them: two separators make three. A spill of
    // zero or less means that the bar ends within the head.
    return {
      buttons: buttons.length,
      rows: new Set(buttons.map((button) => Math.round(button.getBoundingClientRect().top))).size,
      groups: bar.querySelectorAll('.act-sep').length + 1,
      spill: Math.round(bar.getBoundingClientRect().right - head.getBoundingClientRect().right),
      subject: subject.offsetWidth,
    };
  });
  t.say(seen?.rows === 1, 'the actions stand on one line', `${seen?.buttons} buttons on ${seen?.rows}`);
  t.say(seen !== null && seen.spill <= 0, 'within the head of the message', seen?.spill);
  t.say(seen !== null && seen.subject > 40, 'which leaves room for the subject', seen?.subject);
  t.say(seen?.groups === 3, 'answering, filing and the rest are kept apart', seen?.groups);
}
