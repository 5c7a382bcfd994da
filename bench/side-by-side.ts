import { fork } from 'node:child_process';
import { once } from 'node:events';
import { availableParallelism, loadavg } from 'node:os';
import { join } from 'node:path';

// Each thing that people wait for, beside the least that it could take: the bare library, index or window. Every part
// runs in a process of its own, so that none inherits the memory of another.

for (const part of ['fetching', 'storing', 'held-mail', 'starting']) {
  const [load] = loadavg();
  console.log(`\n${part} (load ${load?.toFixed(1)} on ${availableParallelism()} processors)`);
  await once(fork(join(import.meta.dirname, 'beside', `${part}.ts`)), 'exit');
}
