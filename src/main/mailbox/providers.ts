import { resolveMx } from 'node:dns/promises';
import { setTimeout as pause } from 'node:timers/promises';
import type { ProviderGuess } from '../../bridge/operations/mailboxes.ts';
import { MICROSOFT_CLIENT_ID } from '../config.ts';
import { adminConsentUrl } from '../sign-in/mssignin.ts';

type SignInStep = NonNullable<ProviderGuess['steps']>[number];

export interface ServerSet {
  host: string;
  port: number;
  smtpHost: string;
  smtpPort: number;
}

const IMAP_PORT = 993;
const GOOGLE_IMAP = { host: 'imap.gmail.com', port: IMAP_PORT };
const MICROSOFT_IMAP = { host: 'outlook.office365.com', port: IMAP_PORT };

export const G_SERVERS: ServerSet = { ...GOOGLE_IMAP, smtpHost: 'smtp.gmail.com', smtpPort: 465 };
/** Personal mailboxes and companies on Microsoft 365 read at one server and send through two. */
export const MS_SERVERS: ServerSet = { ...MICROSOFT_IMAP, smtpHost: 'smtp-mail.outlook.com', smtpPort: 587 };
export const MS_WORK_SERVERS: ServerSet = { ...MICROSOFT_IMAP, smtpHost: 'smtp.office365.com', smtpPort: 587 };

export function serversFor(provider: 'google' | 'microsoft', work: boolean): ServerSet {
  if (provider === 'google') return G_SERVERS;
  return work ? MS_WORK_SERVERS : MS_SERVERS;
}

/** Every other address that signs in with Microsoft is a company's. */
export const PERSONAL_MICROSOFT = /@(?:live\.com|msn\.com)$|@(?:hotmail|outlook)\./i;
/** Google's own servers, typed by hand. */
export const GOOGLE_HOST = /(?:^|\.)(?:gmail|googlemail)\.com\.?$/i;

/** A key opens the whole mailbox, so it goes to its provider's own servers alone: a misspelt name may be a thief's. */
export const KEY_HOSTS = { google: GOOGLE_HOST, microsoft: /(?:^|\.)(?:office365|outlook|office)\.com\.?$/i };

export const GMAIL_SOON =
  "Gmail is coming soon. Mail will sign in on Google's own page, so no app password will be needed. Gmail mailboxes already in Mail keep working.";
export const GMAIL_SOON_ADD = "Gmail is coming soon, so a Gmail mailbox can't be added yet.";
export const GOOGLE_NOTE =
  "Gmail signs in on Google's own page, in your browser — Mail never sees your Google password, and your mail goes only between Google and this PC.";
const MICROSOFT_NOTE =
  "Hotmail and Outlook.com sign in on Microsoft's own page, in your browser — Mail never sees your Microsoft password. Outlook.com keeps IMAP switched off until you turn it on.";
const GUESSED_NOTE =
  "We have guessed the server address from your email. If it does not connect, your provider's help pages will list the right one.";

export const googleWorkspaceNote = (domain: string): string =>
  `${domain} runs its mail on Google Workspace, so you sign in on Google's own page — Mail never sees your password, and your mail goes only between Google and this PC.`;
export const googleWorkspaceSoon = (domain: string): string =>
  `${domain} runs its mail on Google Workspace, which is coming soon. Mail will sign in on Google's own page, so no app password will be needed.`;
const companyNote = (domain: string): string =>
  `${domain} runs its mail on Microsoft 365, so you sign in with your work account on Microsoft's own page — Mail never sees your password. Some companies have to approve Mail once first; the steps say how.`;
const companyNotYet = (domain: string): string =>
  `${domain} runs its mail on Microsoft 365. Microsoft no longer lets mail apps sign in with a password, so we cannot connect to this account yet — that is a change Microsoft made, not something you or your IT team can switch back on for us.`;

export function googleSteps(verified: boolean): SignInStep[] {
  const notVerified =
    'If Google says it has not verified Mail yet, choose Advanced, then Go to Veltrane Mail — Google is still checking it.';
  return [
    { text: "Press Sign in with Google, and sign in on Google's own page." },
    ...(verified ? [] : [{ text: notVerified }]),
    { text: 'Tick the box that lets Mail read and send your mail. Without it Mail cannot open the mailbox.' },
  ];
}

