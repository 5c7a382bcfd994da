/*
 * Plays through an offer of a new version while no update has been found. Direct requests are
 * refused, a pushed version brings up the line above the list, its install button gets the same
 * refusal, and Later puts it away. `offer` sends the push and answers whether the line is showing.
 * The readability check has to run before Later is pressed, while the line is still there, and the
 * temporary folder is listed at the start and at the end to be compared.
 */
import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { readableIn, useShell } from '@veltrane/desktop-core/test-support/legibility';
import { nativeTheme } from '../../../shell/index.ts';
import { DOWNLOAD_PREFIX } from '../../updates/check.ts';
import { WORDS } from '../../updates/install.ts';
import { send } from '../../windows/push.ts';
import type { CheckTools } from '../tools.ts';

const isWindows = process.platform === 'win32';
/** Where nothing installs by itself, that comes before there being nothing to install. */
const REFUSAL = isWindows ? WORDS.nothing : WORDS.notWindows;

/**
 * One string of names, so two listings can be compared with `===`. Files left from earlier stand
 * in both and do no harm to the comparison.
 */
const downloads = (): string =>
  readdirSync(tmpdir())
    .filter((name) => name.startsWith(DOWNLOAD_PREFIX))
    .join();

/** An offer that nothing stands behind: it is shown, refused in words, put away, and leaves nothing on the disk. */
export async function updateOffer(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  const before = downloads();
  const refusals = await t.page(async () => [await vtr.getUpdate(), await vtr.runUpdate()]);
  t.say(
    refusals.every((step) => !step.ok && step.why === REFUSAL),
    '⛔ with nothing found, nothing is fetched or started, and the answer says why',
    JSON.stringify(refusals),
  );

  await offer(t, '9.9.9');
  const seen = await t.page(({ $ }) => {
    const line = $('update-ask');
    const text = $('update-ask-text');
    return {
      isAlike:
        line.closest('.list-notices') !== null &&
        getComputedStyle(line).backgroundColor === getComputedStyle($('recovery')).backgroundColor,
      first: text.firstChild?.textContent?.trim(),
      whole: text.querySelector('.why-says')?.textContent ?? '',
      buttons: ['update-install', 'update-later'].every((id) => $(id).offsetHeight > 0),
    };
  });
  t.say(seen.isAlike, 'a new version is a line like the others above the list');
  // The sentence must be there on Windows and must be absent elsewhere, so its presence is
  // compared with the platform and not just asked for.
  const isWhole = seen.whole.includes('goes in by itself when Mail next opens or closes') === isWindows;
  t.say(seen.first === 'Version 9.9.9 is ready.' && isWhole && seen.buttons, 'it says how it goes in', seen.whole);
  await t.photograph('update-ready.png');

  await t.press('#update-install');
  const isFree = await t.until(({ $ }) => !$('update-install', HTMLButtonElement).disabled);
  const said = await t.page(({ $ }) => $('update-ask-text').textContent);
  t.say(
    isFree && said.includes(REFUSAL),
    '⛔ a notice alone installs nothing, and the button can be pressed again',
    said,
  );

  await checkEveryWord(t);

  await t.press('#update-later');
  // The three run in this order, each waited for. After Later the line is gone, 9.9.9 stays away
  // when pushed again, and 9.9.10 shows. That last number is newer by value, though as plain text
  // it would sort before 9.9.9.
  const shown = [await isOffered(t), await offer(t, '9.9.9'), await offer(t, '9.9.10')].join();
  t.say(shown === 'false,false,true', 'Later holds for that version, and not for a newer one', shown);
  // The offer of 9.9.10 is still on the screen at this point, so it is put out of sight by hand.
  await t.page(({ $ }) => {
    for (const id of ['update-ask', 'email-app-ask']) $(id).hidden = true;
  });
  t.say(downloads() === before, '⛔ nothing was left in the temporary folder', downloads());
}

const isOffered = (t: CheckTools): Promise<boolean> => t.page(({ $ }) => $('update-ask').offsetHeight > 0);

/** As the main process tells of a version. What comes after a push is answered after it. */
function offer(t: CheckTools, version: string): Promise<boolean> {
  send('vtr:update-ready', version);
  return isOffered(t);
}

/** Both lines stand above the list meanwhile. */
async function checkEveryWord(t: CheckTools): Promise<void> {
  // Kept to be put back at the end, since the measuring goes through the light and the dark theme.
  const { themeSource } = nativeTheme;
  useShell({ nativeTheme });
  for (const theme of ['light', 'dark'] as const) {
    const faint: string[] = [];
    // Collects the reasons for failures alone. The report shows up to three of them, or the number
    // of pieces measured when there are none.
    const measured = await readableIn(t.window, (ok, why) => !ok && faint.push(why), theme);
    const detail = faint.length > 0 ? faint.slice(0, 3).join(' | ') : `${measured.length} pieces of text`;
    t.say(faint.length === 0, `every word on the screen can be read in the ${theme} theme`, detail);
  }
  nativeTheme.themeSource = themeSource;
}
