import type { ProgramPreference } from '../../bridge/operations/preferences.ts';

type Reader = (name: ProgramPreference) => string | null;

export interface QuietWindow {
  startHour: number | null;
  endHour: number | null;
}

/** A blank box means that no hour is set; it must never become midnight. */
function hour(stored: string | null): number | null {
  const text = (stored ?? '').trim();
  const value = Number(text);
  return text !== '' && Number.isInteger(value) && value >= 0 && value <= 23 ? value : null;
}

export const quietWindow = (read: Reader): QuietWindow => ({
  startHour: hour(read('quiet_from')),
  endHour: hour(read('quiet_to')),
});

export interface NotificationSwitches {
  mail: boolean;
  sound: boolean;
  /** Names the sender and the subject. */
  preview: boolean;
}

/** Only its own off-word switches a thing off, so that a person who never chose is told of new mail. */
export function notifySettings(read: Reader): NotificationSwitches {
  const reads = (name: ProgramPreference, offWord: string): boolean =>
    (read(name) ?? '').trim().toLowerCase() === offWord;
  return {
    mail: !reads('notify_mail', 'off'),
    sound: !reads('notify_sound', 'off'),
    preview: !reads('notify_preview', 'quiet'),
  };
}

const DEFAULT_LEAD_MINUTES = 10;

export function reminderLead(read: Reader): number {
  const stored = (read('remind_minutes') ?? '').trim();
  return stored === '' ? DEFAULT_LEAD_MINUTES : Number(stored);
}
