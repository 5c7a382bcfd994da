/**
 * The address that a browser would open for what is written, or null when it may not be opened from a message.
 * What comes back is the browser's own spelling, so nobody after us can read it another way.
 */
export function webAddress(written: string): URL | null {
  const url = URL.parse(written);
  return url !== null && ['http:', 'https:', 'mailto:'].includes(url.protocol) ? url : null;
}

/** The browser's spelling of an address, without the slash that it adds to a bare host. */
export function spelled(url: URL, written: string): string {
  return url.href === `${written}/` ? written : url.href;
}
