import type { Court } from '../state.ts';

/** How each court and saved list is headed, and what it says while nothing is in it. */
export const COURT_WORDS: Record<Court, { title: string; empty: string; iconName: string }> = {
  yours: {
    title: 'Needs your reply',
    empty: 'Nothing is waiting on you. That is the point.',
    iconName: 'check',
  },
  theirs: { title: 'Waiting on them', empty: 'You are not waiting on anybody.', iconName: 'hourglass' },
  none: { title: 'No reply needed', empty: 'Nothing here.', iconName: 'mute' },
  later: {
    title: 'Later',
    empty: 'Nothing put away. Press Later on a conversation and it waits here.',
    iconName: 'clock',
  },
  starred: {
    title: 'Starred',
    empty: 'Nothing starred yet. The star on a row marks it here and on your other devices.',
    iconName: 'star',
  },
};
