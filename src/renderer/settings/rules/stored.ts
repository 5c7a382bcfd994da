import type { Rule } from '@veltrane/desktop-core/records';
import { call } from '../../kit/call.ts';

export const storedRules = async (): Promise<Rule[]> => (await call(vtr.rules())).rules;

let lastChange: Promise<unknown> = Promise.resolve();

/**
 * Makes a new list out of the stored one, read at that moment: other windows and the Junk button write rules too. One
 * change after the other. Null changes nothing.
 */
export function changeRules(change: (rules: Rule[]) => Rule[] | null): Promise<void> {
  const changing = lastChange.then(async () => {
    const changed = change(await storedRules());
    if (!changed) return;
    const { count } = await call(vtr.setRules(changed));
    if (count < changed.length) throw new Error(`Mail keeps ${count} rules. Remove one first.`);
  });
  lastChange = changing.catch(() => {});
  return changing;
}
