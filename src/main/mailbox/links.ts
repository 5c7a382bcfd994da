import type { findLinks, inspectLink, RichNode } from '@veltrane/desktop-core';
import type { LinkCheck } from '../../bridge/operations/reading.ts';

interface Link {
  href: string;
  text: string;
}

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
  const links = new Map<string, Link>();
  for (const link of [...find(text), ...anchorsIn(rich?.nodes ?? [])]) {
    const key = `${link.href}\0${link.text}`;
    if (!links.has(key)) links.set(key, link);
  }
  return [...links.values()].map((link) => ({ ...link, ...inspect(link.href, { linkText: link.text }) }));
}

/** In a text made from the HTML, links would stand a second time: by their words, and by the address behind those. */
export function withoutAnchors(nodes: RichNode[]): RichNode[] {
  return nodes.map((node) => {
    if (typeof node === 'string') return node;
    return node.tag === 'a' && node.attrs.href ? ' ' : { ...node, children: withoutAnchors(node.children) };
  });
}

function anchorsIn(nodes: RichNode[]): Link[] {
  return nodes.flatMap((node) => {
    if (typeof node === 'string') return [];
    const inside = anchorsIn(node.children);
    const { href } = node.attrs;
    return node.tag === 'a' && href ? [{ href: String(href), text: wordsIn(node).trim() }, ...inside] : inside;
  });
}

const wordsIn = (node: RichNode): string => (typeof node === 'string' ? node : node.children.map(wordsIn).join(''));
