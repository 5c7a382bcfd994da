import { type DefaultTreeAdapterTypes, defaultTreeAdapter, Parser, Token } from 'parse5';

/**
 * Elements one message may make. HTML opens unclosed formatting again in every paragraph, so that 1 MB of it can ask
 * for billions; real mail stays below 30,000. Past the limit tags count as spaces and every word is still kept.
 */
const MAX_ELEMENTS = 100_000;

/** Their content is text to the tokenizer: passing them over would turn scripts and styles into words. */
const HOLDS_RAW_TEXT: ReadonlySet<string> = new Set(
  'script style title textarea iframe noembed noframes xmp plaintext'.split(' '),
);

class BoundedParser extends Parser<DefaultTreeAdapterTypes.DefaultTreeAdapterMap> {
  private readonly made: { elements: number };

  constructor(made: { elements: number }) {
    super({
      // Nothing runs here, so what stands in <noscript> is what the reader should see.
      scriptingEnabled: false,
      treeAdapter: {
        ...defaultTreeAdapter,
        createElement: (...element) => {
          made.elements += 1;
          return defaultTreeAdapter.createElement(...element);
        },
      },
    });
    this.made = made;
  }

  override onStartTag(token: Token.TagToken): void {
    if (this.accepts(token)) super.onStartTag(token);
  }

  override onEndTag(token: Token.TagToken): void {
    if (this.accepts(token)) super.onEndTag(token);
  }

  private accepts(token: Token.TagToken): boolean {
    if (this.made.elements < MAX_ELEMENTS || HOLDS_RAW_TEXT.has(token.tagName)) return true;
    this.onWhitespaceCharacter({ type: Token.TokenType.WHITESPACE_CHARACTER, chars: ' ', location: null });
    return false;
  }
}

/** Between the HTML parts of one message. No writer has a use for the character. */
const PART_END = '\u001d';
/** No message has more parts. */
const MOST_PARTS = 1000;

/** One text of all HTML parts of a message, in which each still ends by itself, whatever it left open. */
export function joinHtml(parts: string[]): string {
  return parts.map((part) => part.replaceAll(PART_END, '')).join(`${PART_END}<br>\n`);
}

/** What a browser would build of each part, whatever the markup. It takes time in proportion to the length. */
export function parseHtml(html: string): DefaultTreeAdapterTypes.ChildNode[] {
  const made = { elements: 0 };
  return html.split(PART_END, MOST_PARTS).flatMap((part) => {
    const parser = new BoundedParser(made);
    parser.tokenizer.write(part, true);
    return parser.document.childNodes;
  });
}
