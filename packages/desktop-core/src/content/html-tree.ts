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
  private elements = 0;

  constructor() {
    super({
      // Nothing runs here, so what stands in <noscript> is what the reader should see.
      scriptingEnabled: false,
      treeAdapter: {
        ...defaultTreeAdapter,
        createElement: (...element) => {
          this.elements += 1;
          return defaultTreeAdapter.createElement(...element);
        },
      },
    });
  }

  override onStartTag(token: Token.TagToken): void {
    if (this.accepts(token)) super.onStartTag(token);
  }

  override onEndTag(token: Token.TagToken): void {
    if (this.accepts(token)) super.onEndTag(token);
  }

  private accepts(token: Token.TagToken): boolean {
    if (this.elements < MAX_ELEMENTS || HOLDS_RAW_TEXT.has(token.tagName)) return true;
    this.onWhitespaceCharacter({ type: Token.TokenType.WHITESPACE_CHARACTER, chars: ' ', location: null });
    return false;
  }
}

/** The tree a browser would build, whatever the markup. Building it takes time in proportion to its length. */
export function parseHtml(html: string): DefaultTreeAdapterTypes.Document {
  const parser = new BoundedParser();
  parser.tokenizer.write(html, true);
  return parser.document;
}
