/*
 * Fills the About pane of Settings and answers its controls. One function asks for the program's
 * facts, the crash reports and the hello preference together, then paints the outside requests,
 * the version line, the update state and the report count. The listeners are attached once, as the
 * module loads, and a check for updates or a discarding of reports repaints through the same
 * functions. The hello checkbox and its note are single elements that outlive each repaint of the
 * table they stand in.
 */
import type { AboutInfo, UpdateStatus } from '../../bridge/operations/app.ts';
import { call } from '../kit/call.ts';
import { $, make, onPress } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { sayShort } from '../kit/notices.ts';
import { readPref } from '../kit/preferences.ts';
import { installsHere, installUpdate, offerUpdate, setUpdateAuto } from '../kit/update-offer.ts';
import { counted } from '../kit/words.ts';
import { HELLO_TITLE, type OutsideRequest, outsideRequests } from './requests.ts';
import { savesItself, settingBox } from './saving.ts';

export async function fillAbout(): Promise<void> {
  // If the first or second question fails, Promise.all rejects and nothing is painted. The third
  // cannot fail that way: readPref turns a failure into the empty text, which leaves the hello box
  // unticked.
  const [about, reports, hello] = await Promise.all([vtr.about(), vtr.pendingReports(), readPref('hello_off')]);
  paintRequests(about);
  helloBox.checked = hello === 'on';
  const { version, shellVersion, platform, storePath, update } = about;
  const shell = shellVersion && `Electron ${shellVersion}`;
  $('set-about').textContent = [`Version ${version}`, shell, platform, `mail stored at ${storePath}`]
    .filter(Boolean)
    .join(' · ');
  // A choice that the person has just changed must not be painted over with the stored one.
  if (!autoControls.isEdited) settingBox('update-auto').checked = update.auto;
  // Where nothing can be installed from here, there is nothing to switch off.
  for (const label of settingBox('update-auto').labels ?? []) label.hidden = !installsHere();
  paintUpdate(update);
  paintReports(reports.length);
}

const SYSTEMS: Record<string, string> = { win32: 'Windows', linux: 'Linux', darwin: 'macOS' };
/**
 * Both lists are indexed by the number of requests. With five, COUNTS[5] is "Five" and NEXT[5] is
 * "sixth", the one that does not exist. Both end at index twelve; beyond it the text falls back to
 * the figure and to "other".
 */
const COUNTS = 'No One Two Three Four Five Six Seven Eight Nine Ten Eleven Twelve'.split(' ');
const NEXT = 'first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth thirteenth'.split(' ');

function paintRequests({ platform, shellVersion }: AboutInfo): void {
  const ai = neighbours.assistant !== undefined;
  // Only the part of the platform before the first hyphen is looked up, so "win32-x64" would give
  // "Windows".
  const requests = outsideRequests({
    system: SYSTEMS[platform.split('-', 1)[0] ?? ''] ?? 'your system',
    checksSpelling: shellVersion !== '',
    installsUpdates: installsHere(),
    ai,
  });
  // The promise about mail has its exception only in a window where the assistant has put itself
  // among the neighbours.
  const unless = ai ? ' unless you connect an account and press an AI button' : '';
  $('set-unless-ai').hidden = !ai;
  $('set-mail-goes').textContent =
    `Your mail goes between this computer and your own mail server, and nowhere else. None of it reaches Veltrane${unless}. There is no account with us and nothing to sign in to.`;
  const { length } = requests;
  $('set-requests-count').textContent =
    `${COUNTS[length] ?? length} other requests leave this app. These are all of them.`;
  $('set-requests-end').textContent = `There is no ${NEXT[length] ?? 'other'} request. Nothing else is sent anywhere.`;
  $('set-requests')
    .querySelector('tbody')
    ?.replaceChildren(...requests.map(requestRow));
}

