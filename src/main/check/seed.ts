import type { Store } from '@veltrane/desktop-core';
import { saveConfig } from '../mailbox/config.ts';
import type { Mailbox } from '../mailbox/index.ts';
import { INBOX, multipart, putSampleMail, type SampleMail } from './seed-messages.ts';

export const OWN = 'robin@example.org';
export const OTHER_OWN = 'studio@example.net';
/** Listed after "Acme Billing", and nobody else has this surname. */
export const COLLEAGUE = { name: 'Maya Lindqvist', address: 'maya@harbour.example' };
export const CORRESPONDENT = 'tomas@quotes.example';

/** What a link seems to name, and where it leads. */
const SEEMING_HOST = 'www.northern-bank.example';
export const REAL_HOST = 'menu-of-the-day.example';

/** The script of the sample page names this host. It must never be read as words. */
export const SCRIPT_HOST = 'collector.example';

const LOGO = 'logo@bank.example';

const STATEMENT = `<div><h2>March statement</h2>
<img src="cid:${LOGO}" alt="Bank logo">
<p>Balance <b>420.00</b> as of the 31st.</p>
<table><tr><th>Date</th><th>Amount</th></tr><tr><td>02 Mar</td><td>-12.40</td></tr></table>
<script>fetch("https://${SCRIPT_HOST}/?seen=1")</script>
<img src="https://pixel.tracker.example/open.gif?who=robin" alt="pixel">
<p><a href="javascript:alert(1)">Not a real link</a> <a href="https://bank.example/terms">Terms</a></p></div>`;

const SAMPLES: SampleMail[] = [
  {
    uid: 1,
    id: 'inv@example.org',
    subject: 'Invoice 8841',
    from: 'Acme Billing <billing@acme.example>',
    to: OWN,
    date: 1_754_000_000_000,
    body: 'Payment is due on the 30th. The purchase order number is PO-2291.',
    flags: ['\\Seen'],
  },
  {
    uid: 2,
    id: 'lunch@example.org',
    subject: 'Lunch on Thursday?',
    from: `${COLLEAGUE.name} <${COLLEAGUE.address}>`,
    to: OWN,
    date: 1_754_200_000_000,
    body: `Pick a place near the office and I will book it. Menu is here: https://${SEEMING_HOST}@${REAL_HOST}/menu`,
  },
  {
    uid: 3,
    id: 'quote@example.org',
    subject: 'Any news on the quote?',
    from: OWN,
    to: CORRESPONDENT,
    date: 1_753_000_000_000,
    body: 'Just checking whether you had a chance to look at this.',
  },
  {
    uid: 4,
    id: 'news@example.org',
    subject: 'This week at Shop',
    from: 'Shop Weekly <weekly@offers.example>',
    to: OWN,
    date: 1_754_300_000_000,
    body: 'Offers inside.',
    unsubscribe: '<https://offers.example/leave>',
  },
  {
    uid: 5,
    id: 'statement@example.org',
    subject: 'Your March statement',
    from: 'Bank <post@bank.example>',
    to: OWN,
    date: 1_753_500_000_000,
    body: 'Your statement is ready.',
    html: STATEMENT,
  },
];

const IN_THE_OTHER_MAILBOX: SampleMail = {
  uid: 1,
  id: 'second@example.net',
  subject: 'Only in the other mailbox',
  from: 'Priya <priya@paper.example>',
  to: OTHER_OWN,
  date: 1_754_500_000_000,
  body: 'You should be able to read this.',
  unindexed: true,
};

/** Fills the open store as a fetch would: two mailboxes, and calendars with meetings of this month. */
export function seedForUiSmoke(store: Store, mailbox: Mailbox): void {
  const invitation = reviewInvitation();
  const attachments: Record<number, object> = { 1: {}, 5: { logo: LOGO } };
  const samples = SAMPLES.map((mail) => {
    const wanted = attachments[mail.uid];
    return wanted ? { ...mail, raw: multipart(mail, invitation, wanted) } : mail;
  });
  seedMailbox(store, mailbox, { email: OWN, host: 'imap.example.invalid', samples });
  seedMailbox(store, mailbox, {
    email: OTHER_OWN,
    host: 'imap.studio.invalid',
    samples: [IN_THE_OTHER_MAILBOX],
  });
  seedCalendars(store, new Date());
}

