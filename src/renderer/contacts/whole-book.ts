/*
 * Runs the rail's three jobs on the whole address book: adding people from mail, importing a file
 * and exporting one. Each hands its work to doneTo, which shows progress, then the closing
 * sentence, and refreshes the people. The work turns its own failures into sentences, so these are
 * told in the same way as a success.
 */
import { call, why } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import { counted } from '../kit/words.ts';
import { refreshPeople } from './list.ts';
import { tellPeople } from './message.ts';

// What the rail's buttons do to the book as a whole.

/** `work` answers what to say at the end, or null where nothing happened. */
async function doneTo(button: string, doing: string, work: () => Promise<string | null>): Promise<void> {
  // Keeps the same job from being started twice; the finally block frees the button even if the
  // work throws.
  $(button, HTMLButtonElement).disabled = true;
  // In steps of ten: a screen reader says each.
  const unheard = vtr.onBookProgress((share) => tellPeople(`${doing} ${Math.floor(share * 10) * 10}%`));
  let said: string | null;
  try {
    said = await work();
  } finally {
    // Progress is no longer listened for once the work ends, so that a late percentage does not
    // replace the closing sentence.
    unheard();
    $(button, HTMLButtonElement).disabled = false;
  }
  // After a cancelled file choice there is nothing to tell and nothing to refresh.
  if (said === null) return;
  tellPeople(said);
  await refreshPeople();
}

/**
 * With added 0 and considered 40 it says that all 40 are already here.
 */
const seedWords = ({ added, considered }: { added: number; considered: number }): string =>
  added > 0
    ? `Added ${counted(added, 'person', 'people')} from your mail.`
    : `Nothing new — all ${considered} of them are already here.`;

$('c-seed').addEventListener('click', () =>
  doneTo('c-seed', 'Looking through your mail…', async () => {
    // Without a mail view, or without a mailbox in it, 0 is sent.
    const mailbox = neighbours.mail?.mailbox() ?? 0;
    return call(vtr.seedContacts(mailbox, null)).then(seedWords, (failure) => why(failure, 'Nothing could be added.'));
  }),
);

$('c-import').addEventListener('click', () =>
  doneTo('c-import', 'Reading the file…', async () => {
    try {
      const read = await call(vtr.importContacts(null));
      return 'cancelled' in read ? null : `${read.found} in the file: ${read.added} new, ${read.updated} updated.`;
    } catch (failure) {
      return why(failure, 'That file could not be read.');
    }
  }),
);

$('c-export').addEventListener('click', () =>
  doneTo('c-export', 'Writing the file…', async () => {
    try {
      const written = await call(vtr.exportContacts(null));
      if ('cancelled' in written) return null;
      // The second sentence appears only when some contacts were left out of the file; a count of
      // 0 adds nothing.
      const without = written.unreadable ? ` ${written.unreadable} could not be read and are not in the file.` : '';
      return `Saved ${counted(written.cards, 'contact')}.${without}`;
    } catch (failure) {
      return why(failure, 'That could not be saved.');
    }
  }),
);
