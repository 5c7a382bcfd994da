/*
 * Looks at how the program explains that a mailbox brings no new mail, and measures the page to
 * see that the words can really be read. It goes from the alert over the list to the password box
 * that opens from it, then to the form for a new mailbox, and ends at the status line. The first
 * two need the alert to be on screen and follow each other directly. The company and the fetch
 * results are made up here and handed in, so neither needs a server.
 */
import { guessSettingsDeep, useMicrosoftSignIn } from '../../mailbox/providers.ts';
import { msSignIn } from '../../sign-in/clients.ts';
import { OTHER_OWN } from '../seed.ts';
import { fill } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

const COMPANY = 'harbour-works.test';

/**
 * Why there is no new mail is said where people look for it, with the way out beside it: a password that is missing, a
 * company whose mail takes no password, and mail that was never asked for.
 */
export async function notFetching(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  // The alert is waited for once here, as the two steps that follow read it without waiting.
  await t.until(({ $ }) => $('mailbox-alert').offsetHeight > 0);
  await checkAlert(t);
  await checkPasswordBox(t);
  await checkCompany(t);
  await checkUpToDate(t);
}

/** No mailbox of the sample data has a password. */
async function checkAlert(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const { offsetHeight, offsetWidth, textContent } = $('mailbox-alert');
    return {
      height: offsetHeight,
      width: offsetWidth,
      listWidth: $('list').offsetWidth,
      letters: Number.parseFloat(getComputedStyle($('mailbox-alert-text')).fontSize),
      words: textContent.replace(/\s+/g, ' '),
      fix: $('mailbox-alert-fix').textContent,
      status: $('sync-line').textContent,
    };
  });
  const isNamed = seen.height > 0 && seen.words.includes(OTHER_OWN);
  t.say(isNamed, 'mailboxes that cannot fetch are named, each of them', seen.words);
  // The letter size was read as a number, 13px as 13, and one pixel of width is allowed for
  // rounding.
  t.say(
    seen.letters >= 13 && seen.width >= seen.listWidth - 1,
    'as wide as the list, in letters to be read',
    seen.width,
  );
  // Hidden gives 0 and fails, and so does a text that grows to 170 pixels and pushes the list
  // down.
  t.say(seen.height > 0 && seen.height < 170, 'and in a few lines', `${seen.height}px`);
  t.say(
    !/could not keep/i.test(seen.status),
    '⛔ not in the status line, which the next thing overwrites',
    seen.status,
  );
  t.say(seen.fix === 'Enter the password', 'with something to press', seen.fix);
}

async function checkPasswordBox(t: CheckTools): Promise<void> {
  await t.press('#mailbox-alert-fix');
  const seen = await t.page(({ $ }) => {
    const box = $('mailbox-alert-pass', HTMLInputElement);
    return {
      height: $('mailbox-alert-form').offsetHeight,
      box: `${box.type}, ${box.offsetWidth}x${box.offsetHeight}`,
      label: $('mailbox-alert-label').textContent,
      why: $('mailbox-alert-why').textContent,
      mailbox: Number($('mailbox-alert').dataset.account),
      isButtonShown: $('mailbox-alert-fix').offsetHeight > 0,
      isSetupShown: $('setup').offsetHeight > 0,
      isMailShown: $('mail').offsetHeight > 0,
    };
  });
  // The fallback is a word on purpose: an empty text is included in any other, so a label without
  // an address would pass the check on whose password it is.
  const address = /\S+@\S+/.exec(seen.label)?.[0] ?? 'nobody';
  t.say(seen.height > 60 && !seen.isButtonShown, 'the password is asked for in place', `${seen.height}px`);
  // Type and size in one: "password, 240x32" passes, while "text, 240x32" and "password, 0x0" do
  // not.
  t.say(/^password, [1-9]\d*x[1-9]/.test(seen.box), 'in a box that hides it', seen.box);
  t.say(seen.why.includes(address), 'it says whose password', seen.label);
  t.say(!seen.isSetupShown && seen.isMailShown, '⛔ no form for a new mailbox covers the mail');
  // An alert without an account gives NaN, which is not above 0 and fails.
  t.say(seen.mailbox > 0, 'it is saved to the mailbox that is there', seen.mailbox);
  await t.photograph('password-again.png');
  // Closes the box without saving, so the mailbox still has no password afterwards.
  await t.press('#mailbox-alert-cancel');
}

