import { icon, make } from './elements.ts';

/** The mark of a message that is kept here although its mail server no longer has it. */
export function goneNote(): HTMLElement {
  const note = make('span', 'gone-note', icon('cloudOff'), 'Gone from the server');
  note.title = 'Your mail server no longer has this message. It is kept on this computer.';
  return note;
}
