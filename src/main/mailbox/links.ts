import type { findLinks, inspectLink } from '@veltrane/desktop-core';
import type { LinkCheck, RichNode } from '../ipc/operations/reading.ts';

/**
 * Every link of a message with its verdict, those of the text first. The same address under another label is another
 * link: the label is what misleads.
 */
export function inspectAllLinks(
  text: string,
  rich: { nodes: RichNode[] } | null,
  find: typeof findLinks,
  inspect: typeof inspectLink,
): LinkCheck[] {
  const links = new Map<string, { href: string; text: string }>();
  for (const link of [...find(text), ...anchorsIn(rich?.nodes ?? [])]) {
    const key = `${link.href}\0${link.text}`;
    if (!links.has(key)) links.set(key, link);
  }
  return [...links.values()].map((link) => ({ ...link, ...inspect(link.href, { linkText: link.text }) }));
}

/**
 * Where the text was made from the HTML, each of its links stands there a second time, as a bare address beside its
 * words. What misleads is the words, so that one stays.
 */
export function withoutEchoes(links: LinkCheck[]): LinkCheck[] {
  const labelled = new Set(links.filter(({ href, text }) => text !== href).map(({ href }) => href));
  return links.filter(({ href, text }) => text !== href || !labelled.has(href));
}

function anchorsIn(nodes: RichNode[]): { href: string; text: string }[] {
  return nodes.flatMap((node) => {
    if (typeof node === 'string') return [];
    const inside = anchorsIn(node.children);
    const { href } = node.attrs;
    return node.tag === 'a' && href ? [{ href: String(href), text: wordsIn(node).trim() }, ...inside] : inside;
  });
}

const wordsIn = (node: RichNode): string => (typeof node === 'string' ? node : node.children.map(wordsIn).join(''));
