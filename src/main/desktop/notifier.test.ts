import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { testing } from '../../shell/index.ts';
import { type MailNotice, Notifier } from './notifier.ts';

testing?.begin();

const NIGHT = { startHour: 22, endHour: 7 };
const at = (hour: number) => new Date(2026, 4, 5, hour, 30).getTime();
const mail: MailNotice = { accountId: 7, count: 5, added: 1, from: 'Ann', subject: 'Lunch?', at: at(12) };
const meeting = { eventId: 3, summary: 'Review', startsAt: 10, endsAt: 20, minutesAway: 10 };

let switches = { mail: true, sound: true, preview: true };
let clicked: unknown[] = [];
let logged: unknown[] = [];
let notifier: Notifier;

beforeEach(() => {
  switches = { mail: true, sound: true, preview: true };
  clicked = [];
  logged = [];
  notifier = new Notifier({
    quietHours: () => NIGHT,
    settings: () => switches,
    onClick: (accountId) => clicked.push(accountId),
    onMeetingClick: (occurrence) => clicked.push(occurrence),
    log: (...words) => logged.push(...words),
  });
});

const lastShown = () => {
  const shown = testing?.log.at(-1);
  assert.equal(shown?.kind, 'notification');
  return [shown.title, shown.body, shown.silent, shown.urgency];
};

test('new mail is told in the words the person chose, or not at all', () => {
  const told = (notice: Partial<MailNotice>) => {
    const { shown, reason } = notifier.arrived({ ...mail, ...notice });
    return shown ? lastShown().slice(0, 2) : reason;
  };
  assert.deepEqual(told({}), ['Ann', 'Lunch?']);
  assert.deepEqual(told({ subject: '' }), ['Ann', '(no subject)']);
  assert.deepEqual(told({ from: null, count: 1 }), ['1 needs your reply', '1 conversation waiting on you.']);
  assert.deepEqual(told({ added: 2 }), ['2 need your reply', '5 conversations waiting on you.']);
  assert.equal(told({ added: 0 }), 'Nothing new needs your reply.');
  assert.equal(told({ at: at(23) }), 'Quiet hours.');
  switches.preview = false;
  assert.deepEqual(told({}), ['New mail needs your reply', 'One message.']);
  assert.deepEqual(told({ added: 4 }), ['New mail needs your reply', '4 messages.']);
  switches.mail = false;
  assert.equal(told({ at: at(23) }), 'Notifications about mail are turned off.');
});

test('a meeting is told at any hour, with sound, and never counts into the past', () => {
  switches = { mail: false, sound: false, preview: false };
  const titles = [-2, 0.4, 0.5, 1.5, Number.NaN].map((minutesAway) => {
    notifier.meeting({ ...meeting, minutesAway, at: at(23) });
    return lastShown()[0];
  });
  assert.deepEqual(titles, ['Starting now', 'Starting now', 'In 1 minute', 'In 2 minutes', 'Starting now']);
  assert.deepEqual(lastShown().slice(1), ['Review', false, 'critical']);
  const lunch = { ...meeting, summary: 'Lunch' };
  notifier.meeting(meeting, lunch);
  assert.deepEqual(lastShown().slice(0, 2), ['In 10 minutes', 'Review\nLunch']);
  notifier.meeting({ ...meeting, minutesAway: 0 }, lunch);
  assert.deepEqual(lastShown().slice(0, 2), ['2 meetings', 'Starting now: Review\nIn 10 minutes: Lunch']);
});

test('a newer one replaces the last of its kind, whose late closing takes nothing with it', () => {
  notifier.arrived(mail);
  const first = notifier.current;
  notifier.meeting(meeting);
  notifier.arrived({ ...mail, accountId: 8 });
  const second = notifier.current;
  assert.notEqual(second, first);
  first?.emit('close');
  assert.equal(notifier.current, second);

  second?.emit('click');
  notifier.meetingNote?.emit('click');
  assert.deepEqual(clicked, [8, { eventId: 3, startsAt: 10, endsAt: 20 }]);
  assert.deepEqual([notifier.current, notifier.meetingNote], [null, null]);
});
