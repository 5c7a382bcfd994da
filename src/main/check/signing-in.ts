import type { MailboxRecord } from '../../bridge/operations/mailboxes.ts';
import { shell } from '../../shell/index.ts';
import { type ConnectDetails, ImapError } from '../../sync/imap.ts';
import { explain, type SignInHints } from '../../sync/refusals.ts';
import { built } from '../frame.ts';
import { secretScope } from '../mailbox/config.ts';
import { useMicrosoftSignIn } from '../mailbox/providers.ts';
import { msSignIn } from '../sign-in/clients.ts';
import { EmptyInbox } from './empty-inbox.ts';
import { FakeIdentity } from './fake-identity.ts';
import { closeCard, fill, openPane } from './settings-card.ts';
import { type CheckTools, replaced } from './tools.ts';

// What the groups have in common that add a mailbox or break its sign-in.

/** Answers every connection in place of its mail server: with an empty inbox, but first with the refusals planned. */
export function meetConnections() {
  const asked: ConnectDetails[] = [];
  const refusals: ImapError[] = [];
  const connect = async (details: ConnectDetails) => {
    asked.push(details);
    const refusal = refusals.shift();
    if (refusal) throw refusal;
    return new EmptyInbox();
  };
  return { asked, refusals, ...replaced(built('mailbox'), { connect }) };
}

/** What becomes of a sign-in that a server refused with these words. */
export const refusalOf = (response: string, hints: SignInHints): ImapError =>
  new ImapError(explain({ authenticationFailed: true, response }, hints));

export interface AtMicrosoft {
  microsoft: FakeIdentity;
  /** What the browser was asked to open. */
  pages: URL[];
  connections: ReturnType<typeof meetConnections>;
}

/**
 * A Microsoft on this computer, and a browser whose person signs in there with an account of these claims. The program's
 * own sign-in runs between the two.
 */
export async function atMicrosoft(
  claims: Record<string, unknown>,
  work: (there: AtMicrosoft) => Promise<void>,
): Promise<void> {
  await using microsoft = await FakeIdentity.start();
  microsoft.claims = claims;
  const { url } = microsoft;
  const pages: URL[] = [];
  const openExternal = async (address: string) => {
    pages.push(new URL(address));
    microsoft.openPage(address);
  };
  const isOffered = msSignIn.clientId !== '';
  using _browser = replaced(shell, { openExternal });
  using _client = replaced(msSignIn, {
    clientId: microsoft.clientId,
    authority: `${url}/consumers`,
    workAuthority: `${url}/organizations`,
    login: url,
  });
  using connections = meetConnections();
  useMicrosoftSignIn(true);
  try {
    await work({ microsoft, pages, connections });
  } finally {
    useMicrosoftSignIn(isOffered);
  }
}

/** What Microsoft's mail server says of a key that has ended. */
export const KEY_REFUSED = 'A01 NO AUTHENTICATE failed.';

/** Presses the form's button, and waits until the mailbox is added and its mail fetched. Answers the mailbox. */
export async function signIn(t: CheckTools, address: string): Promise<MailboxRecord | undefined> {
  await t.page(({ said }) => said(''));
  await t.press('#btn-connect');
  await t.until(({ $ }) => $('sync-line').textContent.startsWith('Up to date'));
  const mailbox = built('mailbox');
  const added = mailboxAt(address);
  // The inbox is followed by a fetch of every folder, which learns whose they are.
  const isWhole = () => added !== undefined && mailbox.accountPref(added.id, 'namespaces') !== null;
  await t.soon(() => isWhole() && !mailbox.syncing.size);
  return added;
}

