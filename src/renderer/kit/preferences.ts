import type { PreferenceName } from '../../bridge/operations/preferences.ts';

/** A preference of the whole program. Unset and unreadable are both the empty text, which always means the usual. */
export async function readPref(name: PreferenceName): Promise<string> {
  const answer = await vtr.pref(name).catch(() => null);
  return answer?.ok ? (answer.data.value ?? '') : '';
}

/** For choices that take effect at once: a failed save is not worth a word, the screen keeps the choice. */
export function savePref(name: PreferenceName, value: string): void {
  vtr.setPref(name, value).catch(() => {});
}
