import type { Group } from '../src/main/check/tools.ts';

// Runs the check of the real window with only the groups that are named, by the names of their functions. Before them
// come the first run, the sample mail, and the groups that they say they go on from.

const wanted = process.argv.splice(2);
// The program reads its switches while it is loaded.
process.argv.push('--ui-smoke');
const { firstPass } = await import('../src/main/check/first/index.ts');
const { secondPass } = await import('../src/main/check/second/index.ts');

const all = [...firstPass, ...secondPass];
const chosen = wanted.map((name) => all.find((group) => group.name === name));
if (chosen.length === 0 || chosen.includes(undefined)) {
  console.error(`Name the groups to run: ${all.map(({ name }) => name).join(' ')}`);
  process.exit(2);
}

const run = new Set(firstPass.slice(0, 2));
const include = (group: Group | undefined): void => {
  group?.after?.forEach(include);
  if (group) run.add(group);
};
chosen.forEach(include);
for (const pass of [firstPass, secondPass] as Group[][]) {
  pass.splice(0, pass.length, ...pass.filter((group) => run.has(group)));
}
await import('../src/main/entry.ts');
