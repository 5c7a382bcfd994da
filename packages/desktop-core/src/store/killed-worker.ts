import { writeSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { Store } from './index.ts';
import { owed } from './long-work.ts';

/** Started by the test of long work: lets the store go on with what it owes, and says when a portion was done. */
const store = new Store(process.argv[2] ?? '');
/** Changes with every write, here and by the store's own thread. */
const version = () =>
  `${store.sql('SELECT total_changes()').pluck().get()} ${store.db.pragma('data_version', { simple: true })}`;
let seen = version();
while (owed(store).length > 0) {
  await pause(1);
  if (version() !== seen) writeSync(1, 'a portion\n');
  seen = version();
}
store.close();
