/*
 * Runs update requests; a check finishes before the status is read, so the answer includes its
 * result.
 */
import type { UpdateOperations } from '../../bridge/operations/updates.ts';
import { built } from '../frame.ts';
import type { HandlersOf } from './handlers.ts';

export const updateHandlers: HandlersOf<UpdateOperations> = {
  async checkForUpdate() {
    await built('updater').check();
    return built('updater').status();
  },
  getUpdate: () => built('updateMoments').get(),
  runUpdate: () => built('updateMoments').run(),
};
