// What only listens stands here: no other module asks for it.
import '../addresses.ts';
import './card-order.ts';
import './composer/discard.ts';
import './composer/suggestions.ts';
import './list/search-people.ts';
import './pointer/rail-events.ts';
import './pointer/row-events.ts';
import './pointer/undo-button.ts';
import './published.ts';
import './setup/sign-in-again.ts';
import './triage/bulk.ts';
import { placeSavedReplies } from './composer/saved-replies.ts';
import { start } from './start.ts';
import { paintStaticIcons } from './static-icons.ts';

paintStaticIcons();
placeSavedReplies();
// The imports above have run by now, so the listeners they attach while loading are in place
// before `start` begins. Its promise is not waited for.
void start();
