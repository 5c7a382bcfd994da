import { call, messageOf } from '../kit/call.ts';
import { $, make } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { refreshSettings } from './card.ts';

/** The first line may be long. What to do next follows on a line of its own, where nobody has to open it. */
function setupNote(text: string): void {
  const [said, ...next] = text.split('\n');
  const first = make('div');
  sayShort(first, said);
  $('setup-note').replaceChildren(first, ...next.map((line) => make('div', '', line)));
  $('setup-note').hidden = text === '';
  // It stands below the buttons at the end of a long pane.
  $('setup-note').scrollIntoView({ block: 'nearest' });
}

const buttons = ['setup-save', 'setup-bring'].map((id) => $(id, HTMLButtonElement));

/** One at a time: a file dialog is open, or the file is being worked through. Null leaves the line as it is. */
async function withSetupFile(failed: string, work: () => Promise<string | null>): Promise<void> {
  for (const button of buttons) button.disabled = true;
  try {
    const said = await work();
    if (said !== null) setupNote(said);
  } catch (failure) {
    setupNote(`${failed}${messageOf(failure)}`);
  }
  for (const button of buttons) button.disabled = false;
}

const copySetup = async (): Promise<string> => {
  const answer = await call(vtr.saveSetup());
  if (!answer.saved) return answer.why ?? '';
  const without = answer.hasPhotographs ? '' : ' The photographs of your contacts were too much for it.';
  return `Saved. Bring it back in Mail on the new computer.${without}${answer.unreadable}`;
};

const bringBack = async (): Promise<string | null> => {
  const answer = await call(vtr.bringSetupBack());
  if (!answer.brought) return answer.why ?? null;
  // Any of them may have changed.
  await refreshSettings().catch(() => {});
  return answer.said;
};

$('setup-save').addEventListener('click', () => void withSetupFile('Could not save it: ', copySetup));
$('setup-bring').addEventListener('click', () => void withSetupFile('', bringBack));
