import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { app } from '../shell/index.ts';
import { runBehindTheScreen } from './check/behind.ts';
import type { Check } from './switches.ts';

/** Loaded only for a check run. Its steps in the page are written against the page's own names and types. */
const CHECKS = new URL(`./check/index${extname(import.meta.url)}`, import.meta.url);

export function runCheck(check: Check): void {
  if (check === 'icons') {
    // No part of an installed copy, so the bundle must not take it in.
    const script = join(import.meta.dirname, '../../scripts/icons.ts');
    import(pathToFileURL(script).href).then(() => app.exit(0));
    return;
  }
  if (check !== 'engine') runBehindTheScreen(check === 'page' ? 'vtr-ui-profile-' : 'vtr-site-shots-');
  app
    .whenReady()
    .then(async () => {
      const { runs }: { runs: Record<typeof check, () => Promise<number>> } = await import(CHECKS.href);
      app.exit(await runs[check]());
    })
    .catch((failure) => {
      console.error(failure);
      app.exit(1);
    });
}
