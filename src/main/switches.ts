import { app } from '../shell/index.ts';

const given = (name: string): boolean => process.argv.includes(name);

/** One picture of the program for the website. An installed copy takes no such pictures. */
export const SITE_SHOTS = given('--site-shots') && !app.isPackaged;

/** A check of the real window is going on: nothing may come in front of the person's work. */
export const BEHIND = given('--ui-smoke') || SITE_SHOTS;

/** Any check run at all. */
export const CHECKING = BEHIND || given('--smoke');

export type Check = 'icons' | 'engine' | 'page' | 'pictures';

/** What the command line asks for instead of an ordinary start; the first that is given wins. None takes the lock. */
export function checkAsked(argv: readonly string[] = process.argv): Check | null {
  if (argv.includes('--run-icons')) return 'icons';
  if (argv.includes('--smoke')) return 'engine';
  if (argv.includes('--ui-smoke')) return 'page';
  return SITE_SHOTS ? 'pictures' : null;
}
