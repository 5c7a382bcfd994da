/*
 * Fetches a signed update notice, decides whether it offers something newer for this platform, and
 * downloads the installer it names. Both downloads share one function that limits size and time
 * and follows redirects. A notice is parsed, then checked for its signature, then for its members,
 * and only after that are platform and version compared. downloadUpdate does not check the
 * signature again, so give it a manifest that came out of checkForUpdate or verifyManifest. An
 * older version is an ordinary answer from checkForUpdate but an error from verifyManifest.
 */
import { createHash, verify } from 'node:crypto';
import { codeOf, Refusal } from './refusal.ts';
import { isSafeToAsk } from './safe-to-ask.ts';

export interface UpdateManifest {
  version: string;
  platform: 'win32' | 'linux';
  url: string;
  /**
   * In bytes. It is both the limit while downloading and the exact length required afterwards.
   */
  size: number;
  sha256: string;
  /**
   * Base64, over all the other members.
   */
  signature: string;
}

type VerificationCode = 'BAD_NOTICE' | 'BAD_SIGNATURE' | 'WRONG_PLATFORM' | 'NOT_NEWER' | 'BAD_PAYLOAD';

export class UpdateVerificationError extends Error {
  override readonly name = 'UpdateVerificationError';
  readonly code: string;
  constructor(code: VerificationCode, message: string) {
    super(message);
    this.code = code;
  }
}

const NOTICE_TIME_LIMIT_MS = 30_000;
/** An installer may take as long as it needs, but not fall silent. */
const INSTALLER_SILENCE_MS = 60_000;
/** Far above any notice: a few names, a digest and a signature. */
const LARGEST_NOTICE = 64 * 1024;
/**
 * Five redirects make at most six requests.
 */
const MOST_REDIRECTS = 5;

export async function checkForUpdate(a: {
  manifestUrl: string;
  publicKey: string;
  currentVersion: string;
  platform: string;
}): Promise<{ available: boolean; manifest: UpdateManifest | null }> {
  const bytes = await download(a.manifestUrl, {
    largest: LARGEST_NOTICE,
    tooLarge: () => new UpdateVerificationError('BAD_NOTICE', 'The update notice is too long to be one.'),
    timeLimitMs: NOTICE_TIME_LIMIT_MS,
  });
  const manifest = signedNotice(parsed(bytes), a.publicKey);
  if (manifest.platform !== a.platform) {
    throw new UpdateVerificationError('WRONG_PLATFORM', 'The update notice is for another operating system.');
  }
  return isNewer(manifest.version, a.currentVersion)
    ? { available: true, manifest }
    : { available: false, manifest: null };
}

export async function downloadUpdate(manifest: UpdateManifest): Promise<Buffer> {
  // A body longer than the announced size is dropped as soon as it passes it; verifyPayload
  // catches a shorter one.
  const bytes = await download(manifest.url, {
    largest: manifest.size,
    tooLarge: wrongPayload,
    timeLimitMs: INSTALLER_SILENCE_MS,
    renewed: true,
  });
  verifyPayload(bytes, manifest);
  return bytes;
}

export function verifyPayload(bytes: Uint8Array, manifest: UpdateManifest): void {
  // The digest comes out in lower case, and isManifest accepts no other form.
  const digest = createHash('sha256').update(bytes).digest('hex');
  if (bytes.length !== manifest.size || digest !== manifest.sha256) throw wrongPayload();
}

function wrongPayload(): UpdateVerificationError {
  return new UpdateVerificationError('BAD_PAYLOAD', 'The installer is not the one that was announced.');
}

/** Also refuses a notice that is no newer than the running version: an update that waited and has since gone in. */
export function verifyManifest(manifest: unknown, publicKey: string, currentVersion: string): UpdateManifest {
  const notice = signedNotice(manifest, publicKey);
  if (!isNewer(notice.version, currentVersion)) {
    throw new UpdateVerificationError('NOT_NEWER', 'The update is not newer than the running version.');
  }
  return notice;
}

/** The signature comes first: nothing else in a notice is believed, or even looked at, before it. */
function signedNotice(notice: unknown, publicKey: string): UpdateManifest {
  if (!isRecord(notice)) throw new UpdateVerificationError('BAD_NOTICE', 'The update notice cannot be read.');
  if (!isSigned(notice, publicKey)) {
    throw new UpdateVerificationError('BAD_SIGNATURE', 'The update notice was not signed by the maker of this app.');
  }
  // Answered whole, members unknown here included: the signature covers them, and a saved notice is verified again.
  if (!isManifest(notice)) throw new UpdateVerificationError('BAD_NOTICE', 'The update notice is incomplete.');
  return notice;
}

