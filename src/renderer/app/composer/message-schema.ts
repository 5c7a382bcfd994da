/// <reference path="./library.d.ts" />
import type { DOMOutputSpec, MarkSpec, MarkType, NodeSpec, NodeType, TagParseRule } from 'prosemirror-model';

// What a message can hold: every tag that the sanitiser lets through. `span` and `font` mean nothing without their
// attributes, and neither does a `div` around other blocks.

/** The first of each is written, the others are read as the same. */
const STYLE_TAGS = [['b', 'strong'], ['i', 'em'], ['u'], ['strike', 's'], ['small'], ['sub'], ['sup'], ['code']];
const PARAGRAPHS = ['p', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6'];
/** They hold whole lines and change nothing but how those look. */
export const BOXES = ['blockquote', 'center', 'address', 'figure', 'figcaption'];

const BLOCK_SELECTOR = ['div', ...PARAGRAPHS, 'pre', ...BOXES, 'ul', 'ol', 'table', 'hr'].join();

/** One that stands in the place of several keeps the others under their headings. */
const cell = (tag: string): NodeSpec => ({
  content: 'block+',
  isolating: true,
  attrs: { colspan: { default: null }, rowspan: { default: null } },
  parseDOM: [
    {
      tag,
      getAttrs: (element) => ({ colspan: element.getAttribute('colspan'), rowspan: element.getAttribute('rowspan') }),
    },
  ],
  toDOM: ({ attrs }) => [tag, attrs, 0],
});

const around = (tag: string) => ({ parseDOM: [{ tag }], toDOM: (): DOMOutputSpec => [tag, 0] });

const isLine: TagParseRule = {
  tag: 'div',
  getAttrs: (element) => (element.querySelector(BLOCK_SELECTOR) ? false : null),
};

/** What holds words side by side. */
const LINE_HOLDERS = `${BLOCK_SELECTOR}, li, td, th, caption`;

/** Such a break is none of its own: it holds the line open. */
function isAtLineEnd(piece: Element): boolean {
  let next = piece.nextSibling;
  while (next instanceof Text && /^[ \t\r\n]*$/.test(next.data)) next = next.nextSibling;
  if (next) return next instanceof Element && next.matches(BLOCK_SELECTOR);
  const { parentElement } = piece;
  return !parentElement || parentElement.matches(LINE_HOLDERS) || isAtLineEnd(parentElement);
}

const blockSpecs: Record<string, NodeSpec> = {
  doc: { content: 'block+' },
  // The first is what a new line becomes.
  div: { content: 'inline*', group: 'block', parseDOM: [isLine], toDOM: () => ['div', 0] },
  ...Object.fromEntries(
    PARAGRAPHS.map((tag) => [tag, { content: 'inline*', group: 'block', defining: true, ...around(tag) }]),
  ),
  pre: {
    content: 'inline*',
    group: 'block',
    code: true,
    defining: true,
    parseDOM: [{ tag: 'pre', preserveWhitespace: 'full' }],
    toDOM: () => ['pre', 0],
  },
  ...Object.fromEntries(
    BOXES.map((tag) => [tag, { content: 'block+', group: 'block', defining: true, ...around(tag) }]),
  ),
  ul: { content: 'li+', group: 'block', ...around('ul') },
  ol: { content: 'li+', group: 'block', ...around('ol') },
  li: { content: 'block+', defining: true, ...around('li') },
  table: {
    content: '(caption | colgroup | thead | tbody | tfoot | tr)+',
    group: 'block',
    isolating: true,
    ...around('table'),
  },
  colgroup: { content: 'col*', ...around('colgroup') },
  col: { parseDOM: [{ tag: 'col' }], toDOM: () => ['col'] },
  ...Object.fromEntries(['thead', 'tbody', 'tfoot'].map((tag) => [tag, { content: 'tr+', ...around(tag) }])),
  tr: { content: '(td | th)+', ...around('tr') },
  caption: { content: 'block+', isolating: true, ...around('caption') },
  td: cell('td'),
  th: cell('th'),
  hr: { group: 'block', parseDOM: [{ tag: 'hr' }], toDOM: () => ['hr'] },
  text: { group: 'inline' },
  br: {
    inline: true,
    group: 'inline',
    selectable: false,
    linebreakReplacement: true,
    parseDOM: [{ tag: 'br', getAttrs: (element) => isAtLineEnd(element) && null, ignore: true }, { tag: 'br' }],
    toDOM: () => ['br'],
  },
};

const styleSpecs: Record<string, MarkSpec> = {
  a: {
    attrs: { href: {} },
    inclusive: false,
    parseDOM: [{ tag: 'a[href]', getAttrs: (element) => ({ href: element.getAttribute('href') }) }],
    toDOM: ({ attrs: { href } }) => ['a', { href }, 0],
  },
  ...Object.fromEntries(
    STYLE_TAGS.map(([tag = '', ...others]) => [
      tag,
      { parseDOM: [tag, ...others].map((each) => ({ tag: each })), toDOM: (): DOMOutputSpec => [tag, 0] },
    ]),
  ),
};

export const messageSchema = new ProseMirror.Schema({ nodes: blockSpecs, marks: styleSpecs });

export const blockType = (tag: string): NodeType => messageSchema.nodes[tag] as NodeType;
export const styleType = (tag: string): MarkType => messageSchema.marks[tag] as MarkType;
