import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inspect } from 'node:util';
import { shell } from '../../shell/index.ts';
import { openExternally } from './open-externally.ts';

test('a link that no program opens is told of without its address', async (t) => {
  const logs = (['log', 'error'] as const).map((name) => t.mock.method(console, name, () => {}).mock);
  t.mock.method(shell, 'openExternal', async (url: string) => {
    throw Object.assign(new Error('spawn xdg-open ENOENT'), { spawnargs: [url] });
  });
  assert.ok(openExternally('https://a.example/reset?key=k3y'));
  await nextTurn();
  const said = inspect(
    logs.flatMap(({ calls }) => calls.map((call) => call.arguments)),
    { depth: 9 },
  );
  assert.match(said, /ENOENT/);
  assert.doesNotMatch(said, /k3y/);
});
