import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { app } from '../shell/index.ts';
import { SITE_SHOTS } from './switches.ts';

export type Check = 'icons' | 'engine' | 'page' | 'pictures';

/** What the command line asks for instead of an ordinary start; the first that is given wins. None takes the lock. */
export function checkAsked(argv: readonly string[] = process.argv): Check | null {
  if (argv.includes('--run-icons')) return 'icons';
  if (argv.includes('--smoke')) return 'engine';
  if (argv.includes('--ui-smoke')) return 'page';
  return SITE_SHOTS ? 'pictures' : null;
}

export function runCheck(check: Check): void {
  if (check === 'icons') {
    // No part of an installed copy, so the bundle must not take it in.
    const script = join(import.meta.dirname, '../../scripts/icons.ts');
    import(pathToFileURL(script).href).then(() => app.exit(0));
    return;
  }
  console.error(`This version has no "${check}" run yet.`);
  app.exit(1);
}
