import { messageOf, Refusal } from '@veltrane/desktop-core';

// A calendar has no signature. What is refused here is all that stands between a moved link and any host there is.

/** Ten thousand events and more. */
export const MAX_FEED_BYTES = 8 * 1024 * 1024;
/** How long a server may send nothing. */
const IDLE_MS = 20_000;
/** A server that sends a byte now and then would otherwise be listened to for days. */
const LEAST_BYTES_A_SECOND = 4096;
const IDLE_WINDOWS_OF_SLACK = 10;
const MAX_REDIRECTS = 3;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/** Its code says what happened: a page has words of its own for it. The message is for the log, or for whoever subscribes. */
export class FeedFetchError extends Refusal {
  override name = 'FeedFetchError';
}

/** What is read of an answer. */
interface FeedResponse {
  status: number;
  ok: boolean;
  headers: { get(name: string): string | null };
  body: AsyncIterable<Uint8Array> | null;
}

interface FeedRequest {
  method: 'GET';
  redirect: 'manual';
  credentials: 'omit';
  referrerPolicy: 'no-referrer';
  signal: AbortSignal;
}

export type FetchImpl = (address: string, request: FeedRequest) => Promise<FeedResponse>;

export interface FetchOptions {
  fetchImpl?: FetchImpl | undefined;
  idleMs?: number | undefined;
}

export interface FetchedText {
  text: string;
  bytes: number;
  redirects: number;
}

/** The https address behind what a person pasted. */
export function normaliseFeedUrl(pasted: string): { url: string; rewritten: boolean } {
  const typed = pasted.trim();
  if (typed === '') throw new FeedFetchError('BAD_URL', 'There is no address here to subscribe to.');
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(typed)?.[1]?.toLowerCase();
  const rewritten = scheme === 'webcal' || scheme === 'webcals';
  const url = URL.parse(rewritten ? typed.replace(/^\w+:/, 'https:') : typed);
  if (!url) {
    const hint = 'A calendar link starts with https:// or webcal://.';
    throw new FeedFetchError('BAD_URL', `That is not a web address: ${typed}. ${hint}`);
  }
  if (url.protocol !== 'https:') {
    const message = `This app will only fetch a calendar over https, and that link is ${scheme ?? 'not a web address'}.`;
    throw new FeedFetchError('INSECURE_URL', message);
  }
  if (url.username !== '' || url.password !== '') {
    throw new FeedFetchError(
      'URL_CREDENTIALS',
      'That link carries a username and password inside it. This app will not send those; ask whoever published the calendar for a link with a secret in the path instead.',
    );
  }
  return { url: url.href, rewritten };
}

/** Nothing of the person goes along, and nobody is asked but the site that the address names. */
export async function fetchIcs(address: string, options: FetchOptions = {}): Promise<FetchedText> {
  const { url } = normaliseFeedUrl(address);
  const { origin } = new URL(url);
  let current = url;
  for (let redirects = 0; ; redirects += 1) {
    const answer = await once(current, options);
    if (answer.kind === 'body')
      return { text: new TextDecoder().decode(answer.body), bytes: answer.body.length, redirects };
    const next = URL.parse(answer.location, current);
    if (!next) {
      const message = `the server redirected to something that is not an address: ${answer.location}`;
      throw new FeedFetchError('BAD_REDIRECT', message);
    }
    // Always held against the first address: a chain of hops could else drift away one step at a time.
    if (next.origin !== origin) {
      throw new FeedFetchError(
        'CROSS_ORIGIN_REDIRECT',
        `that calendar redirects to another site (${next.origin}), which this app will not follow. If the calendar really has moved, subscribe to the new address instead.`,
      );
    }
    if (redirects === MAX_REDIRECTS) {
      const message = `that address keeps redirecting (more than ${MAX_REDIRECTS} times).`;
      throw new FeedFetchError('TOO_MANY_REDIRECTS', message);
    }
    current = next.href;
  }
}

type Answered = { kind: 'body'; body: Uint8Array } | { kind: 'redirect'; location: string };

async function once(
  url: string,
  { fetchImpl = fetch as FetchImpl, idleMs = IDLE_MS }: FetchOptions,
): Promise<Answered> {
  const request = new AbortController();
  const stop = (why: string) => request.abort(new Error(why));
  const began = Date.now();
  const idle = setTimeout(() => stop('the server went silent'), idleMs);
  try {
    const { status, ok, headers, body } = await fetchImpl(url, {
      method: 'GET',
      redirect: 'manual',
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      signal: request.signal,
    }).catch((failure) => {
      throw new FeedFetchError('NETWORK', `could not reach it: ${reasonOf(failure)}`);
    });
    idle.refresh();
    if (REDIRECTS.has(status)) {
      const location = headers.get('location');
      if (location) return { kind: 'redirect', location };
      throw new FeedFetchError('BAD_REDIRECT', `the server answered ${status} but did not say where to go`);
    }
    if (!ok) throw new FeedFetchError('BAD_STATUS', `the server answered ${status}`);
    const declared = Number(headers.get('content-length'));
    if (declared > MAX_FEED_BYTES) {
      const message = `that calendar says it is ${declared} bytes, over the ${MAX_FEED_BYTES} limit`;
      throw new FeedFetchError('TOO_LARGE', message);
    }
    const read = await readBody(body, (total) => {
      idle.refresh();
      const allowed = IDLE_WINDOWS_OF_SLACK * idleMs + (total * 1000) / LEAST_BYTES_A_SECOND;
      if (Date.now() - began > allowed) stop('the server is too slow');
    });
    return { kind: 'body', body: read };
  } finally {
    clearTimeout(idle);
    // Nobody reads on: after a refusal nothing more shall arrive.
    stop('done');
  }
}

async function readBody(body: FeedResponse['body'], onProgress: (total: number) => void): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for await (const chunk of body ?? []) {
      if (chunk.length === 0) continue;
      total += chunk.length;
      if (total > MAX_FEED_BYTES) {
        const message = `that calendar is larger than ${MAX_FEED_BYTES} bytes (stopped at ${total})`;
        throw new FeedFetchError('TOO_LARGE', message);
      }
      chunks.push(chunk);
      onProgress(total);
    }
  } catch (failure) {
    if (failure instanceof FeedFetchError) throw failure;
    throw new FeedFetchError('NETWORK', `the transfer stopped: ${reasonOf(failure)}`);
  }
  return Buffer.concat(chunks);
}

/** The platform's own words are "fetch failed"; what happened stands behind them. */
const reasonOf = (failure: unknown): string =>
  messageOf(failure instanceof Error && failure.cause ? failure.cause : failure);
