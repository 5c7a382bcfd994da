import type { AppOperations } from '../../bridge/operations/app.ts';
import { app, clipboard } from '../../shell/index.ts';
import { openExternally } from '../desktop/open-externally.ts';
import { built } from '../frame.ts';
import { storePath } from '../places.ts';
import { autoOn } from '../updates/waiting.ts';
import type { HandlersOf } from './handlers.ts';

export const appHandlers: HandlersOf<AppOperations> = {
  about: () => ({
    name: app.getName(),
    version: app.getVersion(),
    shellVersion: process.versions.electron ?? '',
    engineVersion: process.versions.chrome ?? '',
    runtimeVersion: process.versions.node,
    platform: `${process.platform}-${process.arch}`,
    storePath: storePath(),
    update: { ...built('updater').status(), justUpdated: process.argv.includes('--updated'), auto: autoOn() },
  }),
  pendingReports: () => built('reporter').pending(),
  discardReports: () => built('reporter').discardAll(),
  openLink: (address) => ({ opened: openExternally(address) }),
  async copyText(text) {
    await clipboard.writeText(text);
    return { copied: true };
  },
};
