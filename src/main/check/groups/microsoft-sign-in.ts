/*
 * Takes one Hotmail address through signing in, losing that sign-in, mending it and being removed,
 * with a Microsoft that answers as the checks tell it to. The order is fixed, because the later
 * steps work on the mailbox and the stored key that the earlier ones left behind. What atMicrosoft
 * hands out is shared between them: refusals put into it steer the answers, and the pages,
 * requests and connections gathered in it are what gets judged.
 */
import { ISSUER, PERSONAL_TENANT, SAY } from '../../sign-in/mssignin.ts';
import {
  type AtMicrosoft,
  atMicrosoft,
  bannerOf,
  forgetRefusals,
  KEY_REFUSED,
  lendPasswords,
  mailboxAt,
  refusalOf,
  removeMailbox,
  secretOf,
  signIn,
  typeAddress,
} from '../signing-in.ts';
import type { CheckTools } from '../tools.ts';

/** Taken for one of Microsoft's, and nobody runs this domain. */
const HOTMAIL = 'robin@hotmail.invalid';
const SERVER = { host: 'outlook.office365.com', viaToken: true };

/** A Hotmail mailbox signs in on Microsoft's own page, and once more when Microsoft has ended that. */
export async function microsoftSignIn(t: CheckTools): Promise<void> {
  await atMicrosoft({ tid: PERSONAL_TENANT, iss: ISSUER, email: HOTMAIL }, async (there) => {
    await checkForm(t);
    await checkAdding(t, there);
    await checkEnded(t, there);
    // Looked up while the mailbox is still there: its id leads to the stored key, and the address
    // no longer finds it after the removal.
    const id = mailboxAt(HOTMAIL)?.id ?? 0;
    await removeMailbox(t, HOTMAIL);
    t.say(!mailboxAt(HOTMAIL) && secretOf(id, 'ms_refresh') === null, '⛔ removed, it leaves no key behind');
  });
}

async function checkForm(t: CheckTools): Promise<void> {
  const form = await typeAddress(t, HOTMAIL);
  t.say(
    form.why.includes('Mail never sees your Microsoft password') && !form.asksPassword,
    'a Hotmail address asks for no password',
    form.note,
  );
  t.say(form.canPress && form.button === 'Sign in with Microsoft', 'but for a sign-in with Microsoft', form.button);
  const [first] = form.steps;
  t.say(
    form.steps.length === 2 &&
      /Forwarding and IMAP/.test(first?.text ?? '') &&
      first?.button === 'Open Outlook.com settings' &&
      first.link.startsWith('https://outlook.live.com/'),
    'and first for a switch in its settings, which it opens',
    first?.text,
  );
  await t.photograph('batch12-hotmail-sign-in.png');
}

async function checkAdding(t: CheckTools, { microsoft, pages, connections }: AtMicrosoft): Promise<void> {
  // Put in before the sign-in starts, so that adding the mailbox has to get past a refused
  // connection.
  connections.refusals.push(refusalOf('User is authenticated but not connected.', SERVER));
  const added = await signIn(t, HOTMAIL);
  const id = added?.id ?? 0;
  t.say(added?.signIn === 'microsoft', "⭐ the mailbox is added on Microsoft's page, which refuses at random");
  t.say(
    microsoft.holds(secretOf(id, 'ms_refresh') ?? '') && secretOf(id, 'imap_password') === null,
    '⛔ its key alone is kept, sealed',
  );
  const asked = connections.asked.filter(({ user }) => user === HOTMAIL);
  // The count is needed because every() also holds for an empty list: no connection at all would
  // pass as no password sent.
  t.say(
    asked.length > 2 && asked.every(({ accessToken, pass }) => accessToken && !pass),
    '⛔ no password ever goes to its server',
    `${asked.length} connections`,
  );
  const page = pages[0]?.searchParams;
  // False as well when no page was opened, and the check below then stops before it reads from a
  // page that is not there.
  const isAsked = pages[0]?.pathname === '/consumers/oauth2/v2.0/authorize' && page?.get('login_hint') === HOTMAIL;
  t.say(
    isAsked && page.get('prompt') === 'select_account' && page.get('code_challenge_method') === 'S256',
    'the page knew the address, and lets the person choose the account',
    page,
  );
  const isBack = await t.page(({ $ }) => $('mail').offsetHeight > 0 && $('setup').offsetHeight === 0);
  t.say(isBack, 'the mail follows at once');
  await t.photograph('batch12-signed-in.png');
}

async function checkEnded(t: CheckTools, { microsoft, pages, connections }: AtMicrosoft): Promise<void> {
  const id = mailboxAt(HOTMAIL)?.id ?? 0;
  // Kept to compare with at the end, where the same id must hold a different key.
  const ended = secretOf(id, 'ms_refresh');
  {
    // Given back at the closing brace, even when a step throws, and so before the last
    // forgetRefusals.
    using _lent = lendPasswords();
    await forgetRefusals(t);
    // In force until it is put back to null further down, which has to come before the button that
    // mends the sign-in is pressed.
    microsoft.refusal = { status: 400, body: '{"error": "invalid_grant"}' };
    connections.refusals.push(refusalOf(KEY_REFUSED, SERVER));
    await t.page(({ syncNow }) => syncNow());
    const banner = await bannerOf(t);
    const renewals = microsoft.asked.filter(({ fields }) => fields.grant_type === 'refresh_token');
    // Joined, the paths also tell how often a renewal was asked for: two would read as the path
    // twice with a comma between, and the comparison below would fail.
    const where = renewals.map(({ path }) => path).join();
    t.say(banner.head === `${HOTMAIL} is not fetching mail`, 'a sign-in that Microsoft ended is told', banner.head);
    t.say(
      banner.why === SAY.SIGN_IN_AGAIN.message && where === '/consumers/oauth2/v2.0/token',
      'with the reason, asked for once where people sign in',
      `${where} ${banner.why}`,
    );
    t.say(banner.fix === 'Sign in again', 'and with the way to mend it', banner.fix);
    await t.photograph('batch12-sign-in-again.png');

    microsoft.refusal = null;
    await t.press('#mailbox-alert-fix');
    const isMended = await t.until(({ $ }) => $('mailbox-alert').hidden);
    const renewed = secretOf(id, 'ms_refresh') ?? '';
    // The two pages are one for adding the mailbox and one for mending it.
    t.say(
      isMended && pages.length === 2 && renewed !== ended && microsoft.holds(renewed) && mailboxAt(HOTMAIL)?.id === id,
      '⛔ which brings a new key to the same mailbox',
    );
  }
  await forgetRefusals(t);
}
