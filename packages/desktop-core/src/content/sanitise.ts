import { type DefaultTreeAdapterTypes, html as standard } from 'parse5';
import type { RichNode } from '../records.ts';
import { parseHtml } from './html-tree.ts';
import { ALLOWED_TAGS, BLOCK_TAGS, DROPPED_WITH_TEXT, EMPTY_TAGS, REPLACED_BY_DIV } from './tags.ts';
import { spelled, webAddress } from './web-address.ts';

export interface SanitisedHtml {
  nodes: RichNode[];
  images: { src: string; alt: string }[];
  blocked: number;
  inline: string[];
}

type Element = DefaultTreeAdapterTypes.Element;

interface Found extends Omit<SanitisedHtml, 'inline'> {
  inline: Set<string>;
  /** Places in tables that one cell holds beside others. */
  spanned: number;
  /** Line breaks that were made of white space. */
  breaks: number;
}

/** One list of the parsed tree that is being copied, and where its copies go. */
interface Walk {
  from: DefaultTreeAdapterTypes.ChildNode[];
  next: number;
  to: RichNode[];
  level: number;
  /** What its style keeps of the white space, which no style does in the copy. */
  keeps: 'lines' | 'lines and spaces' | null;
  /** A line goes through the words here, and no element of the copy draws it. */
  struck: boolean;
}

/** The page builds its elements by recursion. Whatever is nested deeper moves up to the last level. */
const MAX_LEVELS = 64;

/** Cells that span more than this make a browser's table layout crawl. */
const MAX_SPAN = 1000;
/** All cells of a message together. A few kilobytes that ask for more would end the page: it runs out of memory. */
const MAX_SPANNED = 50_000;

/** Each is an element of the page, and one letter makes it. Beyond them the lines run on. */
const MAX_BREAKS = 50_000;

/** Pixels. The page takes a picture's size as a hint and keeps it within the pane. */
const MAX_PICTURE_SIDE = 10_000;

/** A stranger's HTML as plain data: listed tags and attributes only, never markup. */
export function sanitiseHtml(html: string): SanitisedHtml {
  try {
    return copyAllowed(parseHtml(String(html ?? '')));
  } catch {
    // The reader falls back to the plain text when a message has no nodes.
    return { nodes: [], images: [], blocked: 1, inline: [] };
  }
}

function copyAllowed(parsed: DefaultTreeAdapterTypes.ChildNode[]): SanitisedHtml {
  const found: Found = { nodes: [], images: [], blocked: 0, inline: new Set(), spanned: 0, breaks: 0 };
  const walks: Walk[] = [{ from: parsed, next: 0, to: found.nodes, level: 1, keeps: null, struck: false }];
  for (let walk = walks.at(-1); walk !== undefined; walk = walks.at(-1)) {
    const node = walk.from[walk.next];
    walk.next += 1;
    if (node === undefined) walks.pop();
    else if ('value' in node) {
      if (!isBetweenCells(node)) addWritten(walk, node.value, found);
    } else if ('tagName' in node) {
      const inside = copyElement(node, walk, found);
      if (inside !== null) walks.push(inside);
    }
  }
  const { nodes, images, blocked, inline } = found;
  return { nodes, images, blocked, inline: [...inline] };
}

/** Copies one element if it may pass, and answers where its content is to go; null when the content stays out. */
function copyElement(element: Element, around: Walk, found: Found): Walk | null {
  const { to, level } = around;
  const tag = element.tagName;
  const keeps = whiteSpaceOf(element, around.keeps);
  const struck = !STRUCK_TAGS.has(tag) && (around.struck || isStruckOut(element));
  const inPlace: Walk = { from: element.childNodes, next: 0, to, level, keeps, struck };
  if (element.namespaceURI !== standard.NS.HTML || DROPPED_WITH_TEXT.has(tag)) {
    found.blocked += 1;
    return null;
  }
  if (isHidden(element)) return null;
  if (tag === 'img') {
    copyPicture(element, to, found);
    return null;
  }
  // The parser makes these three itself, whether the sender wrote them or not.
  if (tag === 'html' || tag === 'head' || tag === 'body') return inPlace;
  if (isBoldInNameOnly(element) || tag === 'del') return inPlace;

  const allowed = ALLOWED_TAGS.has(tag);
  if (!allowed) found.blocked += 1;
  if (!allowed && !REPLACED_BY_DIV.has(tag)) return inPlace;

  const copy = { tag: allowed ? tag : 'div', attrs: allowed ? allowedAttributes(element, found) : {}, children: [] };
  if (level < MAX_LEVELS || EMPTY_TAGS.has(tag)) {
    to.push(copy);
    return { ...inPlace, to: copy.children, level: level + 1 };
  }
  if (BLOCK_TAGS.has(copy.tag) && to.length > 0) to.push({ tag: 'br', attrs: {}, children: [] });
  return inPlace;
}

/** Newsletters carry parts that nobody is to see: a line for the list, the same again for other screens. */
const isHidden = (element: Element): boolean =>
  element.attrs.some(({ name }) => name === 'hidden') || /\bdisplay\s*:\s*none/i.test(attribute(element, 'style'));

