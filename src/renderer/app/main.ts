import '../addresses.ts';
import './card-order.ts';
import './list/row-events.ts';
import './list/search-people.ts';
import './published.ts';
import './composer/suggestions.ts';
import './sync-status.ts';
import { placeSavedReplies } from './composer/saved-replies.ts';
import { start } from './start.ts';
import { paintStaticIcons } from './static-icons.ts';

paintStaticIcons();
placeSavedReplies();
void start();
