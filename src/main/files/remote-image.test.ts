import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { before, test } from 'node:test';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { internet } from '../../../test/support/internet.ts';
import { fetchImage, MAX_BYTES } from './remote-image.ts';

before(trustTestServers);

const NAMES: Record<string, string[]> = {
  'pictures.example': ['192.0.2.1'],
  'inside.example': ['192.0.2.1', '10.0.0.5'],
};

test('a picture comes as a data address, and the request says nothing about the person', async (t) => {
  const asked: IncomingMessage[] = [];
  const connected = await internet(t, NAMES, (request, response) => {
    asked.push(request);
    response.writeHead(200, { 'Content-Type': 'IMAGE/PNG; a=b', 'Set-Cookie': 'who=you' }).end('picture');
  });
  const picture = { dataUri: 'data:image/png;base64,cGljdHVyZQ==', bytes: 7, type: 'image/png' };
  assert.deepEqual(await fetchImage('https://me:secret@pictures.example/a?b#c'), picture);
  assert.deepEqual(await fetchImage('https://pictures.example/a?b'), picture);
  assert.deepEqual(connected, ['192.0.2.1', '192.0.2.1']);
  for (const { url, headers } of asked) {
    assert.equal(url, '/a?b');
    const { host, connection, ...said } = headers;
    assert.deepEqual(said, { accept: 'image/*', 'user-agent': 'VeltraneEmail', 'accept-language': 'en' });
  }
});

const PRIVATE = 'That image points at a private address, so it was not loaded.';
const TYPE = 'That file is not an image type we display.';

test('what could reach inside, or is no picture, is refused with its reason', async (t) => {
  let requests = 0;
  const connected = await internet(t, NAMES, ({ url = '' }, response) => {
    requests++;
    const [, kind, rest = ''] = /^\/([a-z]+)\/?(.*)/.exec(url) ?? [];
    const steps = Number(rest);
    if (kind === 'hop') response.writeHead(302, { Location: steps > 1 ? `/hop/${steps - 1}` : '/size/1' }).end();
    else if (kind === 'to') response.writeHead(302, { Location: decodeURIComponent(rest) }).write('never ends');
    else if (kind === 'status') response.writeHead(steps).end();
    else if (kind === 'type') response.writeHead(200, { 'Content-Type': rest }).end('<svg/>');
    else if (kind === 'broken')
      response.writeHead(200, { 'Content-Type': 'image/png' }).write('a', () => response.destroy());
    else response.writeHead(200, { 'Content-Type': 'image/png' }).end(Buffer.alloc(steps));
  });
  const here = (path: string) => `https://pictures.example/${path}`;
  const cases: [address: string, expected: string | number, requests: number][] = [
    ['no address', 'That image address is not a valid one.', 0],
    ['http://pictures.example/', 'Only secure (https) images can be loaded.', 0],
    ['https://[::ffff:10.0.0.1]/', PRIVATE, 0],
    ['https://2130706433/', PRIVATE, 0],
    ['https://intranet/', PRIVATE, 0],
    ['https://inside.example/', PRIVATE, 0],
    [here(`to/${encodeURIComponent('https://169.254.169.254/')}`), PRIVATE, 1],
    [here(`to/${encodeURIComponent('https://inside.example/')}`), PRIVATE, 1],
    [here(`to/${encodeURIComponent('https://[')}`), 'That image redirected somewhere we could not read.', 1],
    [here('hop/3'), 1, 4],
    [here('hop/4'), 'That image redirected too many times.', 4],
    [here('status/301'), "The sender's server did not send that image (301).", 1],
    [here('status/204'), "The sender's server did not send that image (204).", 1],
    [here('type/image/svg+xml'), TYPE, 1],
    [here('broken'), 'That image could not be downloaded.', 1],
    [here(`size/${MAX_BYTES}`), MAX_BYTES, 1],
    [here(`size/${MAX_BYTES + 1}`), 'That image is too large to display.', 1],
  ];
  for (const [address, expected, made] of cases) {
    requests = 0;
    connected.length = 0;
    const outcome = await fetchImage(address).then(
      ({ bytes }) => bytes,
      (failure: Error) => failure.message,
    );
    assert.deepEqual([address, outcome, requests, connected.length], [address, expected, made, made]);
  }
});
