import type { LinkCheck } from '../../../bridge/operations/reading.ts';
import { make } from '../../kit/elements.ts';
import { blocksOf, ENOUGH_FOR_A_BLOCK } from '../../kit/long-text.ts';
import { mailLink } from './mail-link.ts';

const MAY_BE_LINK = /\b(?:https?:\/\/|mailto:)[^\s<>"“”«»]+/gi;
/** Closing brackets and full stops behind an address. */
const MOST_BEHIND = 8;

/** A plain text, letter by letter as it was written, with its quotations set back and its addresses to be pressed. */
export function fillPlainBody(body: HTMLElement, text: string, links: LinkCheck[]): void {
  const addresses = new Set(links.map(({ href }) => href));
  for (const passage of passagesOf(text)) {
    const words = make('div', isQuoted(passage) ? 'quoted' : '');
    addWithLinks(words, passage, addresses);
    body.append(words);
  }
}

const isQuoted = (text: string): boolean => text.startsWith('>');

/** Neighbouring lines that are all quoted, or all not, no more than a block should hold. */
function* passagesOf(text: string): Generator<string> {
  let passage = '';
  for (const line of text.split(/(?<=\n)/).flatMap(blocksOf)) {
    if (passage && (isQuoted(passage) !== isQuoted(line) || passage.length >= ENOUGH_FOR_A_BLOCK)) {
      yield passage;
      passage = '';
    }
    passage += line;
  }
  if (passage) yield passage;
}

function addWithLinks(into: ParentNode, text: string, addresses: ReadonlySet<string>): void {
  let done = 0;
  for (const { 0: found, index } of text.matchAll(MAY_BE_LINK)) {
    const address = knownAddress(found, addresses);
    if (!address) continue;
    const link = mailLink(address);
    link.append(address);
    into.append(text.slice(done, index), link);
    done = index + address.length;
  }
  into.append(text.slice(done));
}

/** Which part of it the main process took for the address: what a sentence puts behind it is no part of it. */
function knownAddress(found: string, addresses: ReadonlySet<string>): string | undefined {
  for (let cut = 0; cut <= MOST_BEHIND; cut += 1) {
    const address = found.slice(0, found.length - cut);
    if (addresses.has(address)) return address;
  }
}
