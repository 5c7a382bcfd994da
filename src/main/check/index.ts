import { createHash } from 'node:crypto';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { groups } from './groups/index.ts';
import { PICTURES } from './pictures.ts';
import { siteShots } from './site-shots.ts';
import { smokeTest } from './smoke.ts';
import { CheckTools } from './tools.ts';

/** Starts the real program with its real window, drives the page and says line by line what holds. */
async function uiSmokeTest(): Promise<number> {
  const t = new CheckTools(mkdtempSync(join(tmpdir(), 'vtr-ui-smoke-')));
  try {
    for (const group of groups) await group(t);
    checkPictures(t);
  } catch (failure) {
    t.threw(failure);
  }
  for (const [name, shows] of Object.entries(PICTURES)) {
    const file = t.pictures.get(name);
    if (file) console.log(`  ${file}   (${shows})`);
  }
  return t.sum();
}

/** Of two that are alike, one shows a screen that nobody visited. */
function checkPictures(t: CheckTools): void {
  const seen = new Map<string, string>();
  const twins: string[] = [];
  for (const [name, file] of t.pictures) {
    const digest = createHash('sha256').update(readFileSync(file)).digest('hex');
    const first = seen.get(digest);
    if (first) twins.push(`${first} = ${name}`);
    else seen.set(digest, name);
  }
  t.say(twins.length === 0, 'every picture shows another screen', twins.join(', ') || seen.size);
}

/** Each answers the exit code of this process. */
export const runs = { engine: smokeTest, page: uiSmokeTest, pictures: siteShots };
