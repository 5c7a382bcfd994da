/*
 * Makes one sync meet a refused sign-in and reads the banner that follows. The refusal is queued
 * before `syncNow`, as the sync is what runs into it; the page first refreshes its mailboxes and
 * switches to the account.
 */
import { OWN } from '../seed.ts';
import { bannerOf, forgetRefusals, lendPasswords, meetConnections, refusalOf } from '../signing-in.ts';
import type { CheckTools } from '../tools.ts';

/** As Google's mail server puts it. */
const REFUSAL = '3 NO [AUTHENTICATIONFAILED] Invalid credentials (Failure)';

/** A mailbox at Google whose app password has ended says so, and takes a new one in place. */
export async function refusedPassword(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  const { accountId } = t;
  // The braces set how long the two loans last. They end in reverse order, connections before
  // passwords, and both are over before `forgetRefusals` runs.
  {
    using _lent = lendPasswords();
    using connections = meetConnections();
    // The account's host is given here by hand, and the banner's wording about an app password is
    // checked against it further down.
    connections.refusals.push(refusalOf(REFUSAL, { host: 'imap.gmail.com', appShaped: true }));
    await t.page(async ({ neighbours, switchAccount, syncNow }, id) => {
      await neighbours.mail?.refreshMailboxes();
      await switchAccount(id);
      await syncNow();
    }, accountId);
    const banner = await bannerOf(t);
    t.say(banner.head === `${OWN} is not fetching mail`, 'a mailbox whose password is refused is named', banner.head);
    t.say(banner.fix === 'Enter the password', 'with the way to mend it', banner.fix);
    t.say(
      banner.why.startsWith('Google did not accept that app password.') &&
        banner.why.endsWith('Your messages stay where they are.'),
      "Google's own reason is told, and that no mail is lost",
      banner.why,
    );
    await t.photograph('batch10-gmail-fix.png');
  }
  await forgetRefusals(t);
}
