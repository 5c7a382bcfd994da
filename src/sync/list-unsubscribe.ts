import https from 'node:https';
import { allowedHost, lookupOutside, PrivateAddress } from '@veltrane/desktop-core/reading';

/** How a message offers to take the person off a mailing list (RFC 2369, RFC 8058). */

/** What is read of a parsed message: its header lines as they came, folded lines included. */
export interface HeaderLines {
  headerLines: { key: string; line: string }[];
}

export interface UnsubscribeWays {
  mailto: string | null;
  https: string | null;
  /** The sender asks for the one-click request. */
  oneClick: boolean;
  /** Where the request really goes; other alphabets in their encoded form. */
  host: string | null;
}

export interface OneClickResult {
  ok: boolean;
  /** 0 when nothing was sent or no answer came. */
  status: number;
  why?: 'unsafe' | 'network';
}

export interface OneClickOptions {
  fetch?: typeof fetchOutside;
  timeoutMs?: number;
}

export function rawHeader(message: HeaderLines, name: string): string | null {
  const wanted = name.toLowerCase();
  const found = message.headerLines.find(({ key, line }) => key.toLowerCase() === wanted && line.includes(':'));
  if (!found) return null;
  const value = found.line.slice(found.line.indexOf(':') + 1);
  return value.replace(/\r?\n[ \t]+/g, ' ').trim() || null;
}

export function waysOut(value: string): { mailto: string | null; https: string | null } {
  const bracketed = [...value.matchAll(/<([^<>]+)>/g)].map(([, uri = '']) => uri.trim());
  // Some senders forget the brackets.
  const offered = bracketed.length > 0 ? bracketed : value.split(',').map((uri) => uri.trim());
  return {
    mailto: offered.find((uri) => /^mailto:/i.test(uri)) ?? null,
    https: offered.find((uri) => /^https:\/\//i.test(uri)) ?? null,
  };
}

export function isOneClick(value: string | null): boolean {
  return /^\s*List-Unsubscribe\s*=\s*One-Click\s*$/i.test(value ?? '');
}

export function unsubscribeOf(message: HeaderLines): UnsubscribeWays | null {
  const { mailto, https } = waysOut(rawHeader(message, 'List-Unsubscribe') ?? '');
  if (mailto === null && https === null) return null;
  return {
    mailto,
    https,
    oneClick: https !== null && isOneClick(rawHeader(message, 'List-Unsubscribe-Post')),
    host: https === null ? null : (URL.parse(https)?.hostname ?? null),
  };
}

/** The address in its normalised form when a request may go there: a stranger wrote it. */
export function safeTarget(address: string): string | null {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.username !== '' || url.password !== '') return null;
  // No sender has a reason to write an IPv4 address as an IPv6 one.
  return allowedHost(url.hostname) && !url.hostname.startsWith('[::ffff:') ? url.href : null;
}

interface OneClickRequest {
  method: 'POST';
  headers: Record<string, string>;
  body: string;
  signal: AbortSignal;
}

/** Not the platform's `fetch`: that would follow a stranger's host name to where it leads back inside. */
async function fetchOutside(target: string, { body, ...request }: OneClickRequest): Promise<{ status: number }> {
  const { promise, resolve, reject } = Promise.withResolvers<number>();
  // No redirect is followed: that is how a request would end up somewhere the card never named.
  const asked = https.request(target, { ...request, agent: false, lookup: lookupOutside }, ({ statusCode = 0 }) =>
    resolve(statusCode),
  );
  asked.on('error', reject);
  asked.end(body);
  const status = await promise;
  asked.destroy();
  return { status };
}

const ONE_CLICK_PATIENCE_MS = 15_000;

/** The one-click request of RFC 8058, section 3.1. Nothing about the person goes with it. */
export async function postOneClick(address: string, options: OneClickOptions = {}): Promise<OneClickResult> {
  const target = safeTarget(address);
  if (target === null) return { ok: false, status: 0, why: 'unsafe' };
  const { fetch = fetchOutside, timeoutMs = ONE_CLICK_PATIENCE_MS } = options;
  try {
    const { status } = await fetch(target, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: 'List-Unsubscribe=One-Click',
      signal: AbortSignal.timeout(timeoutMs),
    });
    return { ok: status >= 200 && status < 400, status };
  } catch (failure) {
    return { ok: false, status: 0, why: failure instanceof PrivateAddress ? 'unsafe' : 'network' };
  }
}