function requestRow({ title, to, when, why }: OutsideRequest, place: number): HTMLElement {
  const fold = make('details', 'why', make('summary', '', 'Why?'), make('span', 'why-says', why));
  const what = make('td', '', make('strong', '', `${place + 1}. ${title}`), ' ', fold);
  // The row is found by its title, so the title in the list must stay the same constant. The box
  // and the note are moved into the new row, not copied, and so keep their tick, listener and
  // words.
  if (title === HELLO_TITLE) what.append(make('label', 'tick', helloBox, 'Don’t send this hello'), helloNote);
  return make('tr', '', what, make('td', '', to), make('td', '', when));
}

const helloBox = make('input');
helloBox.type = 'checkbox';
helloBox.id = 'hello-off';
const helloNote = make('div', 'fine', 'Nothing else changes. The app works exactly the same either way.');
helloNote.role = 'status';

helloBox.addEventListener('change', async () => {
  const off = helloBox.checked;
  try {
    // The preference records the switching off: "on" means that no hello is said, and the empty
    // text that it is.
    await call(vtr.setPref('hello_off', off ? 'on' : ''));
    sayShort(
      helloNote,
      off
        ? 'Saved. This copy will not say hello when it opens.'
        : 'Saved. This copy will say hello when it opens, exactly as described above.',
    );
  } catch {
    // The tick goes back to what it was before the press, so that it agrees with the message.
    helloBox.checked = !off;
    helloNote.textContent = 'That could not be saved, so nothing has changed. Try again.';
  }
});

const autoControls = savesItself(['update-auto'], async () => {
  const isOn = settingBox('update-auto').checked;
  // On is the usual and is stored as the empty text; only switching it off stores a word.
  await call(vtr.setPref('update_auto', isOn ? '' : 'off'));
  // This comes after the save, so a save that throws leaves the offer above the list worded by the
  // old setting.
  setUpdateAuto(isOn);
  return undefined;
});

function paintUpdate(update: UpdateStatus): void {
  sayShort($('set-update'), describeUpdate(update));
  // The button depends on a found version alone. The state "update-available" without one gives
  // words but no button.
  $('set-install').hidden = !update.found;
}

$('set-check').addEventListener('click', async () => {
  const button = $('set-check', HTMLButtonElement);
  button.disabled = true;
  $('set-update').textContent = 'Checking…';
  try {
    const update = await vtr.checkForUpdate();
    paintUpdate(update);
    // The line above the list follows the same answer: it goes when nothing was found, and stays
    // hidden for a version already put off with "later".
    offerUpdate(update.found);
  } finally {
    button.disabled = false;
  }
});
// The progress is written into the same line that describes the update.
$('set-install').addEventListener('click', () => void installUpdate($('set-update')));

function describeUpdate({ found, state, detail }: UpdateStatus): string {
  // A found version comes before whatever the state says.
  if (found) return `Version ${found} is ready to install.`;
  switch (state) {
    case 'disabled':
      return 'Automatic updates are switched off in this build because it is not signed yet. That is deliberate — an unsigned update channel is a way to deliver malware.';
    case 'up-to-date':
      return 'You are on the latest version.';
    case 'update-available':
      return `Version ${detail} is available.`;
    case 'none-published':
      return 'You are on the latest version. No newer release has been published yet.';
    case 'check-failed':
      return `We could not check for updates: ${detail}`;
    case 'refused':
      return `An update was offered but refused because it did not pass our safety checks. You are still on your current version, which is the safe outcome. Reason: ${detail || 'not stated'}.`;
    case 'never-checked':
      return 'Updates have not been checked yet.';
  }
}

function paintReports(count: number): void {
  sayShort(
    $('set-reports'),
    count > 0
      ? `${counted(count, 'crash report')} saved on this computer. They are never sent anywhere.`
      : 'No crash reports. If the app ever does crash, the report stays on this computer.',
  );
  $('set-discard', HTMLButtonElement).disabled = count === 0;
}

onPress($('set-discard'), async () => {
  const isGone = await vtr.discardReports().catch(() => false);
  // Painting zero also disables the button. A rejected call counts as not deleted, and the words
  // below then leave the count out.
  if (isGone) return paintReports(0);
  sayShort(
    $('set-reports'),
    'Those crash reports could not be deleted — they are still on this computer. They are still never sent anywhere. Pressing this again tries once more.',
  );
});
