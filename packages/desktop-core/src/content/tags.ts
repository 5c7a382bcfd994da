/** Every tag that leaves the sanitiser. The page keeps a list of its own and draws no others. */
const INLINE = 'span br b strong i em u s strike small sub sup code a font';
const BLOCK =
  'p div hr h1 h2 h3 h4 h5 h6 blockquote pre ul ol li table thead tbody tfoot tr td th caption col colgroup figure figcaption center address';

export const BLOCK_TAGS: ReadonlySet<string> = new Set(BLOCK.split(' '));
export const ALLOWED_TAGS: ReadonlySet<string> = new Set([...INLINE.split(' '), ...BLOCK_TAGS]);

/** Tags without content of their own. */
export const EMPTY_TAGS: ReadonlySet<string> = new Set(['br', 'hr', 'col']);

/** Refused tags that stand on lines of their own: a plain block takes their place, or words would run together. */
export const REPLACED_BY_DIV: ReadonlySet<string> = new Set(
  'article aside details dialog dd dir dl dt fieldset footer form header hgroup legend listing main menu nav plaintext search section summary xmp'.split(
    ' ',
  ),
);

/** Refused tags whose text is no part of the message. */
export const DROPPED_WITH_TEXT: ReadonlySet<string> = new Set(
  'script style template title meta link base basefont bgsound button input select textarea option optgroup datalist keygen meter progress iframe frame frameset noframes noembed object embed applet param'.split(
    ' ',
  ),
);
