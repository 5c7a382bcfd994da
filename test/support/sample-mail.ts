import type { FakeImap } from './fake-imap.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

export const ANN = 'ann.larsen@example.org';

interface Sample {
  /** How long ago. */
  age: number;
  /** Missing: sent by Ann. */
  from?: string;
  to?: string;
  subject: string;
  text: string;
  html?: string;
  /** The `id` of the message it answers. */
  answers?: string;
  id?: string;
  list?: boolean;
  files?: { name: string; type: string; content: string }[];
  flags?: string[];
  folder?: string;
}

const EMMA = 'Emma Torres <emma.torres@northwind.example>';
const JONAS = '"Weber, Jonas" <jonas.weber@contoso.example>';
const PRIYA = 'Priya Nair <priya@studio-nair.example>';

/** A red and a blue square. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAIAAAB7QOjdAAAAD0lEQVR4nGP4z8DAwPAfAAcAAf9f7Z5WAAAAAElFTkSuQmCC';

const INVITATION = `BEGIN:VCALENDAR
VERSION:2.0
PRODID:-//Example//EN
METHOD:REQUEST
BEGIN:VEVENT
UID:planning-1@northwind.example
DTSTAMP:20260101T090000Z
DTSTART:20270315T130000Z
DTEND:20270315T140000Z
SUMMARY:Spring planning
LOCATION:Room 4
ORGANIZER;CN=Emma Torres:mailto:emma.torres@northwind.example
ATTENDEE;CN=Ann Larsen;PARTSTAT=NEEDS-ACTION:mailto:${ANN}
END:VEVENT
END:VCALENDAR
`;

const SAMPLES: Sample[] = [
  {
    age: 12 * MINUTE,
    id: 'harbour',
    from: EMMA,
    subject: 'Harbour site visit on Thursday',
    text: 'Hi Ann,\n\nThe surveyor can meet us at the harbour on Thursday at ten. Does that still work for you, or should I move it to Friday morning?\n\nI have attached the latest drawing and the list of open questions. The third one is the one that worries me: the access road is narrower than the plan says.\n\nBest,\nEmma',
    files: [
      { name: 'Harbour plan.png', type: 'image/png', content: PICTURE },
      {
        name: 'Open questions.txt',
        type: 'text/plain',
        content: Buffer.from('1. Power\n2. Water\n3. Access road\n').toString('base64'),
      },
    ],
  },
  {
    age: 47 * MINUTE,
    from: PRIYA,
    subject: 'First sketches for the new brochure',
    text: 'Hello Ann, three directions for the cover. I like the second best.',
    html: `<h2>Three directions</h2><p>Hello Ann,</p><p>here are <b>three directions</b> for the cover. I like the second best, because it leaves room for the <i>long</i> title.</p>
<ul><li>A: the map, drawn by hand</li><li>B: one photograph, full bleed</li><li>C: type only</li></ul>
<table border="0"><tr><th>Round</th><th>When</th><th>Hours</th></tr><tr><td>Sketches</td><td>this week</td><td>6</td></tr><tr><td>Final art</td><td>next week</td><td>14</td></tr></table>
<p><img src="https://pictures.studio-nair.example/cover-b.jpg" alt="Cover B"></p>
<p>More in <a href="https://studio-nair.example/ann/brochure">the shared folder</a>.</p><blockquote>Keep it calm, you said.</blockquote><p>Priya</p>`,
  },
  {
    age: 3 * DAY,
    id: 'quote-1',
    from: JONAS,
    subject: 'Quote for the workshop furniture',
    text: 'Dear Ms Larsen,\n\nplease find our quote below. It holds until the end of the month.\n\nKind regards\nJonas Weber',
  },
  {
    age: 2.8 * DAY,
    id: 'quote-2',
    answers: 'quote-1',
    to: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'Thank you, Jonas. Could you split delivery into two dates?\n\nAnn',
  },
  {
    age: 2.5 * DAY,
    id: 'quote-3',
    answers: 'quote-2',
    from: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'Certainly. The tables could come on the 4th and the chairs on the 11th.',
  },
  {
    age: 2.2 * DAY,
    id: 'quote-4',
    answers: 'quote-3',
    to: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'That suits us well. And the price for twelve chairs instead of ten?',
  },
  {
    age: 1.9 * DAY,
    id: 'quote-5',
    answers: 'quote-4',
    from: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'Twelve chairs come to 1,488 in total, delivery included.',
  },
  {
    age: 1.4 * DAY,
    id: 'quote-6',
    answers: 'quote-5',
    to: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'Good. I will ask our treasurer and come back to you.',
  },
  {
    age: 2 * HOUR,
    id: 'quote-7',
    answers: 'quote-6',
    from: JONAS,
    subject: 'Re: Quote for the workshop furniture',
    text: 'Any news from your treasurer? The workshop would like to order the wood this week.\n\nOn Monday, Ann Larsen wrote:\n> Good. I will ask our treasurer and come back to you.',
  },
  {
    age: 5 * HOUR,
    from: EMMA,
    subject: 'Invitation: Spring planning',
    text: 'You are invited to Spring planning.',
    files: [
      {
        name: 'invite.ics',
        type: 'text/calendar; method=REQUEST',
        content: Buffer.from(INVITATION.replaceAll('\n', '\r\n')).toString('base64'),
      },
    ],
    flags: ['\\Seen'],
  },
  {
    age: 26 * HOUR,
    from: 'Tom Okafor <tom@okafor.example>',
    subject: 'Keys to the boathouse',
    text: 'I still have both sets. Shall I leave one with you on Saturday?',
    flags: ['\\Seen', '\\Flagged'],
  },
  {
    age: 8 * DAY,
    from: 'Margarethe Schwarzenbrunner-Hollenstein <m.schwarzenbrunner-hollenstein@verwaltung.example>',
    subject: 'A subject that goes on for much longer than any list could ever show in one line, as they sometimes do',
    text: 'Averyveryveryveryveryveryveryveryveryveryveryveryveryveryveryveryveryveryverylongword and then some ordinary ones.',
    flags: ['\\Seen'],
  },
  {
    age: 2 * DAY,
    to: 'Lena Fischer <lena@fischer.example>',
    subject: 'Photos from the summer party',
    text: 'Hi Lena, could you send me the photos when you have a minute? Ann',
  },
  {
    age: 9 * DAY,
    to: 'office@townhall.example',
    subject: 'Permit for the jetty',
    text: 'Dear Sir or Madam, may I ask how far the permit is? Kind regards, Ann Larsen',
  },
  {
    age: 4 * HOUR,
    from: 'The Tidal Letter <letter@tidal.example>',
    subject: 'Seven harbours worth a detour',
    text: 'This week: seven small harbours, and where to eat there.',
    list: true,
  },
  {
    age: 30 * HOUR,
    from: 'Northline Railways <receipts@northline.example>',
    subject: 'Your receipt for 42.80',
    text: 'Thank you for travelling with us.',
    list: true,
    flags: ['\\Seen'],
  },
  {
    age: 3 * DAY,
    from: 'Old offers <offers@shop.example>',
    subject: 'Last chance: lamps',
    text: 'Lamps.',
    list: true,
    folder: 'Trash',
    flags: ['\\Seen'],
  },
  {
    age: 20 * DAY,
    from: EMMA,
    subject: 'Minutes of the board meeting',
    text: 'Attached are the minutes.',
    folder: 'Clients',
    flags: ['\\Seen'],
  },
];

const lines = (text: string): string => text.replaceAll('\n', '\r\n');

function bodyOf({ text, html, files = [] }: Sample): string {
  const plain = `Content-Type: text/plain; charset=utf-8\r\n\r\n${lines(text)}`;
  const words = html
    ? `Content-Type: multipart/alternative; boundary=words\r\n\r\n--words\r\n${plain}\r\n--words\r\nContent-Type: text/html; charset=utf-8\r\n\r\n${lines(html)}\r\n--words--`
    : plain;
  if (files.length === 0) return words;
  const parts = files.map(
    ({ name, type, content }) =>
      `Content-Type: ${type}\r\nContent-Disposition: attachment; filename="${name}"\r\nContent-Transfer-Encoding: base64\r\n\r\n${content}`,
  );
  return `Content-Type: multipart/mixed; boundary=files\r\n\r\n${[words, ...parts].map((part) => `--files\r\n${part}\r\n`).join('')}--files--`;
}

function rawOf(sample: Sample, index: number): string {
  const {
    age,
    from = `Ann Larsen <${ANN}>`,
    to = `Ann Larsen <${ANN}>`,
    subject,
    id = `sample-${index}`,
    answers,
    list,
  } = sample;
  const headers = [
    `From: ${from}`,
    `To: ${to}`,
    `Subject: ${subject}`,
    `Date: ${new Date(Date.now() - age).toUTCString()}`,
    `Message-ID: <${id}@example.org>`,
    ...(answers ? [`In-Reply-To: <${answers}@example.org>`, `References: <${answers}@example.org>`] : []),
    ...(list
      ? ['List-Unsubscribe: <https://lists.example/leave>', 'List-Unsubscribe-Post: List-Unsubscribe=One-Click']
      : []),
    'MIME-Version: 1.0',
  ];
  return `${headers.join('\r\n')}\r\n${bodyOf(sample)}`;
}

/** Fills a server's folders with an ordinary person's mail, its dates counted back from now. */
export function deliverSamples(imap: FakeImap): void {
  imap.addFolder('Sent', { specialUse: '\\Sent' });
  imap.addFolder('Trash', { specialUse: '\\Trash' });
  imap.addFolder('Junk', { specialUse: '\\Junk' });
  imap.addFolder('Clients');
  for (const [index, sample] of SAMPLES.entries()) {
    const folder = sample.folder ?? (sample.from ? 'INBOX' : 'Sent');
    const flags = new Set(sample.flags ?? (sample.from ? [] : ['\\Seen']));
    imap.deliver(folder, rawOf(sample, index), { flags, date: new Date(Date.now() - sample.age) });
  }
}
