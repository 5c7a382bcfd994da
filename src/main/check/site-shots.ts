import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { nativeTheme } from '../../shell/index.ts';
import { boot } from '../boot.ts';
import { built } from '../frame.ts';
import { secretScope } from '../mailbox/config.ts';
import { seedMailbox } from './seed.ts';
import type { SampleMail } from './seed-messages.ts';
import { CheckTools } from './tools.ts';

/** The website shows the picture about 800 pixels wide: in a larger window the mail would only be smaller. */
const SIZE = [1280, 800] as const;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

const OWNER = 'Nina <nina@example.com>';

interface Story extends Pick<SampleMail, 'subject' | 'body' | 'flags' | 'unsubscribe'> {
  age: number;
  /** Missing: written by the owner. */
  from?: string;
  to?: string;
}

/** Nobody real, one conversation of each kind. */
const MORNING: Story[] = [
  {
    age: 12 * MINUTE,
    from: 'Hannah Moss <hannah@brightfield.example>',
    subject: 'Leeds proposal: the costs section',
    body: 'Hi Nina,\n\nCould you look over the costs section of the proposal before Friday? I left two questions in the margin about the fit-out budget.\n\nHappy to go through it together on Thursday, after the workshop.\n\nThanks,\nHannah',
  },
  {
    age: 48 * MINUTE,
    from: 'Owen Price <owen@brightfield.example>',
    subject: 'Workshop moved to the Maple room',
    body: 'Same time, 2pm, but we are in the Maple room on the second floor now. Could you bring the printed agenda?',
  },
  {
    age: 3 * HOUR,
    from: 'Linden Print Studio <proofs@lindenprint.example>',
    subject: 'Your brochure proof is ready',
    body: 'The proof for the spring brochure is ready to check. Reply to approve it and we will print on Monday.',
    flags: ['\\Seen', '\\Flagged'],
  },
  {
    age: 5 * HOUR,
    from: 'Farah Aziz <farah@brightfield.example>',
    subject: 'Holiday cover in March',
    body: 'Happy to cover the 14th to the 18th. Shall I put it in the shared calendar?',
    flags: ['\\Seen'],
  },
  {
    age: 26 * HOUR,
    to: 'Colin Drake <colin@drakecycles.example>',
    subject: 'Quote for the website refresh',
    body: 'Just checking the quote reached you. Happy to talk it through this week.',
    flags: ['\\Seen'],
  },
  {
    age: 30 * HOUR,
    from: 'The Layout Letter <letter@layouts.example>',
    subject: 'Five layouts that work on a phone',
    body: 'This week: five layouts that read well on a small screen.',
    flags: ['\\Seen'],
    unsubscribe: '<https://layouts.example/leave>',
  },
];

/** Takes the picture of the real program that the maker's website shows. */
export async function siteShots(): Promise<number> {
  const folder = resolve(process.argv[process.argv.indexOf('--site-shots') + 1] ?? 'site-shots');
  mkdirSync(folder, { recursive: true });
  nativeTheme.themeSource = 'light';
  boot();
  const t = new CheckTools(folder);
  const page = t.window.webContents;
  await once(page, 'did-finish-load');

  seedForSiteShots();
  page.reload();
  await once(page, 'did-finish-load');
  // The window gets its first size when it is shown, and would undo one that was set before.
  await t.soon(() => t.window.isVisible());
  t.window.setSize(...SIZE);

  const story = 'Leeds proposal';
  await t.until((_page, words) => document.getElementById('list')?.textContent.includes(words), story);
  const isOpen = await t.open(story);
  // The text may still be looking for its place.
  await pause(500);
  await t.photograph('mail.png');
  const file = join(folder, 'mail.png');
  // A PNG begins with its size.
  const header = readFileSync(file);
  console.log(`${isOpen ? 'ok  ' : 'FAIL'}  ${file}  ${header.readUInt32BE(16)}x${header.readUInt32BE(20)}`);
  return isOpen ? 0 : 1;
}

function seedForSiteShots(): void {
  const mailbox = built('mailbox');
  const samples = MORNING.map(
    ({ age, from = OWNER, to = OWNER, ...rest }, index): SampleMail => ({
      ...{ ...rest, from, to, uid: index + 1, id: `site-${index + 1}@example.com` },
      date: Date.now() - age,
    }),
  );
  const accountId = seedMailbox(built('store'), mailbox, {
    ...{ email: 'nina@example.com', host: 'imap.example.invalid', samples },
  });
  // With a password the page has nothing to ask for. Nothing is fetched in this run, so nothing uses it.
  mailbox.secrets.put(secretScope(accountId), 'imap_password', 'blank filler x', 'password');
  mailbox.setPref('list-sort', 'new');
  mailbox.setPref('list-filters', '');
}
