/*
 * Checks the update code against notices signed with the test key, mostly over real requests to a
 * loopback server. The first test hands notices straight to the verifier; the next two give each
 * kind of answer a path of its own and compare the outcome or error code. The last one replaces
 * setTimeout, so that limits of 30 and 60 seconds pass at once while the network keeps running in
 * real time.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import type { RequestListener } from 'node:http';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { loopbackServer } from './test-support/loopback-server.ts';
import { installer, notice, publicKey } from './test-support/release.ts';
import { checkForUpdate, downloadUpdate, verifyManifest, verifyPayload } from './updates.ts';

const refusal = (code: string) => ({ name: 'UpdateVerificationError', code });

test('a notice is believed only with its signature, and only while it is newer', () => {
  // The extra member is unknown to the code and not plain ASCII: it must survive the check and be
  // signed over the same UTF-8 bytes.
  const whole = notice({ notes: 'Grüße' });
  assert.deepEqual(verifyManifest(JSON.parse(JSON.stringify(whole)), publicKey, '1.9.9'), whole);

  const other = generateKeyPairSync('ed25519').publicKey.export({ type: 'spki', format: 'pem' }).toString();
  // An empty object is a record without a signature, hence BAD_SIGNATURE, while null is not a
  // record at all. The last two are properly signed, so they get as far as the check of the
  // members.
  const refused: [notice: unknown, key: string, code: string][] = [
    [{ ...whole, url: 'https://evil.net' }, publicKey, 'BAD_SIGNATURE'],
    [{ ...whole, added: 1 }, publicKey, 'BAD_SIGNATURE'],
    [whole, other, 'BAD_SIGNATURE'],
    [whole, '', 'BAD_SIGNATURE'],
    [{}, publicKey, 'BAD_SIGNATURE'],
    [null, publicKey, 'BAD_NOTICE'],
    [notice({ size: '12' }), publicKey, 'BAD_NOTICE'],
    [notice({ version: 'newest' }), publicKey, 'BAD_NOTICE'],
  ];
  for (const [given, key, code] of refused) assert.throws(() => verifyManifest(given, key, '1.0'), refusal(code));

  // Missing parts count as 0, so 1.2.0 equals 1.2 and is not newer. Parts compare as numbers, so
  // rc.10 comes after rc.9.
  const versions: [offered: string, running: string, newer: boolean][] = [
    ['1.10.0', '1.9.9', true],
    ['1.9.9', '1.10.0', false],
    ['1.2.0', '1.2', false],
    ['1.2.0.1', '1.2', true],
    ['2.0.0-rc.1', '2.0.0', false],
    ['2.0.0', '2.0.0-rc.1', true],
    ['2.0.0-rc.10', '2.0.0-rc.9', true],
    ['2.0.0-rc.1', '1.9.0', true],
  ];
  for (const [version, running, newer] of versions) {
    const ask = () => verifyManifest(notice({ version }), publicKey, running);
    if (newer) assert.equal(ask().version, version);
    else assert.throws(ask, refusal('NOT_NEWER'), `${version} over ${running}`);
  }
});

test('a check tells nothing new, nothing published, a refused notice and trouble apart', async (t) => {
  const answers: Record<string, RequestListener> = {
    '/new': (_, response) => response.end(JSON.stringify(notice())),
    '/old': (_, response) => response.end(JSON.stringify(notice({ version: '1.0.0' }))),
    '/windows': (_, response) => response.end(JSON.stringify(notice({ platform: 'win32' }))),
    '/portal': (_, response) => response.end('<html>Sign in to this network</html>'),
    '/endless': (_, response) => response.end(Buffer.alloc(1 << 20, ' ')),
    '/gone': (_, response) => response.writeHead(410).end(),
    '/broken': (_, response) => response.writeHead(503).end(),
    '/cut': (_, response) => response.destroy(),
    '/moved': (_, response) => response.writeHead(302, { location: '/new' }).end(),
    '/unsafe': (_, response) => response.writeHead(302, { location: 'http://example.org/' }).end(),
    '/circle': (_, response) => response.writeHead(302, { location: '/circle' }).end(),
  };
  // A path without an entry gets no answer, and the check would then wait for its time limit.
  const site = await loopbackServer(t, (request, response) => answers[request.url ?? '']?.(request, response));
  const check = (path: string) =>
    checkForUpdate({ manifestUrl: site + path, publicKey, currentVersion: '1.9.0', platform: 'linux' });

  // Ed25519 signatures are deterministic, so a second notice() equals the one that was served.
  assert.deepEqual(await check('/new'), { available: true, manifest: notice() });
  assert.deepEqual(await check('/moved'), { available: true, manifest: notice() });
  assert.deepEqual(await check('/old'), { available: false, manifest: null });
  await assert.rejects(check('/windows'), refusal('WRONG_PLATFORM'));
  await assert.rejects(check('/portal'), refusal('BAD_NOTICE'));
  // The body has 1,048,576 bytes against a limit of 65,536, so the download is given up part way.
  await assert.rejects(check('/endless'), refusal('BAD_NOTICE'));
  await assert.rejects(check('/gone'), { name: 'Error', code: 'NO_RELEASE' });
  await assert.rejects(check('/broken'), { name: 'Error', code: 'HTTP_503' });
  await assert.rejects(check('/unsafe'), { code: 'UNSAFE_ADDRESS' });
  // The first request and five redirects are sent, then the code gives up.
  await assert.rejects(check('/circle'), { code: 'TOO_MANY_REDIRECTS' });
  await assert.rejects(check('/cut'), { name: 'Error', code: 'UND_ERR_SOCKET' });
});

test('an installer is taken only when it is byte for byte the announced one', async (t) => {
  // The real installer has 13 bytes. "/other" has as many but another digest, "/short" has 12, and
  // "/long" has 26 and fails while it is still being downloaded.
  const bodies: Record<string, Buffer> = {
    '/setup': installer,
    '/other': Buffer.from('the Installer'),
    '/short': installer.subarray(1),
    '/long': Buffer.concat([installer, installer]),
  };
  const site = await loopbackServer(t, (request, response) => response.end(bodies[request.url ?? '']));
  const fetched = (path: string) => downloadUpdate(notice({ url: site + path }));
  assert.deepEqual(await fetched('/setup'), installer);
  for (const path of ['/other', '/short', '/long']) await assert.rejects(fetched(path), refusal('BAD_PAYLOAD'));
  assert.throws(() => verifyPayload(installer.subarray(1), notice()), refusal('BAD_PAYLOAD'));
});

test('a notice has 30 s in all, an installer 60 s for each piece', async (t) => {
  // Both are replaced while the test runs: `send` by the server for the request it has just
  // received, `asked` by started().
  let send = (_: string) => {};
  let asked = () => {};
  const site = await loopbackServer(t, (_, response) => {
    send = (piece) => response.write(piece);
    asked();
  });
  // Call it in the same turn that starts the request. Later, the server may already have called
  // the previous `asked`, and this promise would never settle.
  const started = () =>
    new Promise<void>((resolve) => {
      asked = resolve;
    });
  // The clock that the code reads stands still; the piece itself needs a moment to arrive.
  const arrived = async () => {
    // performance.now() is not mocked, so this waits 400 real milliseconds and lets the event loop
    // turn meanwhile.
    for (const start = performance.now(); performance.now() < start + 400; ) await nextTurn();
  };
  t.mock.timers.enable({ apis: ['setTimeout'] });

  const check = checkForUpdate({ manifestUrl: site, publicKey, currentVersion: '1', platform: 'linux' });
  // Attached before the clock moves, so that the rejection never goes unhandled.
  const checkFails = assert.rejects(check, { code: 'TIMED_OUT' });
  await started();
  send('{');
  await arrived();
  // The piece that arrived does not extend the limit of a notice: 30 s after the start it is over.
  t.mock.timers.tick(30_000);
  await checkFails;

  const fetching = downloadUpdate(notice({ url: site }));
  const fetchFails = assert.rejects(fetching, { code: 'TIMED_OUT' });
  await started();
  t.mock.timers.tick(59_000);
  send('the');
  await arrived();
  // By now 118 s have passed since the start but only 59 s since the piece, so the download must
  // still be waiting. One more second makes 60.
  t.mock.timers.tick(59_000);
  await arrived();
  assert.equal(await Promise.race([fetching, arrived().then(() => 'still waiting')]), 'still waiting');
  t.mock.timers.tick(1000);
  await fetchFails;
});
