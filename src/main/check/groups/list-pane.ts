import type { CheckTools } from '../tools.ts';

/** The list is as wide as the person wants it, and what went wrong stays above it until it is read. */
export async function listPane(t: CheckTools): Promise<void> {
  await checkGrip(t);
  await checkFailure(t);
}

async function checkGrip(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const grip = $('list-grip');
    const width = (): number => grip.parentElement?.getBoundingClientRect().width ?? 0;
    const { left, top, width: target } = grip.getBoundingClientRect();
    const before = width();
    const drag = (type: string, x: number): void => {
      const place = { clientX: left + x, clientY: top + 40 };
      grip.dispatchEvent(new PointerEvent(type, { pointerId: 1, bubbles: true, cancelable: true, ...place }));
    };
    drag('pointerdown', 4);
    drag('pointermove', 204);
    drag('pointerup', 204);
    const dragged = width();
    grip.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    return { target, before, dragged, after: width(), role: grip.role, tabIndex: grip.tabIndex };
  });
  t.say(seen.target > 0, 'the list has a handle', `${seen.target}px wide`);
  t.say(seen.dragged - seen.before > 150, 'dragging it widens the list', `${seen.before}, then ${seen.dragged}px`);
  t.say(seen.after === seen.before, 'a double-click gives the usual width back', `${seen.after}px`);
  t.say(seen.role === 'separator' && seen.tabIndex === 0, 'the keyboard reaches it', seen.role);
}

async function checkFailure(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $, wentWrong, said }) => {
    const isShown = (id: string): boolean => $(id).offsetHeight > 0;
    wentWrong('Could not fetch mail.', 'connect ECONNREFUSED 993', () => {});
    const wasShown = isShown('sync-alert');
    said('Copied the message.');
    return {
      wasShown,
      isShown: isShown('sync-alert'),
      headline: $('sync-alert-text').textContent,
      plain: isShown('sync-alert-plain') ? $('sync-alert-plain').textContent : '',
      why: $('sync-alert-why').textContent,
      isFolded: !$('sync-alert-fold', HTMLDetailsElement).open,
      direction: getComputedStyle($('sync-alert')).flexDirection,
      height: $('sync-alert').offsetHeight,
      isRetryShown: isShown('sync-alert-retry'),
      isAbove: $('sync-alert').getBoundingClientRect().bottom <= $('list').getBoundingClientRect().top,
      status: $('sync-line').textContent,
    };
  });
  t.say(seen.wasShown && seen.headline.includes('Could not fetch mail'), 'a failure names what failed', seen.headline);
  t.say(seen.plain === 'Can’t reach your mail server.' && seen.isFolded, 'and says in plain words why', seen.plain);
  t.say(seen.why.includes('ECONNREFUSED'), "the server's own words are kept underneath", seen.why);
  t.say(seen.direction === 'row' && seen.height < 80, 'it is one slim line', `${seen.direction}, ${seen.height}px`);
  t.say(seen.isShown, '⛔ good news does not rub it out', seen.status);
  t.say(seen.isAbove, 'it stands above the mail');
  t.say(seen.isRetryShown, 'and offers to try again');
  await t.photograph('sync-error.png');
  await t.page(({ nothingWrong }) => nothingWrong());
}
