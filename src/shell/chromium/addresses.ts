/**
 * The engine knows no schemes but its own, so `mailpage://app/x` is loaded as `https://app.mailpage.invalid/x`: a secure
 * page with an origin, under a name that can never exist on any network. Everybody else sees the first form.
 */
const schemes = new Set<string>();

export const addScheme = (scheme: string): void => void schemes.add(scheme);

export function toEngine(url: string): string {
  const [, scheme, host, rest] = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]+)(.*)$/i.exec(url) ?? [];
  return scheme && schemes.has(scheme) ? `https://${host}.${scheme}.invalid${rest}` : url;
}

export function fromEngine(url: string): string {
  const [, host, scheme, rest] = /^https:\/\/([^/?#]+)\.([^./?#]+)\.invalid(?![^/?#])(.*)$/.exec(url) ?? [];
  return scheme && schemes.has(scheme) ? `${scheme}://${host}${rest}` : url;
}
