import { WORDS } from '../../ai/requests.ts';
import { built } from '../../frame.ts';
import { useGoogleSignIn } from '../../mailbox/providers.ts';
import { googleCanSignIn, gSignIn } from '../../sign-in/clients.ts';
import { FakeIdentity, googleAt } from '../fake-identity.ts';
import { closeCard, openPane } from '../settings-card.ts';
import { addAtGoogle, GMAIL, meetConnections, removeMailbox, secretOf, signIn, typeAddress } from '../signing-in.ts';
import { type CheckTools, replaced } from '../tools.ts';

/** A copy that can sign in with Google adds a Gmail mailbox on Google's own page, and its mail reaches no AI. */
export async function googleSignIn(t: CheckTools): Promise<void> {
  await using google = await FakeIdentity.start();
  using _signIn = replaced(gSignIn, googleAt(google, GMAIL));
  using connections = meetConnections();
  useGoogleSignIn(true);

  const form = await typeAddress(t, GMAIL);
  t.say(
    form.note === "Sign in on Google's page — Mail never sees the password." && !form.isWarning && !form.asksPassword,
    'a Gmail address asks for no password',
    form.note,
  );
  t.say(form.canPress && form.button === 'Sign in with Google', 'but for a sign-in with Google', form.button);
  const [, unverified, box] = form.steps;
  t.say(
    form.steps.length === 3 &&
      /Go to Veltrane Mail/.test(unverified?.text ?? '') &&
      /Tick the box/.test(box?.text ?? ''),
    "its steps say what to choose on Google's page",
    form.steps.map(({ text }) => text).join(' | '),
  );
  await checkButton(t);
  await t.photograph('batch15-sign-in-with-google.png');

  const added = await signIn(t, GMAIL);
  const id = added?.id ?? 0;
  const hint = google.page?.query.get('login_hint');
  t.say(added?.signIn === 'google' && added.hasPassword, "⭐ the mailbox is added on Google's page");
  t.say(hint === GMAIL, 'which knew the address', hint);
  const { asked } = connections;
  t.say(
    asked.length > 1 && asked.every(({ accessToken, pass }) => accessToken && !pass),
    '⛔ it is proved and fetched with a key, never with a password',
    `${asked.length} connections`,
  );
  const sealed = secretOf(id, 'g_refresh') ?? '';
  t.say(google.holds(sealed) && secretOf(id, 'imap_password') === null, '⛔ and the key alone is kept, sealed');

  const refusal = await addAtGoogle(t);
  t.say(
    /^GMAIL_SOON: .*use Sign in with Google/.test(refusal),
    "Google's server typed by hand leads there too",
    refusal,
  );
  await checkNoAi(t, id);
  await checkAbout(t);

  await removeMailbox(t, GMAIL);
  const isBack = await t.soon(() => !google.holds(sealed));
  t.say(sealed !== '' && isBack, '⛔ removed, the mailbox hands its key back to Google');
  useGoogleSignIn(googleCanSignIn());
}

/** As Google's rules for this button want it drawn. */
async function checkButton(t: CheckTools): Promise<void> {
  await t.settled();
  const seen = await t.page(async ({ $ }) => {
    const button = $('btn-connect');
    const style = getComputedStyle(button);
    const logo = getComputedStyle(button, '::before');
    const faces = await document.fonts.load('500 14px "VTR Google Sans"', button.textContent).catch(() => []);
    return {
      look: [
        ...[style.backgroundColor, style.borderTopColor, style.color, style.fontWeight, style.fontSize],
        ...[style.paddingLeft, style.paddingRight, style.columnGap, logo.width, logo.height],
      ].join(' '),
      // One pixel of the page can be less than one of a screen that draws everything larger.
      line: Number.parseFloat(style.borderTopWidth),
      logo: logo.backgroundImage,
      family: style.fontFamily,
      faces: faces.map(({ status }) => status),
    };
  });
  const wanted = 'rgb(255, 255, 255) rgb(116, 119, 117) rgb(31, 31, 31) 500 14px 12px 12px 10px 20px 20px';
  t.say(
    seen.look === wanted && seen.line > 0 && seen.line <= 1 && seen.logo.startsWith('url("data:image/svg+xml'),
    "the button is drawn as Google's own",
    `${seen.look}, a line of ${seen.line}px`,
  );
  t.say(
    /^"?VTR Google Sans"?,/.test(seen.family) && seen.faces.length > 0 && seen.faces.every((each) => each === 'loaded'),
    'in letters that came with the program',
    `${seen.family}: ${seen.faces}`,
  );
}

async function checkNoAi(t: CheckTools, id: number): Promise<void> {
  const seen = await t.page(
    async ({ googleKeepsMail }, mailbox) => ({
      isOffered: !googleKeepsMail(mailbox),
      answer: await vtr.aiSummarise(mailbox, 'any'),
    }),
    id,
  );
  const why = seen.answer.ok ? 'answered' : seen.answer.why;
  t.say(!seen.isOffered && built('mailbox').keepsMailOffServers(id), 'no AI is offered on it');
  // Were the conversation looked for first, there would be nothing to summarise.
  t.say(why === WORDS.offServers, '⛔ and none gets its mail when asked all the same', why);
}

async function checkAbout(t: CheckTools): Promise<void> {
  await openPane(t, 'about');
  const rows = await t.page(({ $ }) =>
    [...$('set-requests').querySelectorAll('tbody tr')].map(({ textContent }) => textContent),
  );
  const [microsoft = '', google = ''] = rows.slice(-2);
  t.say(
    google.startsWith(`${rows.length}. Google's sign-in, for Gmail and Google Workspace`),
    'Settings name this sign-in among the requests',
    google.slice(0, 60),
  );
  t.say(
    microsoft.startsWith(`${rows.length - 1}. Microsoft's sign-in, for Hotmail,`) &&
      microsoft.includes("a company's mailbox on Microsoft 365"),
    "and Microsoft's, for people and for companies",
    microsoft.slice(0, 60),
  );
  await closeCard(t);
}
