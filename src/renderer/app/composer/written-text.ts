const BLOCKS = new Set(
  'P DIV HR H1 H2 H3 H4 H5 H6 BLOCKQUOTE PRE UL OL LI TABLE THEAD TBODY TFOOT TR CAPTION FIGURE FIGCAPTION CENTER ADDRESS'.split(
    ' ',
  ),
);
/** An empty line sets these apart. */
const SPACED = new Set('P H1 H2 H3 H4 H5 H6'.split(' '));

/** Lines of text that grow as the page's elements are walked. */
class Lines {
  readonly done: string[] = [];
  /** Goes before every line: "> " in a quote, and the indent of a list within a list. */
  quote = '';
  /** Goes before the next words: the dash of a list. */
  mark = '';
  #open: string | null = null;

  add(words: string): void {
    // White space that a browser does not show, at the beginning of a line or after another space.
    const shown = this.#open === null || /[ \t]$/.test(this.#open) ? words.replace(/^ /, '') : words;
    if (shown === '') return;
    this.#open = (this.#open ?? this.mark) + shown;
    this.mark = '';
  }

  /** As it stands, with its lines and columns. */
  addAll(text: string): void {
    for (const [index, line] of text.split('\n').entries()) {
      if (index > 0) this.break();
      if (line) this.#open = (this.#open ?? this.mark) + line;
    }
  }

  break(): void {
    const line = (this.#open ?? this.mark).replace(/ +$/, '').replaceAll('\u00a0', ' ');
    this.done.push(line || !this.quote ? this.quote + line : this.quote.trimEnd());
    this.#open = null;
    this.mark = '';
  }

  /** A block begins or ends: words beside it stand on lines of their own. */
  end(isSpaced = false): void {
    if (this.#open !== null) this.break();
    if (isSpaced && this.done.at(-1)?.replace(/^[> ]+/, '')) this.break();
  }
}

/** What the editor holds in lines of plain text, as they stand on screen. Quoted ones begin with ">". */
export function writtenText(body: Node): string {
  const lines = new Lines();
  walk(body, lines, false);
  lines.end();
  return lines.done.join('\n');
}

function walk(parent: Node, lines: Lines, isPreformatted: boolean): void {
  let number = 0;
  const { nodeName: holder } = parent;
  // The words of a cell stay in its row, and an item stands close to the next, whatever holds them.
  const isRow = (holder === 'TD' || holder === 'TH') && parent.childNodes.length === 1;
  for (let node = parent.firstChild; node; node = node.nextSibling) {
    if (node instanceof Text) {
      if (isPreformatted) lines.addAll(node.data);
      else lines.add(node.data.replace(/[ \t\r\n]+/g, ' '));
    }
    if (!(node instanceof Element)) continue;
    const { tagName } = node;
    if (tagName === 'BR') {
      lines.break();
      continue;
    }
    if (tagName === 'TD' || tagName === 'TH') {
      if (node.previousElementSibling) lines.addAll('\t');
      walk(node, lines, isPreformatted);
      continue;
    }
    const isBlock = BLOCKS.has(tagName) && !isRow;
    const isSpaced = SPACED.has(tagName) && holder !== 'LI';
    if (isBlock) lines.end(isSpaced);
    if (tagName === 'LI') {
      number += 1;
      lines.mark = holder === 'OL' ? `${number}. ` : '- ';
    }
    const { quote } = lines;
    if (tagName === 'BLOCKQUOTE') lines.quote = `${quote}> `;
    if (holder === 'LI' && (tagName === 'UL' || tagName === 'OL')) lines.quote = `${quote}  `;
    walk(node, lines, isPreformatted || tagName === 'PRE');
    if (tagName === 'LI' && lines.mark) lines.break();
    if (isBlock) lines.end(isSpaced);
    lines.quote = quote;
  }
}

/** Text for the page with all its spaces: a browser shows only the first of several. */
export const withSpacesKept = (text: string): string =>
  text.replaceAll('\t', '    ').replace(/^ | $| (?= )/gm, '\u00a0');
