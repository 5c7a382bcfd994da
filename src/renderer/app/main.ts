import '../addresses.ts';
import './undo.ts';
import './sync-status.ts';
import './ask.ts';
import './views.ts';
import './refused-sign-in.ts';
import './list/rows.ts';
import './list/recovery.ts';
import './composer/composer.ts';
import './composer/state.ts';
import './rail/mailboxes.ts';
import './rail/mailbox-alert.ts';
import './rail/get-mail.ts';
import './reader/reader.ts';
import { paintStaticIcons } from './static-icons.ts';

paintStaticIcons();
