import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { IpcMainInvokeEvent } from '../../shell/index.ts';
import { safely } from './handlers.ts';

test('an answer travels in an envelope, a failure as one sentence without its stack', async () => {
  const asked = {} as IpcMainInvokeEvent;
  const failing = (failure: unknown) =>
    safely(() => {
      throw failure;
    })(asked);
  const coded = Object.assign(new Error('No such folder.'), { code: 'NO_FOLDER', detail: 0, password: 'secret' });
  const unknown = { ok: false, code: 'ERROR', message: 'Something went wrong.' };

  assert.deepEqual(await safely(async (_event, name) => `hello ${name}`)(asked, 'you'), {
    ok: true,
    data: 'hello you',
  });
  assert.deepEqual(await failing(coded), { ok: false, code: 'NO_FOLDER', message: 'No such folder.', detail: 0 });
  assert.deepEqual(await failing(new Error('Odd.')), { ok: false, code: 'ERROR', message: 'Odd.' });
  assert.deepEqual(await failing(Object.assign(new Error(''), { detail: null })), unknown);
  assert.deepEqual(await failing('a text'), unknown);
  assert.deepEqual(await failing(undefined), unknown);
});
