import { inQuietHours } from '@veltrane/desktop-core';
import type { Pushes } from '../../bridge/operations/pushes.ts';
import { Notification } from '../../shell/index.ts';
import { notificationIcon } from '../assets.ts';
import { messageOf } from '../log.ts';
import type { NotificationSwitches, QuietWindow } from './notify-settings.ts';

/** One mailbox after a fetch that gave the person more conversations to answer. */
export interface MailNotice {
  accountId: number;
  /** All that wait on the person there now. */
  count: number;
  added: number;
  /** Whoever wrote the one that was added; null when there were more. */
  from: string | null;
  subject: string | null;
  at?: number;
}

export interface MeetingNotice {
  eventId: number;
  summary: string;
  startsAt: number;
  endsAt: number;
  /** 0 or less once it has begun. */
  minutesAway: number;
  at?: number;
}

export interface NotifierOptions {
  /** Both are asked at every arrival, so that a change in Settings counts at once. */
  quietHours: () => QuietWindow;
  settings: () => NotificationSwitches;
  onClick: (accountId: number) => void;
  onMeetingClick: (meeting: Pushes['vtr:show-meeting']) => void;
  log: (...words: unknown[]) => void;
}

export interface Notified {
  shown: boolean;
  reason: string;
}

const refused = (reason: string): Notified => ({ shown: false, reason });
const SHOWN: Notified = { shown: true, reason: 'ok' };
const UNSUPPORTED = 'This desktop has no notifications.';

/** The two things worth an interruption: more conversations wait on the person, or a meeting begins. */
export class Notifier {
  /** What is on the screen of each kind: a newer one takes the place of the last. Held here, or it would be collected. */
  current: Notification | null = null;
  meetingNote: Notification | null = null;
  readonly #options: NotifierOptions;

  constructor(options: NotifierOptions) {
    this.#options = options;
  }

  arrived(notice: MailNotice): Notified {
    if (!(notice.added >= 1)) return refused('Nothing new needs your reply.');
    const { mail, sound, preview } = this.#options.settings();
    if (!mail) return refused('Notifications about mail are turned off.');
    if (inQuietHours(this.#options.quietHours(), notice.at ?? Date.now())) return refused('Quiet hours.');
    if (!Notification.isSupported()) return refused(UNSUPPORTED);
    const words = preview ? mailWords(notice) : discreetWords(notice);
    const note = new Notification({ ...words, icon: notificationIcon(), silent: !sound, urgency: 'normal' });
    this.#show('current', note, () => this.#options.onClick(notice.accountId));
    return SHOWN;
  }

  /**
   * Names all that are due together, and a click opens the first. Neither quiet hours nor a switch holds it back: a person
   * who wants none sets no reminder.
   */
  meeting(first: MeetingNotice, ...others: MeetingNotice[]): Notified {
    if (!Notification.isSupported()) return refused(UNSUPPORTED);
    const words = meetingWords([first, ...others]);
    const note = new Notification({ ...words, icon: notificationIcon(), silent: false, urgency: 'critical' });
    const { eventId, startsAt, endsAt } = first;
    this.#show('meetingNote', note, () => this.#options.onMeetingClick({ eventId, startsAt, endsAt }));
    for (const { summary, minutesAway, at = Date.now() } of [first, ...others]) {
      this.#options.log(`reminded about ${summary} (${minutesOf(minutesAway)} min) at ${new Date(at).toISOString()}`);
    }
    return SHOWN;
  }

  /** None outlives the program: a click would reach nobody. */
  clear(): void {
    this.#close('current');
    this.#close('meetingNote');
  }

  #show(slot: 'current' | 'meetingNote', note: Notification, clicked: () => void): void {
    this.#close(slot);
    // The desktop tells of a replaced one late, when the next already stands here.
    const forget = (): void => {
      if (this[slot] === note) this[slot] = null;
    };
    note.on('click', () => {
      forget();
      // Some desktops leave it on the screen.
      note.close();
      try {
        clicked();
      } catch (failure) {
        this.#options.log(messageOf(failure));
      }
    });
    note.on('close', forget);
    note.on('failed', (_event, why) => {
      forget();
      this.#options.log(why);
    });
    this[slot] = note;
    note.show();
  }

  #close(slot: 'current' | 'meetingNote'): void {
    const note = this[slot];
    this[slot] = null;
    try {
      note?.close();
    } catch {
      // The person has dismissed it already.
    }
  }
}

const minutesOf = (minutesAway: number): number => Math.round(Number(minutesAway) || 0);

function meetingWords(meetings: MeetingNotice[]): { title: string; body: string } {
  const told = meetings.map(({ summary, minutesAway }) => {
    const minutes = minutesOf(minutesAway);
    const when = minutes <= 0 ? 'Starting now' : `In ${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`;
    return { when, what: summary || '(no title)' };
  });
  const [title = '', ...otherTimes] = new Set(told.map(({ when }) => when));
  if (otherTimes.length === 0) return { title, body: told.map(({ what }) => what).join('\n') };
  return { title: `${told.length} meetings`, body: told.map(({ when, what }) => `${when}: ${what}`).join('\n') };
}

function mailWords({ added, count, from, subject }: MailNotice): { title: string; body: string } {
  if (added === 1 && from) return { title: from, body: subject || '(no subject)' };
  return {
    title: `${added} ${added === 1 ? 'needs' : 'need'} your reply`,
    body: `${count} ${count === 1 ? 'conversation' : 'conversations'} waiting on you.`,
  };
}

/** For a screen that others can see: neither who wrote nor about what. */
const discreetWords = ({ added }: MailNotice): { title: string; body: string } => ({
  title: 'New mail needs your reply',
  body: added === 1 ? 'One message.' : `${added} messages.`,
});
