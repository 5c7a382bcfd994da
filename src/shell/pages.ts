import { readFile, realpath } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { protocol } from './index.ts';

/** Pages have a scheme of their own, because the header with their policy would not reach them as plain files. */
const SCHEME = 'mailpage';
const HOST = 'app';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
};

/** Must run before the desktop is ready. */
export function registerPages(): void {
  protocol.registerSchemesAsPrivileged([{ scheme: SCHEME, privileges: { standard: true, secure: true } }]);
}

/** Answers the pages' requests with the files of this folder and nothing else, each under the policy. */
export function servePages(folder: string, policy: string): void {
  protocol.handle(SCHEME, async ({ method, url }) => {
    const { host, pathname } = new URL(url);
    const bytes = method === 'GET' && host === HOST ? await readPage(folder, pathname) : undefined;
    const headers = {
      'Permissions-Policy': 'usb=(), serial=(), hid=()',
      'Content-Type': TYPES[extname(pathname)] ?? 'application/octet-stream',
      'Content-Security-Policy': policy,
    };
    return new Response(bytes, { status: bytes ? 200 : 404, headers });
  });
}

/** The address of a page, for example of `index.html`. No other code builds one. */
export function pageUrl(file: string, query: Record<string, string> = {}): string {
  const asked = new URLSearchParams(query).toString();
  return `${SCHEME}://${HOST}/${file}${asked && `?${asked}`}`;
}

async function readPage(folder: string, pathname: string): Promise<Buffer<ArrayBuffer> | undefined> {
  try {
    // Links are followed first, so that none leads out of the folder.
    const [home, file] = await Promise.all([realpath(folder), realpath(join(folder, decodeURIComponent(pathname)))]);
    return file.startsWith(home + sep) ? await readFile(file) : undefined;
  } catch {
    return undefined;
  }
}
