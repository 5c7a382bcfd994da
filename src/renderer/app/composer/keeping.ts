import { notWrongAnyMore, wentWrong, whenAlertGoes } from '../../kit/failure.ts';
import { said } from '../../kit/notices.ts';
import { namesOf } from '../../kit/words.ts';
import type { Autosave } from './autosave.ts';
import { afterDraftChange } from './draft-count.ts';

/** Closed messages whose last words could not be written. No other place holds these words. */
const unkept = new Set<Autosave>();

export const keptWithout = (files: string[]): string => `Kept in Drafts without ${namesOf(files)}.`;

/** Closes a message into Drafts. Answers whether its words are there; until they are, it is tried again. */
export async function keepInDrafts(
  autosave: Autosave,
  failed = 'Your message could not be kept in Drafts.',
): Promise<boolean> {
  // What has waited longer comes first.
  keepWhatIsLeft();
  let missing: string[];
  try {
    missing = await autosave.close();
  } catch (failure) {
    unkept.add(autosave);
    wentWrong(failed, failure, keepWhatIsLeft);
    return false;
  }
  notWrongAnyMore(failed);
  autosave.letGoOfFiles();
  if (missing.length > 0) said(keptWithout(missing));
  await afterDraftChange();
  return autosave.row !== null;
}

export function keepWhatIsLeft(): void {
  const waiting = [...unkept];
  unkept.clear();
  for (const autosave of waiting) void keepInDrafts(autosave);
}

// The alert is all that tells of them.
whenAlertGoes(keepWhatIsLeft);
