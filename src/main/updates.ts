import * as autoupdate from './autoupdate.ts';
import { frame } from './frame.ts';
import { CHECKING } from './switches.ts';

export const autoOn = (): boolean => autoupdate.isOn(frame.mailbox?.pref(autoupdate.PREF) ?? null);

export const declinedVersion = (): string => frame.mailbox?.pref(autoupdate.DECLINED_PREF) ?? '';

/** Null when this version may go in by itself now, else why not. */
export const holdBackNow = (version: string | null): string | null =>
  autoupdate.holdBack({
    on: autoOn(),
    platform: process.platform,
    behind: CHECKING,
    sessionEnding: frame.state.sessionEnding,
    declined: declinedVersion(),
    version,
    installing: frame.installerStarted,
  });
