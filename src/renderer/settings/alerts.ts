/*
 * Fills and saves the alert settings: notifications, meeting reminders, quiet hours and opening at
 * login. Three groups of boxes go to savesItself, each with its own save function, while
 * fillAlerts reads the stored preferences back into the groups that are not being edited.
 * Preferences are text, and an empty one stands for the usual choice. The login box is apart from
 * these: its own listener asks the operating system and shows what it answered.
 */
import type { ProgramPreference } from '../../bridge/operations/preferences.ts';
import { call, messageOf } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { readPref } from '../kit/preferences.ts';
import { counted } from '../kit/words.ts';
import { savesItself, settingBox } from './saving.ts';

/** Minutes before a meeting, while nobody has chosen. */
const REMIND_USUAL = 10;

/** Each with the one word that switches it off: a person who never chose has it on. */
const SWITCHES = [
  ['notify-mail', 'notify_mail', 'off'],
  ['notify-sound', 'notify_sound', 'off'],
  ['notify-preview', 'notify_preview', 'quiet'],
] as const;

const notifyControls = savesItself(
  SWITCHES.map(([id]) => id),
  saveNotify,
);
const reminderControls = savesItself(['remind-minutes'], saveReminders);
const quietControls = savesItself(['quiet-from', 'quiet-to'], saveQuiet);

/** Where each group says what it saved. */
const NOTES = [
  ['notify-note', notifyControls],
  ['remind-note', reminderControls],
  ['quiet-note', quietControls],
] as const;

export async function fillAlerts(): Promise<void> {
  // What was said of the last change need not be true of what is read now.
  for (const [note, { isEdited }] of NOTES) if (!isEdited) $(note).textContent = '';
  // Whether a group is edited is looked at again after these reads, so a box changed during the
  // wait is not painted over.
  const [switches, minutes, from, to] = await Promise.all([
    Promise.all(SWITCHES.map(([, name]) => readPref(name))),
    readPref('remind_minutes'),
    readPref('quiet_from'),
    readPref('quiet_to'),
  ]);
  if (!notifyControls.isEdited) {
    // The answers come in the order of SWITCHES, so place pairs each with its row. A stored '
    // Quiet ' becomes 'quiet' and clears the preview box; any other text, empty included, ticks
    // it.
    for (const [place, [id, , offWord]] of SWITCHES.entries()) {
      settingBox(id).checked = switches[place]?.trim().toLowerCase() !== offWord;
    }
  }
  // A stored '0' is not empty text, so it stays 0 and does not turn into 10.
  if (!reminderControls.isEdited) settingBox('remind-minutes').value = minutes || String(REMIND_USUAL);
  if (!quietControls.isEdited) {
    settingBox('quiet-from').value = from;
    settingBox('quiet-to').value = to;
  }
  await fillAtLogin();
}

const storePref = (name: ProgramPreference, value: string): Promise<unknown> => call(vtr.setPref(name, value));

async function saveNotify(): Promise<undefined> {
  // A ticked box is stored as '', so it reads back just like one that was never touched.
  await Promise.all(SWITCHES.map(([id, name, offWord]) => storePref(name, settingBox(id).checked ? '' : offWord)));
  const [isTold, hasSound, isNamed] = SWITCHES.map(([id]) => settingBox(id).checked);
  const how = `${hasSound ? 'with sound' : 'silently'}, ${isNamed ? 'naming the sender' : 'without naming the sender'}`;
  sayShort(
    $('notify-note'),
    isTold
      ? `Notified when mail needs your reply, ${how}.`
      : 'You will not be told when mail arrives. Meeting reminders still work.',
  );
}

async function saveReminders(): Promise<string | undefined> {
  const field = settingBox('remind-minutes');
  const note = $('remind-note');
  const typed = field.value.trim();
  // An empty box gives 0 and so passes the checks below. '7.5' becomes 8. The sign is tested on
  // the typed number, because -0.4 rounds to minus zero, which is not below 0.
  const minutes = Math.round(Number(typed));
  // What is no number at all reads as an empty box.
  if (field.validity.badInput || !Number.isFinite(minutes) || Number(typed) < 0) {
    note.textContent = 'That is not a number of minutes.';
    return note.textContent;
  }
  // An empty box is stored empty, so the usual 10 minutes go on applying, and the note names them.
  await storePref('remind_minutes', typed === '' ? '' : String(minutes));
  const lead = typed === '' ? REMIND_USUAL : minutes;
  note.textContent =
    lead === 0 ? 'Reminders are off.' : `You will be told ${counted(lead, 'minute')} before a meeting.`;
}

async function saveQuiet(): Promise<undefined> {
  const [from, to] = [settingBox('quiet-from').value.trim(), settingBox('quiet-to').value.trim()];
  await Promise.all([storePref('quiet_from', from), storePref('quiet_to', to)]);
  sayShort($('quiet-note'), quietWords(from, to));
}

/** By the rule that notifications go by. */
function quietWords(from: string, to: string): string {
  // Number('') is 0, so without the first test an empty box would pass for midnight. '22' and '7'
  // read as between 22:00 and 7:00; '8' and '08' are equal, so quiet hours are off.
  const isHour = (typed: string): boolean =>
    typed !== '' && Number.isInteger(Number(typed)) && +typed >= 0 && +typed <= 23;
  if (isHour(from) && isHour(to)) {
    return Number(from) === Number(to)
      ? 'Quiet hours are off.'
      : `You will not be interrupted between ${Number(from)}:00 and ${Number(to)}:00.`;
  }
  return from === '' && to === ''
    ? 'Quiet hours are off.'
    : 'Quiet hours are off — both need to be a whole hour from 0 to 23.';
}

/** The operating system keeps this choice, and may be asked to change it elsewhere. */
async function fillAtLogin(): Promise<void> {
  const answer = await call(vtr.launchAtLogin()).catch(() => null);
  if (answer) settingBox('at-login').checked = answer.enabled;
}

settingBox('at-login').addEventListener('change', async () => {
  // The box has already flipped when this event arrives, so the opposite of wanted is what it
  // showed before, and a failure puts that back.
  const wanted = settingBox('at-login').checked;
  const note = $('at-login-note');
  note.textContent = '';
  try {
    const { enabled } = await call(vtr.setLaunchAtLogin(wanted));
    settingBox('at-login').checked = enabled;
    if (enabled !== wanted) note.textContent = 'This computer did not allow that.';
  } catch (failure) {
    settingBox('at-login').checked = !wanted;
    sayShort(note, messageOf(failure));
  }
});
