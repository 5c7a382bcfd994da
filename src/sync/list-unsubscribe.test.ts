/*
 * Follows an unsubscribe offer from a message's header lines to the one-click request. Reading the
 * header and judging an address are tested as plain functions. The request itself runs through
 * `postOneClick` against the names and answers given to `internet`, which also lets the test count
 * connections. The last test passes its own `fetch` instead, so that no answer ever comes.
 */
import assert from 'node:assert/strict';
import { text } from 'node:stream/consumers';
import { before, test } from 'node:test';
import { trustTestServers } from '../../test/support/certificate.ts';
import { internet } from '../../test/support/internet.ts';
import { type OneClickOptions, postOneClick, safeTarget, unsubscribeOf } from './list-unsubscribe.ts';

// `postOneClick` speaks HTTPS, where certificates are checked, so the trust must stand before the
// first request.
before(trustTestServers);

const message = (...lines: string[]) => ({
  headerLines: lines.map((line) => ({ key: line.slice(0, line.indexOf(':')).toLowerCase(), line })),
});

test('the ways out of a list are read from the header lines, however the sender wrote them', () => {
  const both = { mailto: 'mailto:out@b.c', https: 'https://b.c/out', host: 'b.c' };
  const offered = 'List-Unsubscribe: <mailto:out@b.c>,\r\n\t<https://b.c/out>, <https://b.c/second>';
  // Only the first header of a name is read, so an empty one hides the full one after it. The
  // one-click value must match as a whole: capitals and spaces around the equals sign do not
  // matter, but `; now` spoils it.
  const cases: [lines: string[], ways: unknown][] = [
    [[offered], { ...both, oneClick: false }],
    [['LIST-UNSUBSCRIBE: mailto:out@b.c, https://b.c/out'], { ...both, oneClick: false }],
    [[offered, 'List-Unsubscribe-Post: list-unsubscribe = one-click '], { ...both, oneClick: true }],
    [[offered, 'List-Unsubscribe-Post: List-Unsubscribe=One-Click; now'], { ...both, oneClick: false }],
    [['List-Unsubscribe: <http://b.c/out>'], null],
    [['List-Unsubscribe:', offered], null],
    // Read at once, however long.
    [[`List-Unsubscribe: ${'<'.repeat(1_000_000)}`], null],
    [
      ['List-Unsubscribe: <https://bücher.example/>'],
      { mailto: null, https: 'https://bücher.example/', oneClick: false, host: 'xn--bcher-kva.example' },
    ],
  ];
  for (const [lines, ways] of cases) assert.deepEqual(unsubscribeOf(message(...lines)), ways, lines.join());
});

test("no stranger's header makes the computer call itself or its own network", () => {
  const unsafe = `http://b.c https://me@b.c https://:x@b.c https://localhost https://localhost. https://a.localhost
    https://printer.local https://printer.local. https://router https://127.0.0.1 https://2130706433 https://0x7f.1
    https://10.0.0.1 https://172.16.0.1 https://172.31.255.255 https://192.168.1.1 https://192.168.1.1.
    https://169.254.1.1 https://100.64.0.1 https://0.0.0.0 https://[::] https://[::1] https://[fd00::1] https://[fe80::1]
    https://[::ffff:8.8.8.8] nonsense`;
  for (const address of unsafe.split(/\s+/)) assert.equal(safeTarget(address), null, address);
  for (const host of ['b.c', '172.15.0.1', '172.32.0.1', '100.63.0.1', '[2606:4700::1]']) {
    assert.equal(safeTarget(`https://${host}/x`), `https://${host}/x`);
  }
});

test('one click sends what the standard says and nothing else, and follows nobody further', async (t) => {
  const sent: unknown[] = [];
  // The second name leads to one address outside and one inside; the inside one is enough to
  // refuse it.
  const names = { 'b.c': ['192.0.2.1'], 'inside.example': ['192.0.2.1', '192.168.1.1'] };
  const connected = await internet(t, names, async (asked, response) => {
    const { method, url, headers } = asked;
    sent.push([method, url, await text(asked), headers]);
    // The path picks the status, so `/302` answers with a redirect. Had it been followed, `sent`
    // would hold a fourth entry.
    response.writeHead(Number(url?.slice(1)), { Location: 'https://b.c/further' }).end();
  });
  const post = (path: string) => postOneClick(`https://B.c/${path}`);
  assert.deepEqual(
    [await post('204'), await post('302'), await post('404')],
    [
      { ok: true, status: 204 },
      { ok: true, status: 302 },
      { ok: false, status: 404 },
    ],
  );
  assert.equal(sent.length, 3);
  // The body counts 16 + 1 + 9 = 26 bytes. The headers are compared as a whole, so one more, such
  // as a user agent, would fail the test.
  const form = { 'content-type': 'application/x-www-form-urlencoded', 'content-length': '26' };
  const said = { ...form, host: 'b.c', connection: 'close' };
  assert.deepEqual(sent[0], ['POST', '/204', 'List-Unsubscribe=One-Click', said]);

  const unsafe = { ok: false, status: 0, why: 'unsafe' };
  assert.deepEqual(
    [await postOneClick('https://10.0.0.1/'), await postOneClick('https://inside.example/')],
    [unsafe, unsafe],
  );
  // Still the three from before: neither refused address got as far as a connection.
  assert.equal(connected.length, 3);
});

test('a list whose server is silent is given up in time', async () => {
  const silent: NonNullable<OneClickOptions['fetch']> = (_target, { signal }) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(new Error('too late'))));
  // The timer behind `AbortSignal.timeout` does not keep the process alive, and nothing else is
  // pending here. Without this one the event loop could run empty before the 5 ms are over, with
  // the promise still open.
  const kept = setTimeout(() => {}, 5_000);
  assert.equal((await postOneClick('https://b.c/', { fetch: silent, timeoutMs: 5 })).why, 'network');
  clearTimeout(kept);
});
