import { randomUUID } from 'node:crypto';

const TIME_LIMIT_MS = 10_000;

const RANDOM_UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** Tells the maker's website that this copy was opened. Never rejects, and follows no redirect. */
export async function hello(r: {
  endpoint: string;
  installId: string;
  app: string;
  version: string;
  platform: string;
  osRelease: string;
}): Promise<{ sent: boolean; reason?: string }> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), TIME_LIMIT_MS);
  try {
    const response = await fetch(r.endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        id: r.installId,
        app: r.app,
        version: r.version,
        platform: r.platform,
        os: r.osRelease,
      }),
      redirect: 'manual',
      signal: abort.signal,
    });
    await response.body?.cancel();
    return response.ok ? { sent: true } : { sent: false, reason: `status-${response.status}` };
  } catch {
    return { sent: false, reason: abort.signal.aborted ? 'timed-out' : 'unreachable' };
  } finally {
    clearTimeout(timer);
  }
}

/** Random, never made from the machine: it names a copy of the app, not a computer or a person. */
export function newInstallId(): string {
  return randomUUID();
}

export function isInstallId(value: unknown): boolean {
  return typeof value === 'string' && RANDOM_UUID.test(value);
}