/** Asks for a new mailbox as a person does, from Settings, and answers how the form looks for this address. */
export async function typeAddress(t: CheckTools, address: string) {
  await openPane(t, 'identity');
  await t.press('#set-add');
  await fill(t, '#in-email', address);
  await t.until(({ $ }) => $('provider-note').offsetHeight > 0);
  return t.page(({ $ }) => {
    const note = $('provider-note');
    const button = $('btn-connect', HTMLButtonElement);
    return {
      note: note.firstChild?.textContent?.trim() ?? '',
      why: note.querySelector('.why-says')?.textContent ?? '',
      isWarning: note.classList.contains('note-blocked'),
      asksPassword: $('in-pass').offsetHeight > 0 || $('advanced').offsetHeight > 0,
      steps: [...$('steps-list').children].map((step) => ({
        text: step.firstChild?.textContent ?? '',
        button: step.querySelector('button')?.textContent ?? '',
        link: step.querySelector('button')?.title ?? '',
      })),
      button: button.textContent,
      canPress: !button.disabled && button.offsetHeight > 0,
    };
  });
}

/** Google lets nobody have such a name. */
export const GMAIL = 'not-a-person@gmail.com';
/** Whose mail is where, nobody can look up. */
export const AT_GOOGLE_BY_HAND = 'robin@by-hand.invalid';

/** Adds a mailbox at Google's server by a password, past the form. Answers why not. */
export const addAtGoogle = (t: CheckTools): Promise<string> =>
  t.page(async (_page, email) => {
    const details = { email, password: 'wqtrzkvmyxsuhoej', host: 'imap.gmail.com', port: 993 };
    const answer = await vtr.addMailbox(details);
    return answer.ok ? 'added' : `${answer.code}: ${answer.message}`;
  }, AT_GOOGLE_BY_HAND);

export const mailboxAt = (address: string) =>
  built('mailbox')
    .list()
    .find(({ email }) => email === address);

/** What is sealed for a mailbox. */
export const secretOf = (id: number, name: 'imap_password' | 'g_refresh' | 'ms_refresh'): string | null =>
  built('mailbox').secrets.get(secretScope(id), name);

/** Removes a mailbox in Settings, by two presses, and goes back to the mail. */
export async function removeMailbox(t: CheckTools, address: string): Promise<void> {
  await openPane(t, 'identity');
  for (let press = 0; press < 2; press++) {
    await t.page(({ $ }, wanted) => {
      const row = [...$('set-mailboxes').children].find(({ textContent }) => textContent.includes(wanted));
      row?.querySelector<HTMLElement>('.set-row .btn:last-child')?.click();
    }, address);
  }
  await t.until(({ accounts }, gone) => !accounts.some(({ email }) => email === gone), address);
  await closeCard(t);
}

/** Gives every mailbox without a password one, so that the page has a single broken one to name. */
export function lendPasswords(): Disposable {
  const { secrets } = built('mailbox');
  const without = built('mailbox')
    .list()
    .filter(({ hasPassword }) => !hasPassword);
  const lent = without.map(({ id }) => secretScope(id));
  for (const scope of lent) secrets.put(scope, 'imap_password', 'wqtrzkvmyxsuhoej', 'password');
  return {
    [Symbol.dispose]() {
      for (const scope of lent) secrets.delete(scope, 'imap_password');
    },
  };
}

/** The banner about a mailbox that cannot be fetched, its reason unfolded. Nothing that is not shown. */
export const bannerOf = (t: CheckTools) =>
  t.page(({ $ }) => {
    const why = $('mailbox-alert').querySelector('details');
    if (why) why.open = true;
    const shown = (id: string): string => ($(id).offsetHeight > 0 ? $(id).textContent : '');
    return {
      head: shown('mailbox-alert-text'),
      why: shown('mailbox-alert-why'),
      fix: shown('mailbox-alert-fix'),
    };
  });

/** The page knows of no refusal any more, and how the mailboxes stand now. */
export const forgetRefusals = (t: CheckTools): Promise<void> =>
  t.page(async ({ $, neighbours, nothingWrong, refusedSaid, rejectedPassword, said }) => {
    for (const fold of $('mailbox-alert').querySelectorAll('details')) fold.open = false;
    said('');
    rejectedPassword.clear();
    refusedSaid.clear();
    nothingWrong();
    await neighbours.mail?.refreshMailboxes();
  });
