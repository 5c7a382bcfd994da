import { frame } from '../frame.ts';
import { CHECKING } from '../switches.ts';

/** Whether found versions go in by themselves. Never set means yes. */
export const PREF = 'update_auto';
/** The version for which Windows' question was answered No. It is never put in by itself again. */
export const DECLINED_PREF = 'update_declined';

export const isOn = (stored: string | null): boolean => (stored ?? '').trim().toLowerCase() !== 'off';

export interface UpdateMoment {
  on: boolean;
  platform: string;
  /** A check run is going on: nothing may be installed under it. */
  behind: boolean;
  sessionEnding: boolean;
  declined: string;
  version: string | null;
  installing: boolean;
}

/** The first reason why a version may not go in by itself now, or null. */
export function holdBack(moment: UpdateMoment): string | null {
  if (!moment.on) return 'switched off';
  if (moment.platform !== 'win32') return 'not Windows';
  if (moment.behind) return 'a check behind the screen';
  if (moment.sessionEnding) return 'Windows is shutting down';
  if (moment.installing) return 'already installing';
  if (!moment.version) return 'nothing ready';
  if (moment.declined === moment.version) return 'Windows was refused for this version';
  return null;
}

export const autoOn = (): boolean => isOn(frame.mailbox?.pref(PREF) ?? null);

export const declinedVersion = (): string => frame.mailbox?.pref(DECLINED_PREF) ?? '';

/** Null when this version may go in by itself now, else why not. */
export const holdBackNow = (version: string | null): string | null =>
  holdBack({
    on: autoOn(),
    platform: process.platform,
    behind: CHECKING,
    sessionEnding: frame.state.sessionEnding,
    declined: declinedVersion(),
    version,
    installing: frame.installerStarted,
  });
