import type { MailboxAdded } from '../../../bridge/operations/mailboxes.ts';
import { call } from '../../kit/call.ts';
import { paintMailboxAlert } from '../rail/mailbox-alert.ts';
import { type SignInProvider, setSigningInWith, signingInWith } from '../signing-in.ts';
import { paintConnect } from './guess.ts';

export const addOnProvidersPage = (provider: SignInProvider, email: string): Promise<MailboxAdded> =>
  waitForSignIn(provider, () =>
    call(provider === 'google' ? vtr.addGoogleMailbox(email) : vtr.addMicrosoftMailbox(email)),
  );

export const signInAgain = (provider: SignInProvider, id: number): Promise<unknown> =>
  waitForSignIn(provider, () =>
    call(provider === 'google' ? vtr.signInAgainWithGoogle(id) : vtr.signInAgainWithMicrosoft(id)),
  );

async function waitForSignIn<Answer>(provider: SignInProvider, ask: () => Promise<Answer>): Promise<Answer> {
  setSigningInWith(provider);
  paintWaiting();
  try {
    return await ask();
  } finally {
    setSigningInWith(null);
    paintWaiting();
  }
}

/** Whichever button began it, both stop it. */
function paintWaiting(): void {
  paintConnect();
  paintMailboxAlert();
}

/** Whoever waits for it then hears that it was stopped. */
export function stopSigningIn(): void {
  const stop = signingInWith === 'google' ? vtr.stopGoogleSignIn : vtr.stopMicrosoftSignIn;
  stop().catch(() => {});
}
