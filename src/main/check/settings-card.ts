import type { MailPage } from './page-names.ts';
import type { CheckTools } from './tools.ts';

/** Opens Settings on one of its panes, filled. */
export async function openPane(t: CheckTools, pane: Parameters<MailPage['openSettings']>[0]): Promise<void> {
  await t.page(({ openSettings }, name) => openSettings(name), pane);
}

/** As a person does it, so that what was typed is saved first. */
export async function closeCard(t: CheckTools): Promise<void> {
  await t.press('#settings-close');
  await t.until(({ $ }) => $('settings').hidden);
}

/** Fills a box or makes a choice, and leaves it. */
export const fill = (t: CheckTools, selector: string, value: string): Promise<void> =>
  t.page(
    (_page, wanted, words) => {
      const box = document.querySelector<HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement>(wanted);
      if (!box) throw new Error(`There is no ${wanted} to fill.`);
      box.value = words;
      for (const event of ['input', 'change']) box.dispatchEvent(new Event(event, { bubbles: true }));
    },
    selector,
    value,
  );
