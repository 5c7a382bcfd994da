/*
 * Fills the card with sets of people who share an address, and merges a set into the person who is
 * kept. The sets are those in people.dupes, which showDuplicates loads for the rail; the rail's
 * button opens them here. After a merge the people, groups and sets are refreshed, and the card is
 * drawn again from the sets that remain, or emptied when there are none.
 */
import type { DuplicateSet, MergeResult } from '../../bridge/operations/address-book.ts';
import { call, why } from '../kit/call.ts';
import { $, make, textButton } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { inTwoPresses } from '../kit/second-press.ts';
import { counted } from '../kit/words.ts';
import { drawPeople } from './list.ts';
import { tellPeople } from './message.ts';
import { beginCard, emptyCard } from './person-card.ts';
import { showDuplicates, showGroups } from './rail.ts';
import { people } from './state.ts';
import { theirs, theirsInLine } from './their-words.ts';

/** Whoever took in the same file twice has thousands. The next ones come as these are settled. */
const SETS_AT_ONCE = 50;

const CANNOT_BE_UNDONE =
  'These people share an email address. Keeping one folds the others into it: every address, number and note they have is carried over, and the name is the one you keep. There is no undo.';

/** People who share an address. Which of them stays is the person's choice. */
function reviewDuplicates(): void {
  // Clears the picked person and open group, and makes a person's card that is still loading drop
  // its answer instead of covering the sets.
  beginCard({});
  const warning = make('p');
  sayShort(warning, CANNOT_BE_UNDONE, 'These people share an address. Keeping one can’t be undone.');
  // With 120 sets, 50 are drawn and a line tells of the other 70. At 50 or fewer this is zero or
  // negative, and the line is left out.
  const more = people.dupes.length - SETS_AT_ONCE;
  $('c-card').replaceChildren(
    make('header', 'person-head', make('h2', '', 'The same person, twice')),
    warning,
    ...people.dupes.slice(0, SETS_AT_ONCE).map(setOfPeople),
    ...(more > 0 ? [make('p', 'fine', `${counted(more, 'more set')} after these.`)] : []),
  );
}

function setOfPeople({ address, people: sharing }: DuplicateSet): HTMLElement {
  const lines = sharing.map((person) => {
    const keep = textButton('Keep this one');
    // Everyone else in the set is folded into this one: of 4, 7 and 9, keeping 7 merges 4 and 9
    // into it.
    inTwoPresses(keep, () =>
      keepOne(
        person.id,
        sharing.map(({ id }) => id).filter((id) => id !== person.id),
      ),
    );
    return make(
      'div',
      'dupe-row',
      make('span', 'dupe-who', theirs(person.name), ' — ', ...theirsInLine(whatTheyHave(person))),
      keep,
    );
  });
  return make('section', 'dupe-rows', make('h3', '', address), ...lines);
}

/**
 * A missing note or card gives false and a missing title null; the filter keeps only strings, so
 * neither reaches the line.
 */
function whatTheyHave({ fields, organisation, title, hasNote, hasCard }: DuplicateSet['people'][number]): string[] {
  return [
    counted(fields, 'way to reach them', 'ways to reach them'),
    organisation,
    title,
    hasNote && 'a note',
    hasCard && 'an imported card',
  ].filter((words) => typeof words === 'string');
}

async function keepOne(id: number, others: number[]): Promise<void> {
  try {
    tellPeople(resultWords(await call(vtr.mergeContacts(id, others))));
  } catch (failure) {
    // The sets stay on the card as they were drawn.
    return tellPeople(why(failure, 'Those could not be merged.'));
  }
  // All are waited for, because showDuplicates replaces people.dupes, which the next line counts.
  await Promise.all([drawPeople(), showGroups(), showDuplicates()]);
  if (people.dupes.length > 0) reviewDuplicates();
  else emptyCard();
}

function resultWords({ merged, added, cardsLost }: MergeResult): string {
  // The kept person is not in merged, hence the one more: merged 2, added 4 and cardsLost 0 give
  // "Merged 3 into one, 4 more brought across."
  const parts = [
    `Merged ${merged + 1} into one`,
    added > 0 && `${added} more brought across`,
    cardsLost > 0 && `${counted(cardsLost, 'imported card')} could not be kept`,
  ];
  return `${parts.filter(Boolean).join(', ')}.`;
}

$('c-dupes-go').addEventListener('click', reviewDuplicates);
