import { writeSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { Store } from './index.ts';
import { owed } from './long-work.ts';

/** Started by the test of long work: goes on with what is owed until it is killed or nothing is left. */
const store = new Store(process.argv[2] ?? '');
writeSync(1, 'working\n');
while (owed(store).length > 0) await pause(1);
store.close();
