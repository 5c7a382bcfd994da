import { join } from 'node:path';
import { app } from '../shell/index.ts';

const HERE = import.meta.dirname;

/** What `scripts/build.ts` made. A bundled main process lies inside it, the sources lie beside it. */
const BUILT = import.meta.filename.endsWith('.ts') ? join(HERE, '../../build') : join(HERE, '..');

export const PAGES = join(BUILT, 'renderer');

/** The script that runs before the page of every mail window and gives it `vtr`. */
export const BRIDGE = join(BUILT, 'main/bridge.cjs');

/** The Print window's page gets this one instead, and with it `printPreview`. */
export const PRINT_BRIDGE = join(BUILT, 'main/print-bridge.cjs');

export const dataFolder = (): string => app.getPath('userData');
export const storePath = (): string => join(dataFolder(), 'mail.db');
export const crashLogPath = (): string => join(dataFolder(), 'crash-reports.jsonl');
