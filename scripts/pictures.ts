import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { LivePage } from '../test/support/page.ts';

// Takes a picture of every view, light and dark, in a usual and in the smallest window, to be looked at by somebody.
// Run by `npm run pictures`; with a word, only views whose name holds it.

const FOLDER = join(import.meta.dirname, '../pictures');
const SIZES = [
  [1280, 860],
  [760, 520],
] as const;

type View = readonly [name: string, show: (live: LivePage) => Promise<unknown>];

const press = (id: string) => (live: LivePage) => live.run(({ $ }, button) => $(button).click(), id);

/** What a new person sees. Each view goes on from the one before it. */
const FIRST_DAY: readonly View[] = [
  ['welcome', async () => {}],
  ['setup', press('hello-go')],
];

const WITH_MAIL: readonly View[] = [
  ['list', async () => {}],
  ['settings', (live) => live.run(({ openSettings }) => openSettings())],
  [
    'keys',
    (live) =>
      live.run(({ closeSettings, openKeySheet }) => {
        closeSettings();
        openKeySheet();
      }),
  ],
  [
    'failure',
    (live) =>
      live.run(({ $, wentWrong }) => {
        $('keys-close').click();
        wentWrong('Could not fetch mail.', 'connect ECONNREFUSED 993', () => {});
      }),
  ],
  [
    'question',
    (live) =>
      live.run(({ promptFor }) => void promptFor('Rename “Clients” to', '', { ok: 'Rename', value: 'Clients' })),
  ],
];

async function photograph(live: LivePage, views: readonly View[]): Promise<void> {
  const wanted = process.argv[2] ?? '';
  for (const [name, show] of views) {
    await show(live);
    if (!name.includes(wanted)) continue;
    for (const [width, height] of SIZES) {
      await live.resize(width, height);
      for (const theme of ['light', 'dark'] as const) {
        await live.theme(theme);
        await live.picture(join(FOLDER, `${name}-${width}-${theme}.png`));
      }
    }
  }
}

rmSync(FOLDER, { recursive: true, force: true });
{
  await using live = await LivePage.open();
  await photograph(live, FIRST_DAY);
}
{
  await using live = await LivePage.withMail();
  await photograph(live, WITH_MAIL);
}
console.log(`The pictures are in ${FOLDER}.`);
