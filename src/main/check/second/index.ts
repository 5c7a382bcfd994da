import type { Group } from '../tools.ts';
import { addressBook } from './address-book.ts';
import { aiAccount } from './ai-account.ts';
import { aiAsksToConnect } from './ai-asks-to-connect.ts';
import { closing } from './closing.ts';
import { companySignIn } from './company-sign-in.ts';
import { crowded } from './crowded.ts';
import { eventCard } from './event-card.ts';
import { findingMeetings } from './finding-meetings.ts';
import { goingIn } from './going-in.ts';
import { googleSignIn } from './google-sign-in.ts';
import { googleSoon } from './google-soon.ts';
import { inviting } from './inviting.ts';
import { lateTrouble } from './late-trouble.ts';
import { microsoftSignIn } from './microsoft-sign-in.ts';
import { month } from './month.ts';
import { movedMeeting } from './moved-meeting.ts';
import { native } from './native.ts';
import { newMailRules } from './new-mail-rules.ts';
import { notFetching } from './not-fetching.ts';
import { ownReply } from './own-reply.ts';
import { printing } from './printing.ts';
import { readerOff } from './reader-off.ts';
import { refusedFolders } from './refused-folders.ts';
import { refusedPassword } from './refused-password.ts';
import { reminders } from './reminders.ts';
import { reportingAnswers } from './reporting-answers.ts';
import { requests } from './requests.ts';
import { screens } from './screens.ts';
import { series } from './series.ts';
import { sizes } from './sizes.ts';
import { subscriptions } from './subscriptions.ts';
import { thisComputer } from './this-computer.ts';
import { updateOffer } from './update-offer.ts';
import { updatesSwitch } from './updates-switch.ts';
import { views } from './views.ts';
import { waitingAnswers } from './waiting-answers.ts';
import { week } from './week.ts';
import { windows } from './windows.ts';

/** The calendar and what else is not mail. In this order, and after the first pass. */
export const secondPass: readonly Group[] = [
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
