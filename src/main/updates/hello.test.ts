/*
 * Sends hellos from a real Hello to a local HTTP server that records the id in each body, then
 * compares those ids with the one kept in install.json.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import { Hello } from './hello.ts';

test('every hello of one copy carries the same id, until the person switches it off', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'veltrane-hello-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const ids: string[] = [];
  const website = createServer(async (request, response) => {
    ids.push(JSON.parse(String((await request.toArray()).join(''))).id);
    response.end();
  }).listen(0, '127.0.0.1');
  t.after(() => website.close());
  await once(website, 'listening');
  const endpoint = `http://127.0.0.1:${(website.address() as AddressInfo).port}/`;
  let isOff = false;
  const hello = new Hello({ dir, version: '1.0.0', endpoint, isOff: () => isOff });

  // Cut-off JSON cannot be parsed, so the first send makes a new id and writes it over this file;
  // the second reads it back.
  writeFileSync(join(dir, 'install.json'), '{"install_id": "cut off');
  assert.deepEqual(await hello.send(), { sent: true });
  assert.deepEqual(await hello.send(), { sent: true });
  isOff = true;
  assert.deepEqual(await hello.send(), { sent: false, reason: 'disabled' });

  const kept = JSON.parse(readFileSync(join(dir, 'install.json'), 'utf8')).install_id;
  // Two ids for three calls: the disabled one returned before any request.
  assert.deepEqual(ids, [kept, kept]);
});
