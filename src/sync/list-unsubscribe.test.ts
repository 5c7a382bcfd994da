import assert from 'node:assert/strict';
import { test } from 'node:test';
import { postOneClick, safeTarget, unsubscribeOf } from './list-unsubscribe.ts';

const message = (...lines: string[]) => ({
  headerLines: lines.map((line) => ({ key: line.slice(0, line.indexOf(':')).toLowerCase(), line })),
});

test('the ways out of a list are read from the header lines, however the sender wrote them', () => {
  const both = { mailto: 'mailto:out@b.c', https: 'https://b.c/out', host: 'b.c' };
  const offered = 'List-Unsubscribe: <mailto:out@b.c>,\r\n\t<https://b.c/out>, <https://b.c/second>';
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

test('one click sends what the standard says and nothing else, and follows nobody further', async () => {
  const sent: unknown[] = [];
  const answering = (status: number) => async (target: unknown, init: RequestInit | undefined) => {
    sent.push([target, init?.method, init?.body, init?.redirect]);
    return new Response(null, { status });
  };
  const post = (status: number) => postOneClick('https://B.c/out', { fetch: answering(status) });
  assert.deepEqual(
    [await post(204), await post(302), await post(404)],
    [
      { ok: true, status: 204 },
      { ok: true, status: 302 },
      { ok: false, status: 404 },
    ],
  );
  assert.deepEqual(sent[0], ['https://b.c/out', 'POST', 'List-Unsubscribe=One-Click', 'manual']);

  assert.deepEqual(await postOneClick('https://10.0.0.1/', { fetch: answering(200) }), {
    ok: false,
    status: 0,
    why: 'unsafe',
  });
  assert.equal(sent.length, 3);
  const silent: typeof fetch = (_target, init) =>
    new Promise((_, reject) => init?.signal?.addEventListener('abort', () => reject(new Error('too late'))));
  const kept = setTimeout(() => {}, 5_000);
  assert.equal((await postOneClick('https://b.c/', { fetch: silent, timeoutMs: 5 })).why, 'network');
  clearTimeout(kept);
});