export const MICROSOFT_STEPS: SignInStep[] = [
  {
    text: 'Switch on IMAP in Outlook.com: Settings › Mail › Forwarding and IMAP › "Let devices and apps use IMAP". It is off until you do.',
    link: 'https://outlook.live.com/mail/0/options/mail/accounts/popImap',
    button: 'Open Outlook.com settings',
  },
  { text: "Press Sign in with Microsoft, and sign in on Microsoft's own page." },
];

export function workSteps(): SignInStep[] {
  return [
    { text: "Press Sign in with Microsoft, and sign in with your work account on Microsoft's own page." },
    {
      text: 'If Microsoft says your company has to approve Mail first, send this step to whoever looks after your IT: they open the approval page, sign in with their admin account and approve Veltrane Mail for everyone.',
      link: adminConsentUrl(MICROSOFT_CLIENT_ID),
      button: 'Approval page',
    },
  ];
}

// Two-step verification stands first: without it these providers make no app password, and that is found out too late.
const YAHOO_STEPS: SignInStep[] = [
  {
    text: 'Turn on 2-step verification in Account security.',
    link: 'https://login.yahoo.com/account/security',
    button: 'Open Account security',
  },
  { text: 'On the same page, choose "Generate app password". Call it "Mail".' },
  { text: 'Paste the 16 letters below.' },
];
const APPLE_STEPS: SignInStep[] = [
  { text: 'Two-factor authentication must be on — for most Apple Accounts it already is.' },
  {
    text: 'In Sign-In and Security, choose App-Specific Passwords. Call it "Mail".',
    link: 'https://account.apple.com/account/manage',
    button: 'Open your Apple Account',
  },
  { text: 'Paste it below, dashes and all.' },
];

/** What this copy can do. Read whenever an answer is made, because it may change while the program runs. */
const offered = { microsoft: false, google: false, googleVerified: false };

export function useMicrosoftSignIn(on: boolean): void {
  offered.microsoft = on;
}

export function useGoogleSignIn(on: boolean, { verified = false }: { verified?: boolean } = {}): void {
  offered.google = on;
  offered.googleVerified = verified;
}

export const googleSignInOn = (): boolean => offered.google;

type Answer = Omit<ProviderGuess, 'guessed'>;

interface Preset {
  matches: RegExp;
  answer: Answer;
  /** The answer once this copy can sign in at the provider. */
  signIn?: () => Answer | null;
}

/** Short on purpose: a long table of providers goes stale silently, and the plain guess is right for most domains. */
export const PRESETS: readonly Preset[] = [
  {
    matches: /@(?:gmail|googlemail)\.com$/i,
    answer: {
      ...GOOGLE_IMAP,
      label: 'Gmail',
      note: GMAIL_SOON,
      blocked: true,
      soon: true,
      steps: null,
      shape: null,
    },
    signIn: () => (offered.google ? googleAnswer('Gmail', GOOGLE_NOTE) : null),
  },
  {
    matches: PERSONAL_MICROSOFT,
    answer: {
      ...MICROSOFT_IMAP,
      label: 'Outlook',
      note: 'Microsoft no longer lets mail apps sign in to Outlook with a password. We cannot connect to this account yet, and that is a change Microsoft made rather than something you can work around.',
      blocked: true,
      soon: false,
      steps: null,
      shape: null,
    },
    signIn: () => (offered.microsoft ? microsoftAnswer('Outlook.com', MICROSOFT_NOTE, MICROSOFT_STEPS) : null),
  },
  {
    matches: /@yahoo\./i,
    answer: {
      host: 'imap.mail.yahoo.com',
      port: IMAP_PORT,
      label: 'Yahoo',
      note: 'Yahoo needs an app password, made in Account Security → Generate app password.',
      blocked: false,
      soon: false,
      steps: YAHOO_STEPS,
      shape: 'letters16',
    },
  },
  {
    matches: /@(?:icloud|me)\.com$/i,
    answer: {
      host: 'imap.mail.me.com',
      port: IMAP_PORT,
      label: 'iCloud',
      note: 'iCloud needs an app-specific password from your Apple Account.',
      blocked: false,
      soon: false,
      steps: APPLE_STEPS,
      shape: 'apple',
    },
  },
];

