// What only listens stands here: no other module asks for it.
import './kit/addresses.ts';
import './kit/cards.ts';
import './kit/focus.ts';
import './app/composer/discard.ts';
import './app/composer/suggestions.ts';
import './app/list/search-people.ts';
import './app/new-day.ts';
import './app/pointer/rail-events.ts';
import './app/pointer/row-events.ts';
import './app/pointer/undo-button.ts';
import './app/published.ts';
import './app/setup/sign-in-again.ts';
import './app/triage/bulk.ts';
import './ai/index.ts';
import './calendar/index.ts';
import './contacts/index.ts';
import './settings/index.ts';
import { placeSavedReplies } from './app/composer/saved-replies.ts';
import { start } from './app/start.ts';
import { wireViewTabs } from './calendar/views.ts';
import { paintStaticIcons } from './kit/static-icons.ts';

// The imported modules have been evaluated by now. This must run once: each run prepends an icon
// to every element that names one, so a second would draw them twice.
paintStaticIcons();
placeSavedReplies();
wireViewTabs();
// Nothing waits for the start to finish; the three calls above have returned before it begins.
void start();
