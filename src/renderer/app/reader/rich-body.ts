import type { RichNode } from '@veltrane/desktop-core/records';
import { make } from '../../kit/elements.ts';
import { blocksOf, ENOUGH_FOR_A_BLOCK, MOST_IN_A_BLOCK } from '../../kit/long-text.ts';
import { mailLink } from './mail-link.ts';
import { imagePlaceholder, inlineImage } from './pictures.ts';
import type { ReadMessage } from './read-message.ts';

type RichElement = Exclude<RichNode, string>;

/** The page's own list, whatever the main process lets through. */
const RICH_TAGS: ReadonlySet<string> = new Set(
  [
    'p div span br hr h1 h2 h3 h4 h5 h6 b strong i em u s strike small sub sup blockquote pre code ul ol li',
    'table thead tbody tfoot tr td th caption col colgroup a figure figcaption center font address',
  ].flatMap((tags) => tags.split(' ')),
);

const SIDED_TAGS: ReadonlySet<string> = new Set(['ul', 'ol', 'li', 'blockquote', 'table']);

const DEEPEST = 64;

/** They stand in the lines of the block around them. */
const INLINE_TAGS: ReadonlySet<string> = new Set(
  'img-inline img-placeholder span br b strong i em u s strike small sub sup code a font'.split(' '),
);

/** Builds a stranger's formatted message out of plain data. What is not on the list leaves no trace. */
export function buildRich(into: Element, nodes: RichNode[], message: ReadMessage, depth = 0): void {
  if (depth > DEEPEST) return;
  let block = into;
  let letters = 0;
  let most = MOST_IN_A_BLOCK;
  for (const node of nodes.flatMap((each): RichNode[] => (typeof each === 'string' ? blocksOf(each) : [each]))) {
    const built = typeof node === 'string' ? node : builtFrom(node, message, depth);
    if (built === null) continue;
    if (typeof node !== 'string' && !INLINE_TAGS.has(node.tag)) {
      block = into;
      letters = 0;
    } else if (letters >= most) {
      block = make('div');
      into.append(block);
      letters = 0;
    }
    block.append(built);
    letters += typeof built === 'string' ? built.length : built.textContent.length;
    most = typeof node !== 'string' && node.tag === 'br' ? ENOUGH_FOR_A_BLOCK : MOST_IN_A_BLOCK;
  }
}

function builtFrom(node: RichElement, message: ReadMessage, depth: number): HTMLElement | null {
  if (node.tag === 'img-inline') return inlineImage(node.attrs, message);
  if (node.tag === 'img-placeholder') return imagePlaceholder(node.attrs);
  if (!RICH_TAGS.has(node.tag)) return null;
  const element = richElement(node);
  buildRich(element, node.children, message, depth + 1);
  // Their marks stand on the side from which they are written. Set last, as for the whole body.
  if (SIDED_TAGS.has(node.tag)) element.dir = 'auto';
  return element;
}

function richElement({ tag, attrs, children }: RichElement): HTMLElement {
  if (tag === 'a' && attrs.href) return mailLink(String(attrs.href));
  const element = document.createElement(tag);
  for (const name of ['colspan', 'rowspan', 'start', 'value', 'reversed'])
    if (attrs[name] !== undefined) element.setAttribute(name, String(attrs[name]));
  // A selector for this would look through every table again for each of its cells.
  if (tag === 'table' && hasHeadings(children)) element.className = 'figures';
  return element;
}

/** Whether it is a table of something, and not one that only arranges a letter. */
const hasHeadings = (parts: RichNode[]): boolean =>
  parts.some(
    (part) =>
      typeof part !== 'string' &&
      (part.tag === 'th' || (['thead', 'tbody', 'tr'].includes(part.tag) && hasHeadings(part.children))),
  );

const DRAWN_WITHOUT_WORDS: ReadonlySet<string> = new Set(['img-placeholder', 'img-inline', 'hr']);

/** Whether a reader would see anything. Blanks between tags are nothing that the sender wrote. */
export const showsSomething = (nodes: RichNode[]): boolean =>
  nodes.some((node) =>
    typeof node === 'string' ? node.trim() !== '' : DRAWN_WITHOUT_WORDS.has(node.tag) || showsSomething(node.children),
  );
