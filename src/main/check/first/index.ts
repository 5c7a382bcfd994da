import type { Group } from '../tools.ts';
import { firstRun } from './first-run.ts';
import { givenUp } from './given-up.ts';
import { inbox } from './inbox.ts';
import { moving } from './moving.ts';
import { otherMailbox } from './other-mailbox.ts';
import { reading } from './reading.ts';
import { sending } from './sending.ts';

/** In this order: each group goes on from what the one before it left on the screen. */
export const firstPass: readonly Group[] = [firstRun, inbox, reading, sending, moving, givenUp, otherMailbox];
