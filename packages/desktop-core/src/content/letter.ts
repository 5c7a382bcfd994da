import libmime from 'libmime';
import type { RichNode } from '../records.ts';
import { decodeText } from './charset.ts';
import { joinHtml } from './html-tree.ts';
import type { MimePart } from './mime-parts.ts';
import { toPlainText } from './plain-text.ts';
import { sanitiseHtml } from './sanitise.ts';

/** What the sender wrote, out of all parts that hold some of it. */
export interface Letter {
  text: string;
  /** The text is the sender's own, not the words of the HTML. */
  ownText: boolean;
  /** As it came: never to be shown unsanitised. */
  html: string | null;
}

const LETTER_TYPES: ReadonlySet<string> = new Set(['text/plain', 'text/html', 'message/delivery-status']);
/** The letter once more, for programs that know these. */
const OTHER_VERSIONS: ReadonlySet<string> = new Set(['text/x-amp-html', 'text/watch-html', 'text/enriched']);
const ALTERNATIVE = 'multipart/alternative';

/**
 * Sets the letter apart from the files that came with it. A text with a name is a file, though many programs send it to
 * be shown: unless it is one of several versions of the letter, or nothing was written before it.
 */
export function setApart(parts: MimePart[]): { letter: MimePart[]; files: MimePart[] } {
  const written = new Set<MimePart>();
  const letter: MimePart[] = [];
  const files: MimePart[] = [];
  for (const part of parts) {
    if (part.type.startsWith('multipart/')) continue;
    const shown = LETTER_TYPES.has(part.type) && (part.disposition ?? 'inline') === 'inline';
    const version = versionWith(part);
    if (shown && (!part.named || version === part || !written.has(version))) {
      letter.push(part);
      for (const holder of [part, ...holdersOf(part)]) written.add(holder);
    } else if (!OTHER_VERSIONS.has(part.type) || part.parent?.type !== ALTERNATIVE || !written.has(part.parent)) {
      files.push(part);
    }
  }
  return { letter, files };
}

export function holdersOf(part: MimePart): MimePart[] {
  return part.parent ? [part.parent, ...holdersOf(part.parent)] : [];
}

/** The version of the letter that a part belongs to: all of the message, where there is only one. */
function versionWith(part: MimePart): MimePart {
  return part.parent && part.parent.type !== ALTERNATIVE ? versionWith(part.parent) : part;
}

interface Written {
  html: boolean;
  text: string;
  /** The places where this is one version among several. */
  choices: MimePart[];
}

/** Text and HTML each get every word: a part without a twin of the other kind joins both. */
export function readLetter(parts: MimePart[], { wordsOfHtml }: { wordsOfHtml: boolean }): Letter {
  const all = parts.map((part): Written => {
    const choices = holdersOf(part).filter(({ type }) => type === ALTERNATIVE);
    return { html: part.type === 'text/html', text: textOf(part), choices };
  });
  // Programs leave empty parts before and between the pictures that they send.
  const filled = all.filter(({ text }) => text.trim() !== '');
  const written = filled.length > 0 ? filled : all;
  const choices = {
    html: new Set(filled.flatMap((one) => (one.html ? one.choices : []))),
    plain: new Set(filled.flatMap((one) => (one.html ? [] : one.choices))),
  };
  const hasTwin = (one: Written) => one.choices.some((choice) => choices[one.html ? 'plain' : 'html'].has(choice));

  const text = written.flatMap((one) => (one.html ? [] : one.text)).join('\n');
  if (!written.some((one) => one.html)) return { text, ownText: true, html: null };
  const inHtml = written.filter((one) => one.html || !hasTwin(one));
  const html = joinHtml(inHtml.map((one) => (one.html ? one.text : markup(one.text))));
  if (written.every((one) => !one.html || hasTwin(one))) return { text, ownText: true, html };
  return { text: wordsOfHtml ? wordsOf(sanitiseHtml(html).nodes) : '', ownText: false, html };
}

/** The letter's text where the HTML is all there is. */
export function wordsOf(nodes: RichNode[]): string {
  return toPlainText(nodes).replace(/\n{3,}/g, '\n\n');
}

/** Such as the footer of a mailing list below an HTML letter. */
function markup(text: string): string {
  const escaped = text.replace(/[&<>]/g, (character) => `&#${character.charCodeAt(0)};`);
  return `<div>${escaped.replaceAll('\n', '<br>')}</div>`;
}

function textOf({ content, charset, flowed, delSp }: MimePart): string {
  const text = decodeText(content, charset);
  return (flowed ? libmime.decodeFlowed(text, delSp) : text).replaceAll('\r\n', '\n');
}
