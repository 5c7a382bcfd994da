import type { Vtr } from '../bridge/operations/index.ts';

declare global {
  /** Put here by the bridge before any script of the page runs. */
  const vtr: Vtr;
}