/** Some word processors put all that is copied into one such element. Without its style, every word would be bold. */
const isBoldInNameOnly = (element: Element): boolean =>
  ['b', 'strong'].includes(element.tagName) &&
  /\bfont-weight\s*:\s*(?:normal|400)\b/i.test(attribute(element, 'style'));

/** These draw the line themselves. */
const STRUCK_TAGS: ReadonlySet<string> = new Set(['s', 'strike']);

const isStruckOut = (element: Element): boolean =>
  element.tagName === 'del' || /\btext-decoration(?:-line)?\s*:[^:;]*\bline-through/i.test(attribute(element, 'style'));

/** White space there is never shown, whatever the style around the table. */
const isBetweenCells = ({ parentNode }: DefaultTreeAdapterTypes.TextNode): boolean =>
  /^(?:table|thead|tbody|tfoot|tr|colgroup)$/.test(parentNode?.nodeName ?? '');

function whiteSpaceOf(element: Element, around: Walk['keeps']): Walk['keeps'] {
  const style = /\bwhite-space\s*:\s*([a-z-]+)/i.exec(attribute(element, 'style'))?.[1]?.toLowerCase();
  if (element.tagName === 'pre' || style === 'normal' || style === 'nowrap') return null;
  if (style === 'pre-line') return 'lines';
  return style?.startsWith('pre') || style === 'break-spaces' ? 'lines and spaces' : around;
}

/** A browser shows only the first of several spaces, and none at the beginning of a line. */
const withSpacesKept = (line: string): string => line.replaceAll('\t', '    ').replace(/^ | (?= )/g, '\u00a0');

/** Code copied out of an editor has its lines and indents by such a style alone. */
function addWritten(walk: Walk, text: string, found: Found): void {
  const { to, keeps } = walk;
  let lines = keeps === null ? [text] : text.split('\n');
  found.breaks += lines.length - 1;
  if (found.breaks > MAX_BREAKS) lines = [text];
  for (const [index, line] of lines.entries()) {
    if (index > 0) to.push({ tag: 'br', attrs: {}, children: [] });
    if (line) addText(walk, keeps === 'lines and spaces' ? withSpacesKept(line) : line);
  }
}

function addText({ to, level, struck }: Walk, text: string): void {
  const last = to.at(-1);
  if (struck && level < MAX_LEVELS && text.trim() !== '') to.push({ tag: 's', attrs: {}, children: [text] });
  else if (typeof last === 'string') to[to.length - 1] = last + text;
  else to.push(text);
}

function attribute(element: Element, name: string): string {
  return element.attrs.find((each) => each.name === name)?.value ?? '';
}

function allowedAttributes(element: Element, found: Found): Record<string, string | number> {
  if (element.tagName === 'a') {
    const written = attribute(element, 'href').trim();
    const url = webAddress(written);
    return url === null ? {} : { href: spelled(url, written) };
  }
  if (element.tagName === 'ol' || element.tagName === 'li') return numbering(element);
  if (element.tagName !== 'td' && element.tagName !== 'th') return {};
  const spans = numbers(element, ['colspan', 'rowspan'], MAX_SPAN);
  const spanned = found.spanned + (spans.colspan ?? 1) * (spans.rowspan ?? 1) - 1;
  if (spanned > MAX_SPANNED) return {};
  found.spanned = spanned;
  return spans;
}

/** A letter speaks of its points by their numbers. */
function numbering(element: Element): Record<string, string | number> {
  const found: Record<string, string | number> = {};
  for (const name of ['start', 'value']) {
    const number = /^\s*-?\d{1,9}(?!\d)/.exec(attribute(element, name))?.[0];
    if (number !== undefined) found[name] = Number(number);
  }
  if (element.attrs.some(({ name }) => name === 'reversed')) found.reversed = 'reversed';
  return found;
}

/** Those of the named attributes that hold a whole number from 1 to `most`. */
function numbers(element: Element, names: string[], most: number): Record<string, number> {
  const found: Record<string, number> = {};
  for (const name of names) {
    const value = /^\s*(\d+)(px)?\s*$/.exec(attribute(element, name))?.[1] ?? 0;
    if (Number(value) >= 1) found[name] = Math.min(Number(value), most);
  }
  return found;
}

function copyPicture(element: Element, to: RichNode[], found: Found): void {
  const written = attribute(element, 'src').trim();
  const alt = attribute(element, 'alt');
  if (/^cid:/i.test(written)) {
    const cid = contentId(written.slice(4));
    found.inline.add(cid);
    to.push({
      tag: 'img-inline',
      attrs: { cid, alt, ...numbers(element, ['width', 'height'], MAX_PICTURE_SIDE) },
      children: [],
    });
    return;
  }
  // A message has no address of its own that "//host/picture" could take its scheme from.
  const url = webAddress(written.startsWith('//') ? `https:${written}` : written);
  if (url === null || url.protocol === 'mailto:') {
    found.blocked += 1;
    return;
  }
  to.push({ tag: 'img-placeholder', attrs: { index: found.images.length, alt }, children: [] });
  found.images.push({ src: url.href, alt });
}

/** The part a "cid:" address names (RFC 2392): percent-encoded there, in angle brackets in the part's own header. */
function contentId(written: string): string {
  let decoded = written;
  try {
    decoded = decodeURIComponent(written);
  } catch {
    // A stray "%" is part of the name.
  }
  return decoded.replace(/^<|>$/g, '');
}
