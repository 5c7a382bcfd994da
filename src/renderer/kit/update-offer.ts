import type { UpdateStep } from '../../bridge/operations/updates.ts';
import { $, onPress } from './elements.ts';
import { noteAboveList, sayShort } from './notices.ts';

// The line above the list that speaks about new versions. The page only ever says that "Install it" was pressed: what is
// fetched and started is the main process's own find.

/** Not offered above the list again. A later version is. */
export let updateLaterFor: string | null = null;

/** Found versions go in by themselves, where the system allows it. */
let updateAutoOn = true;

export function setUpdateAuto(isOn: boolean): void {
  updateAutoOn = isOn;
}

/** Elsewhere a new version comes from the website. */
export const installsHere = (): boolean => navigator.userAgent.includes('Windows');

/** Without a version the line goes. */
export function offerUpdate(version: string | null): void {
  const goesInAlone = updateAutoOn && installsHere();
  const more = goesInAlone ? ' — it goes in by itself when Mail next opens or closes.' : '.';
  if (!version || version === updateLaterFor) $('update-ask').hidden = true;
  else sayOfUpdate(version, `Version ${version} is ready${more}`);
}

function sayOfUpdate(version: string, words: string, isAsking = true): void {
  const line = $('update-ask');
  line.dataset.version = version;
  sayShort($('update-ask-text'), words);
  for (const id of ['update-install', 'update-later']) $(id).hidden = !isAsking;
  line.hidden = false;
}

/** What waited from the last run is going in as the program opens, or is not. */
export function noteUpdate({ version, going, why }: { version: string; going: boolean; why: string }): void {
  const words = `Putting in version ${version}. Windows will ask for permission, then Mail opens again.`;
  sayOfUpdate(version, going ? words : why, !going);
}

/** As the page starts: what the last start has changed, and what was found before there was a page. */
export async function showUpdateLine(): Promise<void> {
  const about = await vtr.about().catch(() => null);
  if (!about) return;
  const { justUpdated, currentVersion, auto, found } = about.update;
  if (justUpdated) noteAboveList(`Updated to version ${currentVersion}.`);
  setUpdateAuto(auto);
  offerUpdate(found);
}

/** Every button that installs: one stands in Settings. */
const installButtons = (): NodeListOf<HTMLButtonElement> => document.querySelectorAll('#update-install, #set-install');

/** Fetches and starts the version found, and says in this element how it goes. */
export async function installUpdate(line: HTMLElement): Promise<void> {
  const lock = (isLocked: boolean): void => {
    for (const button of installButtons()) button.disabled = isLocked;
  };
  const step = async (asked: Promise<UpdateStep>, unanswered: string): Promise<string | null> => {
    const answer = await asked.catch(() => null);
    if (answer?.ok) return answer.version;
    lock(false);
    sayShort(line, answer?.why ?? unanswered);
    return null;
  };
  lock(true);
  sayShort(line, 'Getting the new version…');
  const fetched = await step(
    vtr.getUpdate(),
    'The new version did not finish downloading. Nothing was installed — try again later.',
  );
  if (fetched === null) return;
  sayShort(line, `Version ${fetched} is ready. Windows will ask for permission, then Mail closes and opens again.`);
  const started = await step(vtr.runUpdate(), 'Windows would not start the installer. Nothing was installed.');
  if (started !== null) sayShort(line, `Installing version ${started}. Mail will open again by itself.`);
}

onPress($('update-install'), () => installUpdate($('update-ask-text')));
onPress($('update-later'), () => {
  updateLaterFor = $('update-ask').dataset.version ?? null;
  $('update-ask').hidden = true;
});
