import { fromHeader } from '@veltrane/desktop-core';

/** Somebody in a From, To or Cc line, as a parser tells of them. */
export interface Person {
  name?: string;
  address?: string;
}

/** Nobody is called more than this; the rest would only fill every index of the store. */
const LONGEST_NAME = 200;

/** Control characters, and marks that turn the direction of the text around them or that nobody sees. */
const UNSEEN = /[\p{Cc}\p{Cs}\u00ad\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u206f\ufeff]+/gu;

/** "Name <address>" as it reads back the same; the name alone where there is no address. */
export function writtenPerson(person: Person): string {
  const address = readableAddress(person.address ?? '');
  const name = readableName(person.name ?? '');
  if (address === '') return name;
  return fromHeader(address, name.toLowerCase() === address.toLowerCase() ? '' : name);
}

function readableName(name: string): string {
  return name
    .replace(/\s+/g, ' ')
    .replace(UNSEEN, '')
    .trim()
    .replace(/^'(.*)'$/, '$1') // a habit of some programs
    .slice(0, LONGEST_NAME)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}

/**
 * Before its last "@" an address may hold anything, also another address: `"boss@firm.example>"@elsewhere.example`.
 * Servers hand it over without the quotes, and read like that it would pass for the other one.
 */
function readableAddress(written: string): string {
  const address = written.replace(UNSEEN, '').replace(/[<>]/g, '').trim();
  const at = address.lastIndexOf('@');
  if (at === -1) return address;
  const domain = address.slice(at + 1).replace(/[\s"(),\\]/g, '');
  const local = address.slice(0, at);
  if (!/[\s"(),:;@[\\\]]/.test(local) || /^"(?:[^"\\]|\\.)*"$/.test(local)) return `${local}@${domain}`;
  return `"${local.replace(/["\\]/g, '\\$&')}"@${domain}`;
}