/** This copy may be able to sign in at Microsoft. Then it would offer that instead. */
async function checkCompany(t: CheckTools): Promise<void> {
  // Switched off before the address is looked up and typed, so that the outcome does not depend on
  // whether this copy has a client id. The finally below sets it back from that id.
  useMicrosoftSignIn(false);
  try {
    // The page is then answered from what this has learnt, and nothing is asked of the network.
    const exchange = 'harbour-works-test.mail.protection.outlook.com';
    // The mail server's name is handed in as the answer to the lookup. The address typed below is
    // the same one, so the page meets a company that is already known.
    await guessSettingsDeep(`ann@${COMPANY}`, { resolveMx: async () => [{ exchange, priority: 0 }] });
    await t.press('#btn-settings');
    await t.press('#set-add');
    await fill(t, '#in-email', `ann@${COMPANY}`);
    await t.until(({ $ }) => $('provider-note').offsetHeight > 0);
    const seen = await t.page(({ $ }) => ({
      words: $('provider-note').textContent,
      line: $('provider-note').firstChild?.textContent?.trim(),
      look: $('provider-note').offsetHeight > 0 ? $('provider-note').className : 'not shown',
      canConnect: !$('btn-connect', HTMLButtonElement).disabled,
      host: $('in-host', HTMLInputElement).value,
    }));
    const isNamed = seen.words.includes(COMPANY) && seen.words.includes('Microsoft 365');
    t.say(isNamed, 'a company on Microsoft 365 is known before a password is typed', seen.words);
    t.say(
      seen.line === 'Microsoft no longer lets mail apps sign in with a password.',
      'one sentence says what that means',
      seen.line,
    );
    // The button to connect has to be disabled, not merely accompanied by a warning.
    t.say(!seen.canConnect, '⛔ a password that cannot work is not asked for');
    t.say(seen.look.includes('note-blocked'), 'it looks like the refusal it is', seen.look);
    t.say(seen.host === 'outlook.office365.com', "⛔ no server of the company's is made up", seen.host);
  } finally {
    useMicrosoftSignIn(msSignIn.clientId !== '');
  }
  // Empties the form before leaving it, so that the made-up address and its note do not wait there
  // for whoever opens it next.
  await t.page(({ $ }) => {
    $('in-email', HTMLInputElement).value = '';
    $('provider-note').hidden = true;
  });
  await t.press('#setup-back');
}

/** What a fetch answers: all that was asked for has come, of a longer folder and of a whole one. */
async function checkUpToDate(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $, paintSyncStatus }) => {
    // Paints a result and reads it back within the same call, so no real fetch can write over the
    // line in between. An offer that is not on screen counts as an empty text.
    const told = (result: Parameters<typeof paintSyncStatus>[0]) => {
      paintSyncStatus(result);
      return { line: $('sync-line').textContent, offer: $('older').offsetHeight > 0 ? $('older').textContent : '' };
    };
    return [
      told({ complete: true, older: true, window: 200, fetched: 3 }),
      told({ complete: true, older: false, window: 40, fetched: 1 }),
    ];
  });
  const [longer, whole] = seen;
  // The first result stands for a folder with more in it: 200 held and older mail left, so the
  // line names the 200.
  t.say(longer?.line.includes('Up to date · newest 200') === true, '"Up to date" says how far back', longer?.line);
  // The second has 40 held, nothing older and 1 fetched. The text must match exactly, so a mention
  // of the 40 would fail.
  t.say(whole?.line === 'Up to date · 1 new', 'and no more than that when the whole folder is here', whole?.line);
  // The button for older mail follows the same two results: it names the 200 for the longer folder
  // and is gone for the whole one.
  t.say(
    longer?.offer.includes('newest 200') === true && whole?.offer === '',
    'older mail is offered while there is some',
    longer?.offer.replace(/\s+/g, ' '),
  );
}