function isSigned({ signature, ...members }: Record<string, unknown>, publicKey: string): boolean {
  if (typeof signature !== 'string') return false;
  // Signer and verifier must build the same text, so members are put in order of name: version,
  // size becomes size, version. Only the top level is sorted.
  const sorted = Object.entries(members).sort(([one], [other]) => (one < other ? -1 : 1));
  const text = JSON.stringify(Object.fromEntries(sorted));
  try {
    // The algorithm is null because Ed25519 brings its own hash. A key that cannot be read makes
    // verify throw, which counts as a bad signature.
    return verify(null, Buffer.from(text), publicKey, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}

/**
 * isNewer relies on this form of version: "1.10.0" and "2.0.0-rc.1" pass, "newest" does not.
 */
function isManifest(notice: object): notice is UpdateManifest {
  const { version, platform, url, size, sha256 } = notice as Partial<Record<string, unknown>>;
  return (
    typeof version === 'string' &&
    /^\d+(\.\d+)*(-[0-9a-z.-]+)?$/i.test(version) &&
    (platform === 'win32' || platform === 'linux') &&
    typeof url === 'string' &&
    Number.isSafeInteger(size) &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/.test(sha256)
  );
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

/**
 * Text that is not JSON becomes null, which signedNotice refuses as BAD_NOTICE.
 */
function parsed(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString('utf8'));
  } catch {
    return null;
  }
}

function isNewer(version: string, running: string): boolean {
  const [release, preRelease] = halves(version);
  const [runningRelease, runningPreRelease] = halves(running);
  const order = partsOrder(release, runningRelease);
  if (order !== 0) return order > 0;
  // With equal releases, the one without a pre-release is newer: 2.0.0 over 2.0.0-rc.1. If neither
  // has one, the versions are equal and the answer is false.
  if (preRelease === '' || runningPreRelease === '') return preRelease === '' && runningPreRelease !== '';
  return partsOrder(preRelease, runningPreRelease) > 0;
}

function halves(version: string): [release: string, preRelease: string] {
  // Only the first dash parts: "2.0.0-rc-1" gives "2.0.0" and "rc-1".
  const dash = version.indexOf('-');
  return dash < 0 ? [version, ''] : [version.slice(0, dash), version.slice(dash + 1)];
}

/**
 * Compares runs of digits as numbers, so "10" comes after "9".
 */
const byNumber = new Intl.Collator('en', { numeric: true });

function partsOrder(one: string, other: string): number {
  const ones = one.split('.');
  const others = other.split('.');
  for (let index = 0; index < Math.max(ones.length, others.length); index++) {
    const order = byNumber.compare(ones[index] ?? '0', others[index] ?? '0');
    if (order !== 0) return order;
  }
  return 0;
}

interface Limits {
  largest: number;
  tooLarge: () => Error;
  timeLimitMs: number;
  /** The time limit starts again with every piece that arrives. */
  renewed?: boolean;
}

async function download(address: string, limits: Limits): Promise<Buffer> {
  const abort = new AbortController();
  // The reason given to abort is what the pending fetch or read rejects with, so TIMED_OUT reaches
  // the caller.
  const giveUp = () => abort.abort(new Refusal('TIMED_OUT', 'The update server did not answer in time.'));
  // One timer spans the connection, all redirects and the body, unless `renewed` restarts it.
  let timer = setTimeout(giveUp, limits.timeLimitMs);
  try {
    const response = await request(address, abort.signal);
    const pieces: Uint8Array[] = [];
    let taken = 0;
    for await (const piece of response.body ?? []) {
      if (limits.renewed) {
        clearTimeout(timer);
        timer = setTimeout(giveUp, limits.timeLimitMs);
      }
      taken += piece.length;
      // Checked before the piece is kept, so no more than the limit is held. With a limit of 13, a
      // total of 13 passes and 14 throws, which also ends the reading of the body.
      if (taken > limits.largest) throw limits.tooLarge();
      pieces.push(piece);
    }
    return Buffer.concat(pieces);
  } catch (failure) {
    throw withCode(failure);
  } finally {
    // A timer left behind would keep the process alive until it ran out.
    clearTimeout(timer);
  }
}

/** Follows redirects itself, because each address must be safe and not only the first. */
async function request(address: string, signal: AbortSignal): Promise<Response> {
  let url = new URL(address);
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    if (!isSafeToAsk(url)) throw new Refusal('UNSAFE_ADDRESS', 'Updates come over https only.');
    // "manual" hands back the redirect itself, so its target can pass the check above before it is
    // asked.
    const response = await fetch(url, { redirect: 'manual', signal, headers: { 'accept-encoding': 'identity' } });
    if (response.ok) return response;
    // The body of this answer is not read; cancelling it releases the connection.
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (response.status === 404 || response.status === 410) {
      throw new Refusal('NO_RELEASE', 'No release is published there.');
    }
    // A redirect without a location ends here too, as does a 304, which becomes HTTP_304.
    if (response.status >= 400 || !location) {
      throw new Refusal(`HTTP_${response.status}`, `The update server answered ${response.status}.`);
    }
    // A location may be relative: "/new" is resolved against the address just asked.
    url = new URL(location, url);
  }
  throw new Refusal('TOO_MANY_REDIRECTS', 'The update server sent the request round in circles.');
}

/** fetch hides the reason, such as ENOTFOUND, in the cause of a plain "fetch failed". */
function withCode(failure: unknown): unknown {
  // Timeouts and refusals pass through unchanged; only a TypeError with an Error as its cause is
  // translated.
  if (!(failure instanceof TypeError) || !(failure.cause instanceof Error)) return failure;
  return new Refusal(codeOf(failure.cause) ?? 'NETWORK', 'The update server could not be reached.');
}
