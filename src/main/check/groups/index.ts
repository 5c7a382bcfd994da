import type { Group } from '../tools.ts';
import { addressBook } from './address-book.ts';
import { addresses } from './addresses.ts';
import { aiAccount } from './ai-account.ts';
import { aiAsksToConnect } from './ai-asks-to-connect.ts';
import { attachments } from './attachments.ts';
import { away } from './away.ts';
import { closing } from './closing.ts';
import { companySignIn } from './company-sign-in.ts';
import { copying } from './copying.ts';
import { crowded } from './crowded.ts';
import { drafts } from './drafts.ts';
import { eventCard } from './event-card.ts';
import { everyMailbox } from './every-mailbox.ts';
import { findingMeetings } from './finding-meetings.ts';
import { firstRun } from './first-run.ts';
import { folders } from './folders.ts';
import { givenUp } from './given-up.ts';
import { goingIn } from './going-in.ts';
import { googleSignIn } from './google-sign-in.ts';
import { googleSoon } from './google-soon.ts';
import { inbox } from './inbox.ts';
import { invitation } from './invitation.ts';
import { inviting } from './inviting.ts';
import { lateTrouble } from './late-trouble.ts';
import { listPane } from './list-pane.ts';
import { longConversation } from './long-conversation.ts';
import { microsoftSignIn } from './microsoft-sign-in.ts';
import { month } from './month.ts';
import { movedMeeting } from './moved-meeting.ts';
import { moving } from './moving.ts';
import { native } from './native.ts';
import { newMailRules } from './new-mail-rules.ts';
import { notFetching } from './not-fetching.ts';
import { otherMailbox } from './other-mailbox.ts';
import { ownReply } from './own-reply.ts';
import { printing } from './printing.ts';
import { readerLayout } from './reader-layout.ts';
import { readerOff } from './reader-off.ts';
import { readerPlaces } from './reader-places.ts';
import { reading } from './reading.ts';
import { recovery } from './recovery.ts';
import { refusedFolders } from './refused-folders.ts';
import { refusedPassword } from './refused-password.ts';
import { reminders } from './reminders.ts';
import { reportingAnswers } from './reporting-answers.ts';
import { requests } from './requests.ts';
import { savedReplies } from './saved-replies.ts';
import { screens } from './screens.ts';
import { search } from './search.ts';
import { selfSaving } from './self-saving.ts';
import { sendAs } from './send-as.ts';
import { sending } from './sending.ts';
import { series } from './series.ts';
import { settings } from './settings.ts';
import { sizes } from './sizes.ts';
import { sorting } from './sorting.ts';
import { subscriptions } from './subscriptions.ts';
import { thisComputer } from './this-computer.ts';
import { updateOffer } from './update-offer.ts';
import { updatesSwitch } from './updates-switch.ts';
import { views } from './views.ts';
import { waitingAnswers } from './waiting-answers.ts';
import { week } from './week.ts';
import { windows } from './windows.ts';
import { writing } from './writing.ts';

/** In this order: each group goes on from what the one before it left on the screen. Mail first, then all else. */
export const groups: readonly Group[] = [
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
  native,
  views,
  month,
  series,
  eventCard,
  reminders,
  inviting,
  movedMeeting,
  waitingAnswers,
  week,
  findingMeetings,
  subscriptions,
  requests,
  addressBook,
  sizes,
  windows,
  crowded,
  ownReply,
  readerOff,
  notFetching,
  newMailRules,
  aiAccount,
  screens,
  closing,
  updateOffer,
  printing,
  refusedFolders,
  thisComputer,
  lateTrouble,
  aiAsksToConnect,
  reportingAnswers,
  googleSoon,
  googleSignIn,
  refusedPassword,
  updatesSwitch,
  goingIn,
  microsoftSignIn,
  companySignIn,
];
