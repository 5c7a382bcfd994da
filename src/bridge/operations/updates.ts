import type { UpdateStatus } from './app.ts';
import type { ShapesOf } from './shapes.ts';

export type UpdateStep = { ok: true; version: string } | { ok: false; why: string };

/** Only a verified release is ever fetched or started, so a page says neither which nor from where. */
export interface UpdateOperations {
  /** Waits for one check. How it went stands in the status. */
  checkForUpdate(): UpdateStatus;
  /** Fetches the installer of the version found. */
  getUpdate(): UpdateStep;
  /** Starts the fetched installer and closes the program. */
  runUpdate(): UpdateStep;
}

export const updateOperations: ShapesOf<UpdateOperations> = {
  checkForUpdate: [],
  getUpdate: [],
  runUpdate: [],
};
