import type { Group } from '../tools.ts';
import { addresses } from './addresses.ts';
import { attachments } from './attachments.ts';
import { away } from './away.ts';
import { copying } from './copying.ts';
import { drafts } from './drafts.ts';
import { everyMailbox } from './every-mailbox.ts';
import { firstRun } from './first-run.ts';
import { folders } from './folders.ts';
import { givenUp } from './given-up.ts';
import { inbox } from './inbox.ts';
import { invitation } from './invitation.ts';
import { listPane } from './list-pane.ts';
import { longConversation } from './long-conversation.ts';
import { moving } from './moving.ts';
import { otherMailbox } from './other-mailbox.ts';
import { readerLayout } from './reader-layout.ts';
import { readerPlaces } from './reader-places.ts';
import { reading } from './reading.ts';
import { recovery } from './recovery.ts';
import { savedReplies } from './saved-replies.ts';
import { search } from './search.ts';
import { selfSaving } from './self-saving.ts';
import { sendAs } from './send-as.ts';
import { sending } from './sending.ts';
import { settings } from './settings.ts';
import { sorting } from './sorting.ts';
import { writing } from './writing.ts';

/** In this order: each group goes on from what the one before it left on the screen. */
export const firstPass: readonly Group[] = [
  firstRun,
  inbox,
  reading,
  sending,
  moving,
  givenUp,
  otherMailbox,
  sendAs,
  writing,
  drafts,
  recovery,
  readerLayout,
  readerPlaces,
  everyMailbox,
  savedReplies,
  search,
  selfSaving,
  longConversation,
  listPane,
  copying,
  sorting,
  invitation,
  addresses,
  folders,
  attachments,
  settings,
  away,
];
