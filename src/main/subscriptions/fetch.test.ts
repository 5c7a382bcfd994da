import assert from 'node:assert/strict';
import { once } from 'node:events';
import { before, test } from 'node:test';
import { trustTestServers } from '../../../test/support/certificate.ts';
import { PublishedCalendar } from '../../../test/support/published-calendar.ts';
import { type FetchImpl, fetchIcs, MAX_FEED_BYTES, normaliseFeedUrl } from './fetch.ts';

before(trustTestServers);

test('an address is fetched over https and without a password, or refused', () => {
  assert.deepEqual(normaliseFeedUrl(' WEBCALS://Example.org:443/a.ics '), {
    url: 'https://example.org/a.ics',
    rewritten: true,
  });
  const refused: [typed: string, code: string, message: RegExp][] = [
    ['  ', 'BAD_URL', /no address/],
    ['example.org/a.ics', 'BAD_URL', /^That is not a web address: example\.org/],
    ['http://example.org/a.ics', 'INSECURE_URL', /that link is http\.$/],
    ['webcal://ann:secret@example.org/a.ics', 'URL_CREDENTIALS', /password/],
  ];
  for (const [typed, code, message] of refused) assert.throws(() => normaliseFeedUrl(typed), { code, message }, typed);
});

test('a link is followed within its own site and not for ever, and nothing about the person goes with it', async () => {
  await using calendar = await PublishedCalendar.start();
  const cases: [location: string, code: string, requests: number][] = [
    ['again.ics', 'TOO_MANY_REDIRECTS', 4],
    ['https://localhost:1/', 'CROSS_ORIGIN_REDIRECT', 1],
    [`http://${calendar.host}/`, 'CROSS_ORIGIN_REDIRECT', 1],
    ['https://', 'BAD_REDIRECT', 1],
    ['', 'BAD_REDIRECT', 1],
  ];
  for (const [location, code, requests] of cases) {
    calendar.answer = { status: 302, location };
    calendar.asked.length = 0;
    await assert.rejects(fetchIcs(calendar.address), { code }, location);
    assert.equal(calendar.asked.length, requests, location);
  }
  const { cookie, referer, authorization } = calendar.asked[0]?.headers ?? {};
  assert.deepEqual([cookie, referer, authorization], [undefined, undefined, undefined]);
  await assert.rejects(fetchIcs('https://localhost:1/'), {
    code: 'NETWORK',
    message: /: bad port$/,
  });
});

test('a file is read up to the limit, and not from a server that crawls or goes silent', async (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const answering =
    (body: (signal: AbortSignal) => AsyncIterable<Uint8Array>): FetchImpl =>
    async (_address, { signal }) => ({ status: 200, ok: true, headers: new Headers(), body: body(signal) });
  /** Sends these bytes over and over, each time after so long. */
  const sending = (chunk: Uint8Array, times: number, every = 0) =>
    answering(async function* (signal) {
      for (let sent = 0; sent < times; sent += 1) {
        t.mock.timers.tick(every);
        yield chunk;
        signal.throwIfAborted();
      }
    });
  const silent = answering(async function* (signal) {
    await once(signal, 'abort');
    signal.throwIfAborted();
    yield new Uint8Array(1);
  });
  const fetched = (fetchImpl: FetchImpl, idleMs?: number) => fetchIcs('https://example.org', { fetchImpl, idleMs });
  const MiB = new Uint8Array(1024 * 1024);

  assert.equal((await fetched(sending(MiB, 8))).bytes, MAX_FEED_BYTES);
  await assert.rejects(fetched(sending(MiB, 9)), { code: 'TOO_LARGE' });
  await assert.rejects(fetched(sending(new Uint8Array(1), 1000, 19_000)), { code: 'NETWORK', message: /too slow/ });
  await assert.rejects(fetched(silent, 5), { code: 'NETWORK', message: /went silent/ });
});
