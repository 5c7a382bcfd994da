import { domainToUnicode } from 'node:url';
import type { LinkVerdict } from '../records.ts';
import { spelled, webAddress } from './web-address.ts';

/** The http, https and mailto addresses of a plain text. */
export function findLinks(text: string): { href: string; text: string }[] {
  return [...text.matchAll(/\b(?:https?:\/\/|mailto:)[^\s<>"“”«»]+/gi)]
    .map(([found]) => withoutClosing(found))
    .filter((address) => webAddress(address) !== null)
    .map((address) => ({ href: address, text: address }));
}

/** What a sentence puts behind an address is no part of it; a bracket that the address opened itself is. */
function withoutClosing(found: string): string {
  const balance = { ')': count(found, '(') - count(found, ')'), ']': count(found, '[') - count(found, ']') };
  let end = found.length;
  for (; end > 0; end -= 1) {
    const last = found[end - 1] ?? '';
    if (last === ')' || last === ']') {
      if (balance[last] >= 0) break;
      balance[last] += 1;
    } else if (!".,;:!?'’*_}>…".includes(last)) break;
  }
  return found.slice(0, end);
}

function count(text: string, character: string): number {
  return text.split(character).length - 1;
}

/** Where a link really goes, and everything about it that is meant to mislead. */
export function inspectLink(href: string, o: { linkText?: string }): LinkVerdict {
  const written = String(href ?? '').trim();
  const url = webAddress(written);
  if (url === null) {
    const warnings = [{ code: 'BAD_ADDRESS', message: 'This address cannot be opened.' }];
    return { url: written, host: '', safe: false, warnings };
  }

  const host = destination(url);
  const warnings: LinkVerdict['warnings'] = [];
  const warn = (code: string, message: string) => warnings.push({ code, message });
  const other = hostsInLabel(o?.linkText ?? '').find((named) => host !== named && !host.endsWith(`.${named}`));
  if (url.username !== '' || url.password !== '') {
    warn('USER_INFO', `The part before the @ is ignored: this goes to ${host}.`);
  }
  if (other !== undefined) warn('OTHER_HOST', `The words say ${other}, but this goes to ${host}.`);
  if (/[^\p{Script=Latin}\p{Script=Common}]|[ɐ-ʯ]/u.test(domainToUnicode(host))) {
    warn('LOOK_ALIKE', `This address uses letters that look like others: ${host}.`);
  }
  if (/^[\d.]+$|^\[/.test(host)) warn('IP_ADDRESS', 'This goes to a number instead of a name.');
  if (url.protocol === 'http:') warn('NOT_SECURE', 'This page is not encrypted.');
  return { url: spelled(url, written), host, safe: warnings.length === 0, warnings };
}

/** The host of a page; for mail, the domain of the first recipient, if the address names one. */
function destination(url: URL): string {
  if (url.protocol !== 'mailto:') return url.hostname;
  const [recipient = ''] = url.pathname.split(',');
  return asHost(recipient.slice(recipient.lastIndexOf('@') + 1));
}

function asHost(name: string): string {
  return URL.parse(`https://${name}`)?.hostname ?? '';
}

/** Words that end like a domain but name a file. */
const FILE_NAME = /\.(?:pdf|docx?|xlsx?|pptx?|txt|csv|png|jpe?g|gif|html?|ics|js|zip|md)$/i;

const WEB_ADDRESS = /(?:https?:\/\/|\bwww\.)[^\s/?#<>"]+/gi;
/** Words that are one address and nothing else, however it is written. */
const ONLY_ADDRESS = /^(?:[^\s@/]+@)?((?:[\p{L}\p{N}-]+\.)+\p{L}{2,})(?:[/:?#]\S*)?$/u;
/** Among other words a host is written small: newsletters are full of "Booking.com" and of sentences.Without a blank. */
const AMONG_WORDS = /(?<![\p{L}\p{N}./_-])(?:[\p{Ll}\p{N}-]{2,}\.)+\p{Ll}{2,}(?![\p{L}\p{N}@_-]|\.[\p{L}\p{N}])/gu;

/** The hosts that the words of a link name. */
function hostsInLabel(label: string): string[] {
  const words = label.trim();
  const addresses = words.match(WEB_ADDRESS) ?? [];
  const alone = ONLY_ADDRESS.exec(words)?.[1];
  const names = [...(alone === undefined ? [] : [alone]), ...(words.match(AMONG_WORDS) ?? [])];
  return [
    ...addresses.map((address) => address.replace(/^https?:\/\//i, '')),
    ...names.filter((name) => !FILE_NAME.test(name)),
  ]
    .map((name) => asHost(name).replace(/^www\./, ''))
    .filter((host) => host !== '');
}
