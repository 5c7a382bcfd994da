/*
 * Joins the parts of the address book and offers them to the other views. Some modules are
 * imported only so that their listeners get attached, and must stay though no name is taken from
 * them.
 */
import { call } from '../kit/call.ts';
import { $ } from '../kit/elements.ts';
import { neighbours } from '../kit/neighbours.ts';
import './group-card.ts';
import './review.ts';
import './whole-book.ts';
import { editPerson } from './editor.ts';
import { refreshPeople } from './list.ts';
import { showPerson } from './person-card.ts';
import { emailOf, people } from './state.ts';

/** What other views and checks ask of the address book. */
export const VtrContacts = { refreshPeople, showPerson, state: people };

neighbours.contacts = {
  refresh: refreshPeople,
  showPerson,
  editPerson,
  // A failed read is not caught here and reaches whoever asked.
  async person(id) {
    const person = await call(vtr.contact(id));
    return person && { name: person.display_name, address: emailOf(person.fields) };
  },
};

// Listens on the list itself, because each paint replaces the rows.
$('c-list').addEventListener('click', ({ target }) => {
  const row = target instanceof Element ? target.closest<HTMLElement>('.person') : null;
  if (row) void showPerson(Number(row.dataset.id));
});
