import { globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { LivePage } from '../test/support/page.ts';
import { PublishedCalendar, published, publishedEvent } from '../test/support/published-calendar.ts';

// Takes a picture of every view, light and dark, in a usual and in the smallest window, to be looked at by somebody.
// Run by `npm run pictures`; with a word, only views whose name holds it.

const FOLDER = join(import.meta.dirname, '../pictures');
const SIZES = [
  [1280, 860],
  [760, 520],
] as const;

type View = readonly [name: string, show: (live: LivePage) => Promise<unknown>];

/** Presses what this selector names. */
const press = (selector: string) => (live: LivePage) => live.click(selector);

/** Opens the conversation with this subject, and waits until it is drawn. */
const open = (subject: string) => async (live: LivePage) => {
  await live.read(subject);
  await live.until((_page, wanted) => document.querySelector('.read-subj')?.textContent === wanted, subject);
};

/** Shows a list of the rail. */
const list = (entry: string) => async (live: LivePage) => {
  await press(`.rail-item[${entry}]`)(live);
  await live.run(({ refreshList }) => refreshList());
};

const closeCard = press('.cover:not([hidden]) .card-head button:last-child');

const inTurn =
  (...steps: ((live: LivePage) => Promise<unknown>)[]) =>
  async (live: LivePage): Promise<void> => {
    for (const step of steps) await step(live);
  };

const type = (id: string, text: string) => (live: LivePage) =>
  live.run(
    ({ $ }, field, typed) => {
      $(field, HTMLInputElement).value = typed;
      for (const event of ['input', 'change']) $(field).dispatchEvent(new Event(event, { bubbles: true }));
    },
    id,
    text,
  );

const showPane = (pane: string) =>
  inTurn(press(`#tab-${pane}`), (live) =>
    live.until(
      () => !/Reading the|Counting/.test(document.querySelector('.set-pane:not([hidden])')?.textContent ?? ''),
    ),
  );

const guessed = (live: LivePage) => live.until(({ $ }) => !$('provider-note').hidden);

/** Many people, a long subject, and more files than a message carries. */
const writeMuch = (live: LivePage) =>
  live.run(async ({ $, attachPastedFiles, writing }) => {
    const people = Array.from({ length: 30 }, (_, index) => `"Person, Number ${index}" <person${index}@example.org>`);
    $('c-to', HTMLTextAreaElement).value = people.join(', ');
    $('c-subject', HTMLInputElement).value = 'The subject that goes on and on. '.repeat(9);
    $('c-body').textContent = 'Dear all, '.repeat(200);
    const files = Array.from({ length: 21 }, (_, index) => new File(['x'], `${'Long plan '.repeat(index)}.pdf`));
    await attachPastedFiles(files.slice(0, 20));
    await attachPastedFiles(files.slice(20));
    $('c-send').click();
    while (writing?.sending) await new Promise(requestAnimationFrame);
  });

/** What a new person sees. Each view goes on from the one before it. */
const FIRST_DAY: readonly View[] = [
  ['welcome', async () => {}],
  ['setup', press('#hello-go')],
  ['setup-steps', inTurn(type('in-email', 'ann@icloud.com'), guessed)],
  [
    'setup-servers',
    inTurn(type('in-email', 'ann@example.org'), (live) =>
      live.run(({ $ }) => {
        $('advanced', HTMLDetailsElement).open = true;
      }),
    ),
  ],
];

const WITH_MAIL: readonly View[] = [
  ['list', async () => {}],
  ['conversation', open('Re: Quote for the workshop furniture')],
  ['formatted', open('First sketches for the new brochure')],
  ['attachments', open('Harbour site visit on Thursday')],
  ['invitation', open('Invitation: Spring planning')],
  [
    'long-words',
    open('A subject that goes on for much longer than any list could ever show in one line, as they sometimes do'),
  ],
  ['more', press('#reader [data-action="more"]')],
  ['picked', inTurn(press('body'), press('.msg[data-index="1"] .msg-pick'), press('.msg[data-index="2"] .msg-pick'))],
  ['move', inTurn(press('[data-bulk="move"]'), (live) => live.until(({ $ }) => !$('move-picker').hidden))],
  ['waiting', inTurn(press('#move-cancel'), press('[data-bulk="clear"]'), list('data-state="theirs"'))],
  ['no-reply', list('data-state="none"')],
  ['unsubscribe', inTurn(open('Seven harbours worth a detour'), press('#reader [data-action="unsubscribe"]'))],
  ['later-empty', inTurn(press('#leave-cancel'), list('data-state="later"'))],
  ['trash', inTurn(list('data-state="none"'), list('data-kind="trash"'))],
  ['drafts-empty', list('data-local="drafts"')],
  [
    'search',
    inTurn(list('data-state="yours"'), type('q', 'furniture'), (live) => live.run(({ refreshList }) => refreshList())),
  ],
  ['search-help', press('#q-help')],
  [
    'search-nothing',
    inTurn(press('#q-help'), type('q', 'giraffe'), (live) => live.run(({ refreshList }) => refreshList())),
  ],
  [
    'done',
    inTurn(
      type('q', ''),
      list('data-state="yours"'),
      open('Keys to the boathouse'),
      press('#reader [data-action="done"]'),
    ),
  ],
  [
    'reply',
    inTurn(open('Harbour site visit on Thursday'), press('#reader [data-action="reply"]'), (live) =>
      live.until(({ $ }) => !$('composer').hidden),
    ),
  ],
  ['reply-copies', inTurn(press('#c-cc-ask'), press('#c-bcc-ask'), type('c-subject', ''), press('#c-send'))],
  [
    'sending',
    inTurn(type('c-subject', 'Harbour'), press('#c-send'), (live) => live.until(({ $ }) => $('composer').hidden)),
  ],
  ['outbox', press('#outbox-line')],
  ['writing', inTurn(closeCard, press('#btn-write'))],
  ['writing-much', writeMuch],
  ['thrown-away', inTurn(press('#composer-discard'), press('#composer-discard'))],
  ['settings', press('#btn-settings')],
  ['settings-server', press('#set-mailboxes button')],
  ...['reading', 'folders', 'rules', 'away', 'alerts', 'computer', 'about'].map(
    (pane): View => [`settings-${pane}`, showPane(pane)],
  ),
  ['settings-rule', inTurn(showPane('rules'), press('#rule-new'))],
  ['keys', inTurn(press('#rule-close'), closeCard, (live) => live.run(({ openKeySheet }) => openKeySheet()))],
  [
    'failure',
    inTurn(closeCard, (live) =>
      live.run(({ wentWrong }) => wentWrong('Could not fetch mail.', 'connect ECONNREFUSED 993', () => {})),
    ),
  ],
  [
    'question',
    (live) =>
      live.run(({ promptFor }) => void promptFor('Rename “Clients” to', '', { ok: 'Rename', value: 'Clients' })),
  ],
  [
    'gone-from-server',
    inTurn(
      press('#ask-bar button:last-child'),
      press('#sync-alert-hide'),
      async (live) => {
        live.imap.folder('INBOX').messages.splice(0, 3);
        await live.getAllMail();
      },
      type('q', 'is:gone'),
      (live) => live.run(({ refreshList, openThread }) => refreshList().then(() => openThread(0))),
    ),
  ],
  [
    'below',
    inTurn(type('q', ''), list('data-state="yours"'), (live) =>
      live.run(({ $ }) => {
        $('reader-place', HTMLSelectElement).value = 'below';
        $('reader-place').dispatchEvent(new Event('change'));
      }),
    ),
  ],
  ['without-reader', press('#reader-toggle')],
];

/** A fortnight of somebody's days, among them what is drawn in a way of its own. */
const fillDiary = (live: LivePage) =>
  live.run(async ({ call, VtrCalendar }) => {
    await VtrCalendar.showView('calendar');
    const [{ id: own } = { id: 0 }] = await call(vtr.calendars());
    const { id: family } = await call(vtr.addCalendar('Family', '#f59e0b'));
    const monday = new Date();
    monday.setDate(monday.getDate() - ((monday.getDay() + 6) % 7));
    const save = (day: number, from: string, to: string, summary: string, more: object = {}) => {
      const date = new Date(monday);
      date.setDate(date.getDate() + day);
      const on = `${date.getFullYear()}-${String(date.getMonth() + 1).padStart(2, '0')}-${String(date.getDate()).padStart(2, '0')}`;
      const event = { id: null, calendarId: own, summary, location: '', description: '', tzid: null, allDay: false };
      const times = { startsWall: `${on}T${from}:00`, endsWall: `${on}T${to}:00`, rrule: null, attendees: [] };
      return call(vtr.saveEvent({ ...event, ...times, ...more }));
    };
    const guests = ['clara@harbour.example', 'tomas@harbour.example'].map((address, index) => ({
      address,
      name: null,
      status: index === 0 ? 'ACCEPTED' : null,
    }));
    await save(0, '09:00', '09:30', 'Stand-up', { rrule: 'FREQ=WEEKLY;BYDAY=MO,WE,FR' });
    await save(1, '10:00', '11:30', 'Harbour site visit', { location: 'Pier 4', attendees: guests });
    await save(1, '11:00', '12:00', 'Call with the printers about the new brochure');
    await save(2, '12:30', '13:30', 'Lunch with Kim', { calendarId: family });
    await save(2, '15:00', '15:15', 'Dentist');
    await save(3, '00:00', '00:00', 'School holiday', { allDay: true, calendarId: family });
    await save(4, '22:00', '23:30', 'Night train');
    await save(8, '09:00', '17:00', 'Trade fair', { location: 'Hall 7' });
    await VtrCalendar.openCalendar();
  });

/** One that answers and one that has never done so. */
const subscribe = (publisher: PublishedCalendar) => async (live: LivePage) => {
  const today = new Date().toISOString().slice(0, 10).replaceAll('-', '');
  const regatta = publishedEvent('regatta', 'Harbour regatta', 'LOCATION:East quay').replace('20260810', today);
  publisher.answer = published(regatta).replace('<b>Team</b>', 'Sailing club');
  await live.run(async ({ call, VtrCalendar }, address) => {
    await call(vtr.subscribe({ url: address, name: '', colour: '#8b5cf6' }));
    await call(vtr.subscribe({ url: 'https://localhost:1/a.ics', name: 'School terms and bank holidays, north' }));
    await VtrCalendar.openCalendar();
  }, publisher.address);
};

const eventIsOpen = (live: LivePage) => live.until(({ $ }) => !$('event-editor').hidden);

/** Its guests were told, and it has changed since. */
const changeAfterInviting = async (live: LivePage) => {
  await live.run(({ call }) => call(vtr.sendInvitations(1, 2)));
  await type('ev-location', 'Pier 5')(live);
  await press('#ev-save')(live);
  await live.until(({ $ }) => !$('event-error').hidden);
};

const calendarViews = (publisher: PublishedCalendar): readonly View[] => [
  ['diary-month', fillDiary],
  ['diary-week', press('#cal-week')],
  ['diary-event', inTurn(press('.cal-block[data-event-id^="2@"]'), eventIsOpen)],
  ['diary-event-changed', changeAfterInviting],
  ['diary-event-repeats', inTurn(closeCard, press('.cal-block[data-event-id^="1@"]'), eventIsOpen)],
  ['diary-new-event', inTurn(closeCard, press('#cal-new'), eventIsOpen)],
  ['diary-edit', inTurn(closeCard, press('#cal-month'), press('.cal-edit'))],
  [
    'diary-search',
    inTurn(press('.cal-editor .button-row button:nth-child(2)'), type('cal-q', 'harbour'), (live) =>
      live.until(() => document.querySelector('#cal-results .cal-hit') !== null),
    ),
  ],
  ['diary-subscribed', inTurn(type('cal-q', ''), subscribe(publisher))],
  ['diary-subscriptions', inTurn(press('#feed-manage'), (live) => live.until(({ $ }) => !$('feed-editor').hidden))],
  ['diary-theirs', inTurn(closeCard, press('#cal-day-list .is-sub'), eventIsOpen)],
];

/** Everybody the mailbox writes with, and some with more to them. */
const fillBook = (live: LivePage) =>
  live.run(async ({ $, call, VtrCalendar, VtrContacts }) => {
    await VtrCalendar.showView('contacts');
    $('c-seed').click();
    while ($('c-msg').hidden || !$('c-msg').textContent.startsWith('Added')) await new Promise(requestAnimationFrame);
    const save = (fullName: string, fields: [kind: 'email' | 'tel' | 'adr' | 'url', value: string, label?: string][]) =>
      call(
        vtr.saveContact({
          id: null,
          fullName,
          organisation: 'Harbour Works',
          title: 'Head of operations',
          note: 'Prefers the phone.\nOut on Fridays.',
          fields: fields.map(([kind, value, label = null]) => ({ kind, value, label })),
        }),
      );
    const { id } = await save('Clara Whitcombe-Featherstonehaugh', [
      ['email', 'clara@harbour.example', 'Work'],
      ['email', 'clara.whitcombe-featherstonehaugh@a-rather-long-domain.example'],
      ['tel', '+44 20 7946 0958', 'Mobile'],
      ['adr', 'Pier 4, 22 High Street, Harbour Town, HT1 4ZZ, United Kingdom'],
      ['url', 'https://harbour.example/people/clara'],
    ]);
    const phoneOnly = await save('Old Tom', [['tel', '01632 960 001']]);
    await save('Emma at work', [['email', 'emma.torres@northwind.example']]);
    await call(vtr.saveGroup({ id: null, name: 'The board', memberIds: [id, phoneOnly.id] }));
    await call(vtr.saveGroup({ id: null, name: 'Friends from the sailing club' }));
    await VtrContacts.refreshPeople();
    await VtrContacts.showPerson(id);
  });

const PEOPLE: readonly View[] = [
  ['people-empty', (live) => live.run(({ VtrCalendar }) => VtrCalendar.showView('contacts'))],
  ['people', fillBook],
  [
    'people-edit',
    inTurn(press('[data-action="edit-person"]'), (live) => live.until(({ $ }) => !$('contact-editor').hidden)),
  ],
  ['people-new', inTurn(closeCard, press('#c-new'))],
  [
    'people-group',
    inTurn(closeCard, press('#c-groups .rail-item:last-child'), (live) =>
      live.until(({ $ }) => $('c-card').querySelector('#c-group-write') !== null),
    ),
  ],
  ['people-same', inTurn(press('#c-dupes-go'), press('#c-card .dupe-row button'))],
  [
    'people-nobody',
    inTurn(type('c-search', 'giraffe'), (live) => live.until(({ $ }) => $('c-list').textContent.includes('Nobody'))),
  ],
  ['people-naming-group', press('#c-group-add')],
];

/** Without a service: its answers are made up here. */
const connectAi = (live: LivePage) =>
  live.program.run(({ shell }) => {
    const made = { ok: true, hidden: 4, model: 'sonnet-5.5', provider: 'anthropic' };
    const answers = {
      'vtr:capabilities': { attached: { kind: 'brask', serverUrl: 'https://accounts.example' }, mail: true, ai: true },
      'vtr:ai-today': {
        ...made,
        text: 'Emma needs to know by tonight whether Thursday at ten still works for the surveyor.\n\nJonas asks for the third time about the wood for the workshop.',
      },
      'vtr:ai-summarise': {
        ...made,
        text: 'The workshop’s quote for tables and twelve chairs comes to 1,488, delivered on the 4th and the 11th. Ann asked her treasurer on Monday. The workshop is waiting for her answer before it orders the wood.',
      },
      'vtr:ai-draft': { ...made, text: 'Dear Jonas,\n\nthe treasurer agrees. Please order the wood.' },
    };
    for (const [channel, answer] of Object.entries(answers)) {
      shell.ipcMain.removeHandler(channel);
      shell.ipcMain.handle(channel, () => answer);
    }
  });

const shows = (selector: string) => (live: LivePage) =>
  live.until((_page, wanted) => document.querySelector(wanted) !== null, selector);

const AI: readonly View[] = [
  ['ai', press('#view-ai')],
  ['ai-today-off', inTurn(press('#view-mail'), press('[data-action="today"]'), shows('[data-action="ai-connect"]'))],
  ['ai-connected', inTurn(connectAi, press('#view-ai'), shows('#ai-disconnect'))],
  ['ai-today', inTurn(press('#view-mail'), press('[data-action="today"]'), shows('.ai-today .ai-report'))],
  [
    'ai-summary',
    inTurn(
      open('Re: Quote for the workshop furniture'),
      press('[data-action="summarise"]'),
      shows('#reader .ai-report'),
      press('#reader [data-action="ai-report"]'),
    ),
  ],
  [
    'ai-draft',
    inTurn(
      press('#reader [data-action="reply"]'),
      (live) => live.until(({ $ }) => $('c-ai-draft').offsetHeight > 0),
      press('#c-ai-draft'),
      shows('#composer-error .ai-report'),
    ),
  ],
  ['ai-draft-report', press('#composer-error [data-action="ai-report"]')],
  ['ai-report', press('#composer-error [data-action="ai-report-us"]')],
  ['update', inTurn(closeCard, (live) => live.run(({ offerUpdate }) => offerUpdate('2.1.0')))],
];

/** The server takes the password no more. */
async function refuse(live: LivePage): Promise<void> {
  live.imap.accept = () => 'Invalid credentials';
  await live.run(({ syncNow }) => syncNow());
}

const TWO_MAILBOXES: readonly View[] = [
  ['all-mailboxes', async () => {}],
  ['one-of-two', press('[data-account="2"]')],
  ['refused', refuse],
  ['password', press('#mailbox-alert-fix')],
];

const isWanted = (name: string): boolean => name.includes(process.argv[2] ?? '');
const anyWanted = (...views: readonly View[]): boolean => views.some(([name]) => isWanted(name));

async function photograph(live: LivePage, views: readonly View[]): Promise<void> {
  for (const [name, show] of views) {
    await show(live);
    if (!isWanted(name)) continue;
    for (const [width, height] of SIZES) {
      await live.resize(width, height);
      for (const theme of ['light', 'dark'] as const) {
        await live.theme(theme);
        await live.picture(join(FOLDER, `${name}-${width}-${theme}.png`));
      }
    }
  }
}

for (const name of globSync('*.png', { cwd: FOLDER })) rmSync(join(FOLDER, name));
if (anyWanted(...FIRST_DAY)) {
  await using live = await LivePage.open();
  await photograph(live, FIRST_DAY);
}
if (anyWanted(...WITH_MAIL, ...TWO_MAILBOXES)) {
  await using live = await LivePage.withMail();
  await photograph(live, WITH_MAIL);
  await live.run(({ $ }) => $('reader-toggle').click());
  await live.addMailbox('office@larsen.example');
  await live.run(({ call }) => call(vtr.setPref('all_mailboxes', '1')));
  await live.run(({ call }) => call(vtr.setPref('reader_place', '')));
  await live.reload();
  await photograph(live, TWO_MAILBOXES);
}
await using publisher = await PublishedCalendar.start();
const CALENDAR = calendarViews(publisher);
if (anyWanted(...CALENDAR)) {
  await using live = await LivePage.withMail();
  await photograph(live, CALENDAR);
}
if (anyWanted(...PEOPLE)) {
  await using live = await LivePage.withMail();
  await photograph(live, PEOPLE);
}
if (anyWanted(...AI)) {
  await using live = await LivePage.withMail();
  await photograph(live, AI);
}
console.log(`The pictures are in ${FOLDER}.`);
