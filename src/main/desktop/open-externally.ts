import { shell } from '../../shell/index.ts';

/**
 * The operating system runs whatever program stands behind a scheme, so it is the scheme that decides, not the host.
 */
const SCHEMES = new Set(['https:', 'http:', 'mailto:']);

/** The address in its normal form, or null when it must not leave the program. */
function outsideAddress(text: string): string | null {
  const url = URL.parse(text);
  return url && SCHEMES.has(url.protocol) ? url.href : null;
}

/** The one way by which an address reaches the person's browser or mail program. Answers whether it may. */
export function openExternally(text: string): boolean {
  const address = outsideAddress(text);
  if (address === null) return false;
  shell.openExternal(address).catch((failure: unknown) => console.error('[main] could not open an address:', failure));
  return true;
}
