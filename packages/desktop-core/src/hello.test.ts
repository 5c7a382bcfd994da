/*
 * Runs hello against a loopback server whose path picks the answer: success, a redirect or
 * silence. The server notes each request, so the list shows what was really sent.
 */
import assert from 'node:assert/strict';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { hello, isInstallId, newInstallId } from './hello.ts';
import { loopbackServer } from './test-support/loopback-server.ts';

const said = { app: 'email', version: '1.2', platform: 'linux', osRelease: '6.1' };

test('the hello is one request with five members, and every trouble is an answer', async (t) => {
  const requests: string[] = [];
  let asked = () => {};
  const silent = new Promise<void>((resolve) => {
    asked = resolve;
  });
  const site = await loopbackServer(t, async (request, response) => {
    requests.push(`${request.method} ${request.url} ${await text(request)}`);
    // Nothing ends this response, so the request stays open until hello aborts it.
    if (request.url === '/silent') return asked();
    response.writeHead(request.url === '/moved' ? 302 : 200, { location: '/' }).end();
  });
  const installId = newInstallId();
  assert.ok(isInstallId(installId));
  assert.ok(!isInstallId(installId.slice(1)) && !isInstallId(null));

  assert.deepEqual(await hello({ ...said, installId, endpoint: `${site}/` }), { sent: true });
  const body = JSON.stringify({ id: installId, app: 'email', version: '1.2', platform: 'linux', os: '6.1' });
  assert.deepEqual(requests, [`POST / ${body}`]);
  assert.deepEqual(await hello({ ...said, installId, endpoint: `${site}/moved` }), {
    sent: false,
    reason: 'status-302',
  });
  // A followed redirect would have asked for "/" again and made three.
  assert.equal(requests.length, 2);
  assert.deepEqual(await hello({ ...said, installId, endpoint: 'nowhere' }), { sent: false, reason: 'unreachable' });

  // The mocked clock must be in place before hello sets its timer.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answer = hello({ ...said, installId, endpoint: `${site}/silent` });
  // The clock moves only once the request has arrived, so the limit of 10,000 ms cuts off a wait
  // for the answer.
  await silent;
  t.mock.timers.tick(10_000);
  assert.deepEqual(await answer, { sent: false, reason: 'timed-out' });
});
