import { call } from '../kit/call.ts';
import { $, onPress } from '../kit/elements.ts';
import { noteAboveList } from '../kit/notices.ts';

/** Offers to open email links here, when the main process says so: it knows whether there is anything to choose. */
export async function askToBeTheEmailApp(): Promise<void> {
  const answer = await call(vtr.emailApp()).catch(() => null);
  $('email-app-ask').hidden = !answer?.ask;
}

/** The line stays: only the system can make the choice, and the person may come back without one. */
async function chooseEmailApp(): Promise<void> {
  const answer = await call(vtr.chooseEmailApp()).catch(() => null);
  if (!answer?.opened) noteAboveList('Windows Settings did not open. Try Settings ▸ Apps ▸ Default apps.');
}

function neverAskEmailApp(): void {
  $('email-app-ask').hidden = true;
  call(vtr.neverAskEmailApp()).catch(() => {});
}

onPress($('email-app-choose'), chooseEmailApp);
onPress($('email-app-never'), neverAskEmailApp);
// A choice made in the system's settings takes the question away.
addEventListener('focus', () => {
  if (!$('email-app-ask').hidden) void askToBeTheEmailApp();
});
