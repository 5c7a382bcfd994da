import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { LivePage } from '../support/page.ts';
import { press, type, untilDrafts, write } from '../support/writing.ts';

/** Saves are answered after 200 ms. Answers what each of them brought. */
async function slowSaves(live: LivePage): Promise<() => Promise<string[]>> {
  await live.program.run(({ frame }) => {
    const drafts = frame.drafts as unknown as { save(given: { snapshot: { bodyText: string } }): unknown };
    const save = drafts.save.bind(drafts);
    const saves: string[] = [];
    Object.assign(globalThis, { saves });
    drafts.save = async (given) => {
      saves.push(given.snapshot.bodyText);
      const answer = save(given);
      await new Promise((resolve) => setTimeout(resolve, 200));
      return answer;
    };
  });
  return () => live.program.run(() => (globalThis as unknown as { saves: string[] }).saves);
}

test('twenty letters typed during a slow save go with one more, and the last ones with whatever ends the composer', async () => {
  await using live = await LivePage.withMail();
  const saves = await slowSaves(live);
  await write(live);
  const begun = () => live.until(({ writing }) => writing?.autosave.isBegun);
  await begun();
  await type(live, 'twenty letters typed');
  await pause(700);
  assert.deepEqual(await saves(), ['t', 'twenty letters typed']);

  const endings: [name: string, end: () => Promise<unknown>][] = [
    ['Escape', () => live.press('Escape')],
    ['Close', () => press(live, 'composer-close')],
    ['another message', () => write(live)],
    ['an email link', () => live.program.run(({ frame }) => frame.mainWindow?.webContents.send('vtr:menu-compose'))],
    ['loading the page again', () => begun().then(() => live.reload())],
  ];
  const texts = ['twenty letters typed'];
  for (const [name, end] of endings) {
    await write(live);
    await type(live, `ended by ${name}`);
    await end();
    texts.push(`ended by ${name}`);
    await untilDrafts(live, texts);
  }
  await write(live);
  await type(live, 'then the program was closed');
  await pause(250);
  await live.restart();
  await untilDrafts(live, [...texts, 'then the program was closed']);
});
