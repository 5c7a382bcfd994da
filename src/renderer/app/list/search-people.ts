import { $ } from '../../kit/elements.ts';
import { suggestPeople } from '../../kit/suggested-people.ts';
import { accountId } from '../state.ts';
import { searchFor } from './search.ts';
import { typedPerson } from './search-words.ts';

const nameBox = $('q', HTMLInputElement);

suggestPeople(nameBox, {
  typed: () => typedPerson(nameBox.value)?.fragment ?? '',
  mailbox: () => accountId,
  lead: () => (typedPerson(nameBox.value)?.key === 'to' ? 'To ' : 'From '),
  most: 6,
  choose(address) {
    const person = typedPerson(nameBox.value);
    if (person) searchFor(`${person.before}${person.key}:${address}`);
  },
});
