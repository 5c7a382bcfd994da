import { built } from '../../frame.ts';
import { guessSettingsDeep, useGoogleSignIn } from '../../mailbox/providers.ts';
import { googleCanSignIn } from '../../sign-in/clients.ts';
import { AT_GOOGLE_BY_HAND, addAtGoogle, GMAIL, mailboxAt, typeAddress } from '../signing-in.ts';
import { type CheckTools, replaced } from '../tools.ts';

const COMPANY = 'robin@workshop.invalid';

/** A copy that cannot sign in with Google asks nobody for a password that would not work there. */
export async function googleSoon(t: CheckTools): Promise<void> {
  const asked: string[] = [];
  const connect = async ({ host }: { host: string }) => {
    asked.push(host);
    throw new Error('Nothing should connect.');
  };
  using _connections = replaced(built('mailbox'), { connect });
  useGoogleSignIn(false);

  const gmail = await typeAddress(t, GMAIL);
  t.say(gmail.note === 'Gmail is coming soon.' && !gmail.isWarning, 'Gmail is announced, not warned of', gmail.note);
  t.say(!gmail.canPress && !gmail.asksPassword && gmail.steps.length === 0, '⛔ and no password is asked for');
  await t.photograph('batch15-gmail-soon.png');

  // Once it is known who runs a domain's mail, nobody is asked again.
  await guessSettingsDeep(COMPANY, { resolveMx: async () => ['smtp.google.com'] });
  const company = await typeAddress(t, COMPANY);
  t.say(
    company.note === 'Google Workspace is coming soon.' && !company.canPress && !company.asksPassword,
    'nor for the mailbox of a company at Google',
    company.note,
  );

  const refusal = await addAtGoogle(t);
  t.say(
    refusal === "GMAIL_SOON: Gmail is coming soon, so a Gmail mailbox can't be added yet.",
    "⛔ Google's server typed by hand is refused",
    refusal,
  );
  const added = [GMAIL, COMPANY, AT_GOOGLE_BY_HAND].filter(mailboxAt);
  t.say(asked.length === 0 && added.length === 0, '⛔ nothing was tried, nothing added', [...asked, ...added].join());

  await t.press('#setup-back');
  useGoogleSignIn(googleCanSignIn());
}
