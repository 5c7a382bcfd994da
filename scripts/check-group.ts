import type { Group } from '../src/main/check/tools.ts';

// Runs the check of the real window with only the groups that are named, by the names of their functions. Before them
// come the first run, the sample mail, and the groups that they say they go on from.

const wanted = process.argv.splice(2);
// The program reads its switches while it is loaded.
process.argv.push('--ui-smoke');
const { groups } = await import('../src/main/check/groups/index.ts');
const all = groups as Group[];

const chosen = wanted.map((name) => all.find((group) => group.name === name));
if (chosen.length === 0 || chosen.includes(undefined)) {
  console.error(`Name the groups to run: ${all.map(({ name }) => name).join(' ')}`);
  process.exit(2);
}

const run = new Set(all.slice(0, 2));
const include = (group: Group | undefined): void => {
  group?.after?.forEach(include);
  if (group) run.add(group);
};
chosen.forEach(include);
all.splice(0, all.length, ...all.filter((group) => run.has(group)));
await import('../src/main/entry.ts');
