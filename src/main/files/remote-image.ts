import type { IncomingMessage } from 'node:http';
import https from 'node:https';
import { allowedHost, lookupOutside, PrivateAddress } from '@veltrane/desktop-core';

export const MAX_BYTES = 5 * 1024 * 1024;
/** How long a server may stay silent. */
const TIMEOUT_MS = 10_000;
const MAX_REDIRECTS = 3;

/** No SVG: it is a document, with links and scripts of its own. */
export const ALLOWED_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
  'image/bmp',
  'image/avif',
  'image/x-icon',
  'image/vnd.microsoft.icon',
]);

/** The same for everybody, so that a sender learns no more than that the picture was asked for. */
const HEADERS = { Accept: 'image/*', 'User-Agent': 'VeltraneEmail', 'Accept-Language': 'en' };

export interface FetchedImage {
  dataUri: string;
  bytes: number;
  type: string;
}

/** Fetches one picture that a message points at, because the person asked to see it. */
export async function fetchImage(address: string): Promise<FetchedImage> {
  let target = URL.parse(address);
  if (!target) throw new Error('That image address is not a valid one.');
  for (let redirects = 0; ; redirects++) {
    refuseUnsafe(target);
    if (redirects > MAX_REDIRECTS) throw new Error('That image redirected too many times.');
    const answer = await request(target);
    if (!(answer instanceof URL)) return answer;
    target = answer;
  }
}

function refuseUnsafe(target: URL): void {
  if (target.protocol !== 'https:') throw new Error('Only secure (https) images can be loaded.');
  if (!allowedHost(target.hostname)) throw new Error(PRIVATE);
}

const PRIVATE = 'That image points at a private address, so it was not loaded.';

/** One request on a connection of its own, which ends with it. Answers where to go on when the server redirects. */
async function request(target: URL): Promise<FetchedImage | URL> {
  const { promise, resolve, reject } = Promise.withResolvers<FetchedImage | URL>();
  // `auth` would come from the address and name the person to a server that the sender chose.
  const options = { agent: false, auth: '', headers: HEADERS, lookup: lookupOutside };
  const silence = setTimeout(() => reject(new Error("The sender's server did not answer in time.")), TIMEOUT_MS);
  const asked = https.get(target, options, (answer) => {
    silence.refresh();
    read(answer, target, () => silence.refresh()).then(resolve, reject);
  });
  asked.on('error', (failure) => {
    reject(new Error(failure instanceof PrivateAddress ? PRIVATE : 'That image could not be downloaded.'));
  });
  try {
    return await promise;
  } finally {
    clearTimeout(silence);
    asked.destroy();
  }
}

async function read(answer: IncomingMessage, asked: URL, heard: () => void): Promise<FetchedImage | URL> {
  const { statusCode = 0, headers } = answer;
  if (statusCode >= 300 && statusCode < 400 && headers.location) {
    const next = URL.parse(headers.location, asked.href);
    if (!next) throw new Error('That image redirected somewhere we could not read.');
    return next;
  }
  if (statusCode !== 200) throw new Error(`The sender's server did not send that image (${statusCode}).`);
  const type = (headers['content-type'] ?? '').replace(/;.*/s, '').trim().toLowerCase();
  if (!ALLOWED_TYPES.has(type)) throw new Error('That file is not an image type we display.');
  const body = await bodyOf(answer, heard);
  return { dataUri: `data:${type};base64,${body.toString('base64')}`, bytes: body.length, type };
}

/** Counts what arrives: a declared length proves nothing. */
async function bodyOf(answer: IncomingMessage, heard: () => void): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  try {
    for await (const piece of answer) {
      heard();
      bytes += piece.length;
      if (bytes > MAX_BYTES) break;
      pieces.push(piece);
    }
  } catch {
    throw new Error('That image could not be downloaded.');
  }
  if (bytes > MAX_BYTES) throw new Error('That image is too large to display.');
  return Buffer.concat(pieces);
}
