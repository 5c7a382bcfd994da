import type { Group } from '../tools.ts';
import { firstRun } from './first-run.ts';
import { inbox } from './inbox.ts';
import { reading } from './reading.ts';

/** In this order: each group goes on from what the one before it left on the screen. */
export const firstPass: readonly Group[] = [firstRun, inbox, reading];