/** No credential, so nothing ever connects for it. */
export function seedMailbox(
  store: Store,
  mailbox: Mailbox,
  { email, host, samples }: { email: string; host: string; samples: SampleMail[] },
): number {
  const accountId = store.addAccount(email);
  saveConfig(mailbox, accountId, { host, port: 993 });
  store.transaction(() => {
    for (const mail of samples) putSampleMail(store, accountId, mail);
    store.markComplete({ accountId, ...INBOX, lo: 1, hi: samples.length });
  });
  return accountId;
}

const pad = (value: number): string => String(value).padStart(2, '0');

/**
 * When the series begins that an invitation brings: two in the afternoon in UTC, on a Wednesday a week or more ahead. Its
 * organiser has another time than this computer all year round.
 */
export const REVIEW_AT = ((now: Date): number => {
  const daysAhead = 7 + ((3 - now.getUTCDay() + 7) % 7);
  return Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + daysAhead, 14);
})(new Date());

export const REVIEW_ZONE = 'Asia/Dubai';

/** Weekly on Wednesdays. */
function reviewInvitation(): string {
  const day = new Date(REVIEW_AT).toISOString().slice(0, 10).replaceAll('-', '');
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    'UID:smoke-invite-1',
    'SEQUENCE:0',
    'SUMMARY:Quarterly review with',
    '  the board',
    'LOCATION:Floor 3\\, 22 High St',
    `DTSTART;TZID=${REVIEW_ZONE}:${day}T180000`,
    `DTEND;TZID=${REVIEW_ZONE}:${day}T190000`,
    `ORGANIZER;CN=${COLLEAGUE.name}:mailto:maya@company.test`,
    `ATTENDEE;CN=You;PARTSTAT=NEEDS-ACTION:mailto:${OWN}`,
    'RRULE:FREQ=WEEKLY;BYDAY=WE;COUNT=6',
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\n');
}

function seedCalendars(store: Store, now: Date): void {
  const personal = store.addCalendar({ name: 'Personal', colour: '#10b981' });
  const work = store.addCalendar({ name: 'Work', colour: '#3b82f6' });
  const at = (day: number, time: string): string =>
    `${now.getFullYear()}-${pad(now.getMonth() + 1)}-${pad(day)}T${time}:00`;
  const today = now.getDate();
  const tzid = 'Europe/London';
  store.putEvent({
    calendarId: work,
    uid: 'standup@seed',
    summary: 'Standup',
    // From the first of the month, so that every week that holds today has one.
    ...{ startsWall: at(1, '09:30'), endsWall: at(1, '09:45'), tzid },
    // Without an end it must be drawn in every month, not only in its first.
    rrule: 'FREQ=WEEKLY',
  });
  store.putEvent({
    calendarId: work,
    uid: 'calledoff@seed',
    summary: 'Budget review',
    location: 'Room 2',
    ...{ startsWall: at(today, '11:00'), endsWall: at(today, '12:00'), tzid },
    status: 'CANCELLED',
  });
  store.putEvent({
    calendarId: personal,
    uid: 'dentist@seed',
    summary: 'Dentist',
    location: '14 High Street',
    ...{ startsWall: at(today, '15:00'), endsWall: at(today, '16:00'), tzid },
    attendees: [
      { ...COLLEAGUE, status: 'ACCEPTED' },
      { address: CORRESPONDENT, status: 'NEEDS-ACTION' },
    ],
  });
}

/** Long enough to be drawn folded. Whoever adds it takes it out again. */
export function seedLongThread(store: Store, accountId: number): void {
  const writers = [COLLEAGUE.address, CORRESPONDENT, OWN];
  const root = 'long-root@example.org';
  store.transaction(() => {
    for (let nth = 0; nth < 8; nth++) {
      putSampleMail(store, accountId, {
        uid: LONG_THREAD_UID + nth,
        id: nth === 0 ? root : `long-${nth}@example.org`,
        subject: 'The long one',
        from: writers[nth % writers.length] ?? OWN,
        to: OWN,
        date: 1_754_400_000_000 + nth * 60_000,
        body: `Reply number ${nth + 1} in the long one.`,
        ...(nth > 0 ? { answers: root } : {}),
        unindexed: true,
      });
    }
  });
}

/** Its messages have this number and the next ones. */
export const LONG_THREAD_UID = 101;
