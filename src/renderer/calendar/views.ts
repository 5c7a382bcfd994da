import { $ } from '../kit/elements.ts';
import { focusHome } from '../kit/focus.ts';
import { vtrSayGrips } from '../kit/grips.ts';
import { neighbours, type ViewName } from '../kit/neighbours.ts';
import { openCalendar } from './open.ts';

const VIEWS: readonly ViewName[] = ['mail', 'calendar', 'contacts', 'ai'];

/** None is kept: importing, or connecting an account, changes them from outside. */
const REFRESH: Record<ViewName, () => Promise<unknown> | undefined> = {
  mail: () => undefined,
  calendar: openCalendar,
  contacts: () => neighbours.contacts?.refresh(),
  ai: () => neighbours.assistant?.refresh(),
};

/** The window's one switcher. While a mailbox is being added, none of the views can be reached. */
export async function showView(which: ViewName): Promise<void> {
  if (VIEWS.every((view) => $(view).hidden)) return;
  for (const view of VIEWS) $(view).hidden = view !== which;
  // A pane that was hidden measured nothing.
  requestAnimationFrame(vtrSayGrips);
  for (const tab of viewTabs()) {
    tab.classList.toggle('on', tab.dataset.view === which);
    tab.ariaCurrent = tab.dataset.view === which ? 'page' : 'false';
  }
  await REFRESH[which]();
  // What the keyboard stands on was not drawn yet.
  if (document.activeElement?.matches('[data-home]')) focusHome();
}

const viewTabs = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('.view-tabs [data-view]')];

/** Called when every view has put itself among the neighbours: no tab leads nowhere. */
export function wireViewTabs(): void {
  const isHere: Record<string, boolean> = {
    contacts: neighbours.contacts !== undefined,
    ai: neighbours.assistant !== undefined,
  };
  for (const tab of viewTabs()) {
    tab.hidden = isHere[tab.dataset.view ?? ''] === false;
    tab.addEventListener('click', () => {
      const view = VIEWS.find((each) => each === tab.dataset.view);
      if (view) showView(view).catch(() => {});
    });
  }
}
