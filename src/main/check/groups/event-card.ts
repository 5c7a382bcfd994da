/*
 * Opens the dentist meeting from the calendar and compares its card with what was entered: name,
 * times, zone, guests, fields and buttons. Everything is gathered in one call to the page, and the
 * checks then work on that snapshot. The card is closed at the end so that it does not cover what
 * follows.
 */
import { COLLEAGUE, CORRESPONDENT } from '../seed.ts';
import type { CheckTools } from '../tools.ts';
import { openDentist } from './calendar-steps.ts';

/** The card of a meeting shows it as it was made, and offers what can be done to it. */
export async function eventCard(t: CheckTools): Promise<void> {
  t.say(await openDentist(t), 'a meeting opens from its day');
  const seen = await t.page(({ $ }) => {
    const value = (id: string) => $(id, HTMLInputElement).value;
    const fields = [...$('event-editor').querySelectorAll<HTMLElement>('.field :is(input, select)')];
    // Unevenness is the tallest field less the shortest: heights of 38, 38 and 40 give 2, which
    // just passes.
    const heights = fields.map(({ offsetHeight }) => offsetHeight);
    const shown = [...$('event-editor').querySelectorAll<HTMLElement>('.button-row button')];
    // Cutting the first ten characters drops the date, which may vary, and keeps the time:
    // "2030-05-14T15:00" becomes "T15:00".
    return {
      what: value('ev-summary'),
      starts: value('ev-start').slice(10),
      ends: value('ev-end').slice(10),
      guests: value('ev-guests'),
      zone: $('ev-zone', HTMLSelectElement).value,
      zones: $('ev-zone').childElementCount,
      fields: fields.length,
      bordered: fields.filter((field) => {
        // Both style and width are asked for, as either one alone can leave a field without a
        // visible frame.
        const { borderTopStyle, borderTopWidth } = getComputedStyle(field);
        return borderTopStyle !== 'none' && borderTopWidth !== '0px';
      }).length,
      uneven: Math.max(...heights) - Math.min(...heights),
      buttons: shown
        .filter(({ offsetHeight }) => offsetHeight > 0)
        .map(({ textContent }) => textContent.trim())
        .join(', '),
    };
  });
  t.say(seen.what === 'Dentist', 'it is the one that was pressed', seen.what);
  const when = `${seen.starts}-${seen.ends} ${seen.zone}`;
  t.say(when === 'T15:00-T16:00 Europe/London', '⭐ at the time and in the zone it was made', when);
  t.say(seen.guests === `${COLLEAGUE.address}, ${CORRESPONDENT}`, 'with its guests, to be changed', seen.guests);
  t.say(seen.zones > 400, 'any zone can be chosen', seen.zones);
  t.say(
    seen.fields === 9 && seen.bordered === 9 && seen.uneven <= 2,
    'its nine fields are of one shape',
    `${seen.bordered} of ${seen.fields} framed, ${seen.uneven}px uneven`,
  );
  // The hidden buttons were filtered out, and the rest are compared as one string. A missing
  // button, an extra one or a changed order all fail here.
  t.say(
    seen.buttons === 'Save, Send invitations, Cancel and tell guests, Save as a file, Delete',
    '⛔ it offers what can be done to one meeting, and no date to skip',
    seen.buttons,
  );
  await t.press('#event-close');
}