interface CompanyRow {
  /** Matched against the names of a domain's mail exchangers. */
  exchanger: RegExp;
  answer: (domain: string) => Answer;
}

/** Who runs a company's mail: its address cannot say it, and the person often does not know. */
const MX_RUN_BY: readonly CompanyRow[] = [
  {
    exchanger: /\.(?:mail\.protection\.outlook\.com|mx\.microsoft)\.?$/i,
    answer: (domain) =>
      offered.microsoft
        ? microsoftAnswer('Microsoft 365', companyNote(domain), workSteps())
        : { ...MICROSOFT_IMAP, label: 'Microsoft 365', note: companyNotYet(domain), blocked: true },
  },
  {
    exchanger: /(?:^|\.)(?:aspmx\.l\.google\.com|smtp\.google\.com|googlemail\.com)\.?$/i,
    answer: (domain) =>
      offered.google
        ? googleAnswer('Google Workspace', googleWorkspaceNote(domain))
        : {
            ...GOOGLE_IMAP,
            label: 'Google Workspace',
            note: googleWorkspaceSoon(domain),
            blocked: true,
            soon: true,
          },
  },
];

function googleAnswer(label: string, note: string): Answer {
  const steps = googleSteps(offered.googleVerified);
  return { ...GOOGLE_IMAP, label, note, blocked: false, google: true, steps, shape: null };
}

function microsoftAnswer(label: string, note: string, steps: SignInStep[]): Answer {
  return { ...MICROSOFT_IMAP, label, note, blocked: false, microsoft: true, steps, shape: null };
}

/** Never touches the network. */
export function guessSettings(email: string): ProviderGuess {
  const preset = presetFor(email);
  if (preset) return { ...(preset.signIn?.() ?? preset.answer), guessed: true };
  const domain = domainOf(email);
  return {
    host: domain && `imap.${domain}`,
    port: IMAP_PORT,
    label: domain || 'your provider',
    note: GUESSED_NOTE,
    blocked: false,
    guessed: true,
  };
}

const presetFor = (email: string): Preset | undefined => PRESETS.find(({ matches }) => matches.test(email.trim()));
const domainOf = (email: string): string => email.trim().split('@')[1] ?? '';

/** Who runs a domain's mail; null: an ordinary one. Never the answer itself, which depends on what this copy can do. */
const runBy = new Map<string, CompanyRow | null>();

export const forgetMxAnswers = (): void => runBy.clear();

type MxLookup = (domain: string) => Promise<readonly (string | { exchange: string })[]>;

/** The person is still typing. */
const MX_WAIT_MS = 2500;

/** Also recognises companies whose mail Microsoft or Google runs. Never fails and never takes longer than the wait. */
export async function guessSettingsDeep(
  email: string,
  { resolveMx: lookUp = resolveMx, waitMs = MX_WAIT_MS }: { resolveMx?: MxLookup; waitMs?: number } = {},
): Promise<ProviderGuess> {
  const domain = domainOf(email);
  if (domain === '' || presetFor(email)) return guessSettings(email);
  let company = runBy.get(domain);
  if (company === undefined) {
    const exchangers = await exchangersOf(domain, lookUp, waitMs);
    company = MX_RUN_BY.find(({ exchanger }) => exchangers.some((name) => exchanger.test(name))) ?? null;
    // No answer is no knowledge: the next guess asks again.
    if (exchangers.length > 0) runBy.set(domain, company);
  }
  return company ? { ...company.answer(domain), guessed: true } : guessSettings(email);
}

async function exchangersOf(domain: string, lookUp: MxLookup, waitMs: number): Promise<string[]> {
  try {
    const records = await Promise.race([lookUp(domain), pause(waitMs, [], { ref: false })]);
    return records.map((record) => (typeof record === 'string' ? record : record.exchange));
  } catch {
    return [];
  }
}
