/*
 * Plays a company's sign-in with Microsoft from the form to a renewed key, with atMicrosoft
 * answering in place of the real service. The first attempt is refused for want of approval; then
 * the usual visit is put back and the same address signs in. After that one connection is made to
 * fail, so that a sync has to renew the key, and the path of that request shows which directory
 * was asked. The mailbox is removed at the end, inside the same callback.
 */
import { randomUUID } from 'node:crypto';
import { MICROSOFT_CLIENT_ID } from '../../config.ts';
import { built } from '../../frame.ts';
import { configOf } from '../../mailbox/config.ts';
import { guessSettingsDeep, MS_WORK_SERVERS } from '../../mailbox/providers.ts';
import { LOGIN } from '../../sign-in/mssignin.ts';
import {
  atMicrosoft,
  KEY_REFUSED,
  mailboxAt,
  refusalOf,
  removeMailbox,
  secretOf,
  signIn,
  typeAddress,
} from '../signing-in.ts';
import type { CheckTools } from '../tools.ts';

/**
 * Names under .invalid are reserved and never resolve, so no real mail server can answer for this
 * one.
 */
const DOMAIN = 'harbour-works.invalid';
const OFFICE = `robin@${DOMAIN}`;

/** A company's mailbox on Microsoft 365 waits for its IT, then signs in and is renewed at the company's own directory. */
export async function companySignIn(t: CheckTools): Promise<void> {
  // New for each run, so where it turns up later, in the stored settings and in the renewal's
  // path, it can only have come from this account.
  const tenant = randomUUID();
  const account = { tid: tenant, iss: `${LOGIN}/${tenant}/v2.0`, preferred_username: OFFICE };
  await atMicrosoft(account, async ({ microsoft, pages, connections }) => {
    await checkForm(t);

    // Kept so that the usual way through the sign-in can be put back after the refusal.
    const { visit } = microsoft;
    // Comes back at once with the error that Microsoft gives when only an administrator may
    // consent.
    microsoft.visit = () =>
      microsoft.comeBack({ error: 'access_denied', error_description: 'AADSTS90094: only an admin can grant this.' });
    await t.press('#btn-connect');
    await t.until(({ $ }) => $('setup-error').offsetHeight > 0);
    const refusal = await t.page(({ $ }) => $('setup-error').textContent);
    t.say(
      refusal.startsWith("Your company's IT has to approve Mail first.") && !mailboxAt(OFFICE),
      'a company that has not approved the program is told so',
      refusal,
    );
    t.say(refusal.includes(`adminconsent?client_id=${microsoft.clientId}&`), 'with the link that its IT needs');
    await t.photograph('batch13-needs-it.png');

    microsoft.visit = visit;
    const id = (await signIn(t, OFFICE))?.id ?? 0;
    const { auth, msTenant, host, smtpHost } = configOf(built('mailbox'), id);
    t.say(auth === 'microsoft' && msTenant === tenant, "⭐ once approved, it is added with its company's directory");
    t.say(
      host === MS_WORK_SERVERS.host && smtpHost === MS_WORK_SERVERS.smtpHost,
      "and sends through the companies' server",
      smtpHost,
    );
    // Narrowed to this address, since other mailboxes may connect as well. The count matters
    // because every is true of an empty list.
    const asked = connections.asked.filter(({ user }) => user === OFFICE);
    t.say(
      asked.length > 1 && asked.every(({ accessToken, pass, msWork }) => accessToken && !pass && msWork),
      '⛔ no password ever goes to its server',
      `${asked.length} connections`,
    );
    // The last page is the one of the sign-in that succeeded, as the refused attempt came before
    // it.
    const page = pages.at(-1);
    t.say(
      page?.pathname === '/organizations/oauth2/v2.0/authorize' && page.searchParams.get('login_hint') === OFFICE,
      'it signed in where companies do',
      page?.pathname,
    );

    // Queued before the sync: the next connection is told that its key is refused, and the answer
    // set below is what the renewal then receives.
    connections.refusals.push(refusalOf(KEY_REFUSED, { host, viaToken: true, msWork: true }));
    microsoft.answer = { refresh_token: 'a newer one' };
    await t.page(({ syncNow }) => syncNow());
    const renewals = microsoft.asked.filter(({ fields }) => fields.grant_type === 'refresh_token');
    // The paths are joined and compared as a whole, so a second renewal, or one at /organizations,
    // would fail the check too.
    const where = renewals.map(({ path }) => path).join();
    t.say(where === `/${tenant}/oauth2/v2.0/token`, '⛔ a key that ended is renewed at its own directory', where);
    t.say(secretOf(id, 'ms_refresh') === 'a newer one', 'and what comes with the new one is kept');

    await removeMailbox(t, OFFICE);
  });
}

async function checkForm(t: CheckTools): Promise<void> {
  // Once it is known who runs a domain's mail, nobody is asked again.
  await guessSettingsDeep(OFFICE, { resolveMx: async () => ['harbour-works.mail.protection.outlook.com'] });
  // Typed only after the lookup above has named Microsoft's mail server for the domain, because
  // the form's words depend on that answer.
  const form = await typeAddress(t, OFFICE);
  t.say(
    form.why.startsWith(`${DOMAIN} runs its mail on Microsoft 365`) && !form.isWarning && !form.asksPassword,
    "a company's address asks for no password either",
    form.note,
  );
  t.say(form.canPress && form.button === 'Sign in with Microsoft', 'but for a sign-in with Microsoft', form.button);
  const [first, second] = form.steps;
  t.say(
    form.steps.length === 2 &&
      /work account/.test(first?.text ?? '') &&
      /approve Veltrane Mail/.test(second?.text ?? ''),
    'its steps are for a work account, and for its IT',
  );
  // A copy that Microsoft does not know has nothing that could be approved.
  const wanted = MICROSOFT_CLIENT_ID
    ? `Approval page ${LOGIN}/organizations/v2.0/adminconsent?client_id=${MICROSOFT_CLIENT_ID}&`
    : ' ';
  // With a client id the button's words and the start of its link must match. Without one, wanted
  // is a single space, which fits a step whose button has no words.
  const approval = `${second?.button} ${second?.link}`;
  t.say(approval.startsWith(wanted), 'who can open the page where it is approved', approval);
  await t.photograph('batch13-company-sign-in.png');
}
