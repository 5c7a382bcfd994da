import { neighbours } from '../kit/neighbours.ts';
import './passing-time.ts';
import './pointer.ts';
import './save.ts';
import './search.ts';
import './steps.ts';
import './tell-guests.ts';
import { keepsUnsaved } from './card.ts';
import { whenTextOf } from './day.ts';
import { openEvent } from './editor.ts';
import { sayOnGrid } from './note.ts';
import { openCalendar } from './open.ts';
import { paint } from './paint.ts';
import { afterRailChange } from './rail.ts';
import { cal } from './state.ts';
import { showView } from './views.ts';

afterRailChange.reopen = openCalendar;

/** What other views and checks ask of the calendar. */
export const VtrCalendar = {
  showView,
  sayOnGrid,
  openCalendar,
  paint,
  openEvent,
  keepsUnsaved,
  whenTextOf,
  /** Null when it is not on screen. */
  occurrenceById: (id: string) => cal.drawn.get(id) ?? null,
  state: cal,
};

neighbours.calendar = VtrCalendar;
