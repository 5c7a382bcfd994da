import dns from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';

// Strangers write addresses into their mail. Without these rules a message could make the computer send requests to
// itself, to its own router, or to a printer in the office.

const PRIVATE_IPV4: [network: string, bits: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
];

const PRIVATE_IPV6: [network: string, bits: number][] = [
  ['::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
];

/** Also holds every private IPv4 address that stands in an IPv6 one (RFC 4291, section 2.5.5.2; RFC 6052). */
const privateAddresses = new BlockList();
for (const [network, bits] of PRIVATE_IPV4) {
  privateAddresses.addSubnet(network, bits);
  privateAddresses.addSubnet(`64:ff9b::${network}`, 96 + bits, 'ipv6');
}
for (const [network, bits] of PRIVATE_IPV6) privateAddresses.addSubnet(network, bits, 'ipv6');

const isPrivate = (address: string): boolean =>
  privateAddresses.check(address.replace(/%.*/, ''), isIP(address) === 6 ? 'ipv6' : 'ipv4');

/** Whether a request that a stranger asks for may go to this host, written as a parsed URL has it. */
export function allowedHost(host: string): boolean {
  // "localhost." names the same machine as "localhost".
  const name = host.toLowerCase().replace(/^\[|\]$|(?<!\.)\.+$/g, '');
  if (isIP(name)) return !isPrivate(name);
  return name.includes('.') && !/\.(?:localhost|local)$/.test(name);
}

export class PrivateAddress extends Error {}

/**
 * The `lookup` of a request to an allowed host. It fails with `PrivateAddress` when the name leads back inside. The
 * connection goes to the very addresses that were judged: a second look-up could be answered differently.
 */
export const lookupOutside: LookupFunction = (host, options, found) => {
  dns.lookup(host, { ...options, all: true }, (failure, addresses) => {
    const [first] = addresses ?? [];
    if (failure || !first) found(failure ?? new Error(`${host} has no address.`), []);
    else if (addresses.some(({ address }) => isPrivate(address))) found(new PrivateAddress(host), []);
    else if (options.all) found(null, addresses);
    else found(null, first.address, first.family);
  });
};
