/** The maker's servers are asked over https, and without it only on this computer, for tests. */
export function isSafeToAsk({ protocol, hostname }: URL): boolean {
  const isThisComputer = ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
  return protocol === 'https:' || (protocol === 'http:' && isThisComputer);
}
