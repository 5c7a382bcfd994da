import type { Node as MessageNode } from 'prosemirror-model';
import { messageSchema } from './message-schema.ts';
import { withSpacesKept } from './written-text.ts';

const writer = ProseMirror.DOMSerializer.fromSchema(messageSchema);

/** A message as it is sent and kept: other programs show no empty block, and only the first of several spaces. */
export function asSent(message: MessageNode): HTMLElement {
  const body = document.createElement('div');
  writer.serializeFragment(message.content, { document }, body);
  for (const line of body.querySelectorAll('div, p, h1, h2, h3, h4, h5, h6, pre')) {
    // A cell without words is no line of the plain text.
    if (line.matches('td > :only-child, th > :only-child') && line.textContent === '') line.remove();
    else keepAsSeen(line);
  }
  for (const line of body.querySelectorAll(':is(li, td, th, caption) > div:first-child')) {
    if (line.nextElementSibling?.tagName !== 'DIV') line.replaceWith(...line.childNodes);
  }
  return body;
}

function keepAsSeen(line: Element): void {
  const pieces: (Text | Element)[] = [];
  const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  while (walker.nextNode()) {
    const piece = walker.currentNode;
    if (piece instanceof Text || piece.nodeName === 'BR') pieces.push(piece as Text | Element);
  }
  if (line.tagName === 'PRE') keepCode(pieces);
  else {
    keepSpaces(pieces);
    keepBreaks(pieces);
  }
  const last = pieces.at(-1);
  if (!(last instanceof Text && /[^\n]$/.test(last.data))) line.append(document.createElement('br'));
}

/** Over the whole line: two spaces can stand in two styles. */
function keepSpaces(pieces: (Text | Element)[]): void {
  const texts = pieces.map((piece) => (piece instanceof Text ? piece.data.replaceAll('\t', '    ') : '\n'));
  const words = texts.join('');
  const kept = withSpacesKept(words);
  if (kept === words) return;
  let at = 0;
  for (const [index, piece] of pieces.entries()) {
    const { length } = texts[index] ?? '';
    if (piece instanceof Text) piece.data = kept.slice(at, at + length);
    at += length;
  }
}

/** Of code that has joined a line of words. */
function keepBreaks(pieces: (Text | Element)[]): void {
  for (const piece of pieces) {
    if (!(piece instanceof Text && piece.data.includes('\n'))) continue;
    const [first = '', ...more] = piece.data.split('\n');
    piece.replaceWith(first, ...more.flatMap((words) => [document.createElement('br'), words]));
  }
}

function keepCode(pieces: (Text | Element)[]): void {
  // Pasted from a page, code that is copied again would not run.
  for (const piece of pieces) if (piece instanceof Text) piece.data = piece.data.replaceAll('\u00a0', ' ');
  const [first] = pieces;
  if (!(first instanceof Text && first.data.startsWith('\n'))) return;
  // Whoever reads the markup drops the first line break of such a block.
  first.before(document.createElement('br'));
  first.data = first.data.slice(1);
}
