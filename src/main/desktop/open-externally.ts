import { shell } from '../../shell/index.ts';
import { messageOf, tagged } from '../log.ts';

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
  // The address stays out of the log: many a link signs in whoever has it.
  shell
    .openExternal(address)
    .catch((failure: unknown) => tagged('main')('could not open an address:', messageOf(failure)));
  return true;
}
