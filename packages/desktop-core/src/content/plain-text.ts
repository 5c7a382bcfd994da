import type { RichNode } from '../records.ts';
import { sanitiseHtml } from './sanitise.ts';
import { BLOCK_TAGS, EMPTY_TAGS } from './tags.ts';

type RichElement = Exclude<RichNode, string>;

/** Blocks that a browser sets apart by an empty line. */
const SPACED_TAGS: ReadonlySet<string> = new Set('p h1 h2 h3 h4 h5 h6 blockquote pre figure'.split(' '));

/** What plain typing leaves behind. A message of nothing else goes out without HTML. */
const UNFORMATTED_TAGS: ReadonlySet<string> = new Set(['p', 'div', 'span', 'br']);

/** The words of a sanitised tree, in lines as a browser would lay them out. */
export function toPlainText(nodes: RichNode[]): string {
  const page = new TextPage();
  writeNodes(page, nodes, false);
  return page.textSince(0);
}

/** Letters of Hebrew, Arabic and their neighbours. */
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

/** What a composed message goes out as: never the markup handed in, only what is rebuilt from the sanitised tree. */
export function prepareOutgoing(html: string | null, text: string): { html: string | null; text: string } {
  const { nodes } = sanitiseHtml(html ?? '');
  const plain = text ?? '';
  const isFromTheRight = FROM_THE_RIGHT.test(toPlainText(nodes));
  return {
    html: nodes.some(isFormatted) ? nodes.map((node) => markup(node, isFromTheRight)).join('') : null,
    text: plain.trim() === '' ? toPlainText(nodes) : plain,
  };
}

/** Text that grows by pieces. Breaks, spaces and marks wait until there are words for them to set apart. */
class TextPage {
  private readonly pieces: string[] = [];
  /** Line breaks at the very end of what is written. */
  private breaks = 0;
  private breaksWanted = 0;
  private spaceWanted = false;
  /** A list dash, an item's number or a tab. The next words follow it directly, whatever blocks open in between. */
  private mark = '';
  private rowStart = 0;

  get length(): number {
    return this.pieces.length;
  }

  textSince(piece: number): string {
    return this.pieces.slice(piece).join('').trim();
  }

  startBlock(apart: number): void {
    if (this.mark === '') this.breaksWanted = Math.max(this.breaksWanted, apart);
  }

  startItem(number: number | null): void {
    this.mark = '';
    this.startBlock(1);
    this.mark = number === null ? '- ' : `${number}. `;
  }

  startRow(): void {
    this.startBlock(1);
    this.rowStart = this.length;
  }

  /** Cells of one row stand side by side, also when each holds a paragraph. */
  startCell(): void {
    if (this.length === this.rowStart || this.breaks > 0) return;
    this.breaksWanted = 0;
    this.mark = '\t';
  }

  endBlock(apart: number): void {
    this.mark = '';
    this.startBlock(apart);
  }

  addBreak(): void {
    this.spaceWanted = false;
    this.write('\n');
  }

  /** Text in which white space means no more than "another word". */
  addWords(text: string): void {
    const words = text.replace(/[ \t\r\n\f]+/g, ' ');
    if (words.startsWith(' ')) this.spaceWanted = true;
    if (words.trim() === '' && !words.includes('\u00a0')) return;
    this.write(words.replace(/^ | $/g, '').replaceAll('\u00a0', ' '));
    this.spaceWanted = words.endsWith(' ');
  }

  /** Text that keeps its lines and columns. */
  write(text: string): void {
    if (text === '') return;
    const missing = this.length === 0 ? 0 : Math.max(0, this.breaksWanted - this.breaks);
    const space = this.spaceWanted && missing === 0 && this.breaks === 0 && this.mark === '' && this.length > 0;
    this.pieces.push('\n'.repeat(missing) + (space ? ' ' : '') + this.mark + text);
    let ending = 0;
    while (ending < text.length && text.at(-1 - ending) === '\n') ending += 1;
    this.breaks = ending === text.length ? this.breaks + missing + ending : ending;
    this.breaksWanted = 0;
    this.spaceWanted = false;
    this.mark = '';
  }
}

function writeNodes(page: TextPage, nodes: RichNode[], preformatted: boolean): void {
  for (const node of nodes) {
    if (typeof node !== 'string') writeElement(page, node, preformatted);
    else if (preformatted) page.write(node);
    else page.addWords(node);
  }
}

/** Whoever answers a letter speaks of its points by their numbers. */
function writeNumbered(page: TextPage, { attrs, children }: RichElement, preformatted: boolean): void {
  let number = Number(attrs.start ?? (attrs.reversed ? children.filter(isItem).length : 1));
  for (const child of children) {
    if (!isItem(child)) {
      writeNodes(page, [child], preformatted);
      continue;
    }
    number = Number(child.attrs.value ?? number);
    writeElement(page, child, preformatted, number);
    number += attrs.reversed ? -1 : 1;
  }
}

function writeElement(page: TextPage, element: RichElement, preformatted: boolean, number: number | null = null): void {
  const { tag, attrs, children } = element;
  const first = page.length;
  const apart = SPACED_TAGS.has(tag) ? 2 : 1;

  if (tag === 'br') page.addBreak();
  else if (isPicture(element)) page.addWords(String(attrs.alt ?? ''));
  else if (tag === 'li') page.startItem(number);
  else if (tag === 'tr') page.startRow();
  else if (isCell(tag)) page.startCell();
  else if (BLOCK_TAGS.has(tag)) page.startBlock(apart);

  if (tag === 'ol') writeNumbered(page, element, preformatted);
  else writeNodes(page, children, preformatted || tag === 'pre');

  if (tag === 'a' && attrs.href !== undefined) writeAddress(page, String(attrs.href), page.textSince(first));
  else if (BLOCK_TAGS.has(tag) && !isCell(tag)) page.endBlock(apart);
}

/** Behind the words of a link stands its address, unless the words are the address already. */
function writeAddress(page: TextPage, href: string, words: string): void {
  const address = href.replace(/^mailto:/, '');
  if (words === '') page.addWords(address);
  else if (words !== address && `${words}/` !== address) page.addWords(` <${address}>`);
}

const isItem = (node: RichNode): node is RichElement => typeof node !== 'string' && node.tag === 'li';

function isCell(tag: string): boolean {
  return tag === 'td' || tag === 'th';
}

function isPicture(element: RichElement): boolean {
  return element.tag === 'img-inline' || element.tag === 'img-placeholder';
}

function isFormatted(node: RichNode): boolean {
  if (typeof node === 'string' || isPicture(node)) return false;
  return !UNFORMATTED_TAGS.has(node.tag) || node.children.some(isFormatted);
}

/** With `dir`, every block says that its own letters decide the side on which it begins. */
function markup(node: RichNode, dir: boolean): string {
  if (typeof node === 'string') return escaped(node);
  if (isPicture(node)) return escaped(String(node.attrs.alt ?? ''));
  const attributes = Object.entries(node.attrs).map(([name, value]) => ` ${name}="${escaped(String(value))}"`);
  if (dir && BLOCK_TAGS.has(node.tag) && !EMPTY_TAGS.has(node.tag)) attributes.push(' dir="auto"');
  const opening = `<${node.tag}${attributes.join('')}>`;
  const content = node.children.map((child) => markup(child, dir));
  return EMPTY_TAGS.has(node.tag) ? opening : `${opening}${content.join('')}</${node.tag}>`;
}

function escaped(text: string): string {
  return text.replace(/[&<>"\u00a0]/g, (character) => `&#${character.charCodeAt(0)};`);
}
