import type { RichNode } from '@veltrane/desktop-core/records';
import type { Mark, Node as MessageNode, Slice } from 'prosemirror-model';
import type { EditorState, Transaction } from 'prosemirror-state';
import type { Transform } from 'prosemirror-transform';
import type { EditorView, NodeView } from 'prosemirror-view';
import { make } from '../../kit/elements.ts';
import { blocksOf, MOST_IN_A_BLOCK } from '../../kit/long-text.ts';
import { counted } from '../../kit/words.ts';
import { asSent } from './as-sent.ts';
import { COMMANDS, isOn, KEYS, TOGGLES } from './editing.ts';
import { blockType, messageSchema, styleType } from './message-schema.ts';
import { withSpacesKept } from './written-text.ts';

// The editor library holds the message as a tree and draws it: nothing else touches the editable element. Whatever a
// script writes there all the same is read as typing, once that script has ended.

interface RichTextOptions {
  body: HTMLElement;
  /** Its buttons name their command in `data-cmd`. */
  bar: HTMLElement;
  /** Pasted HTML becomes a tree of harmless nodes. No markup is ever put into the page. */
  sanitise(html: string): Promise<{ nodes: RichNode[]; images: unknown[] }>;
  askLink(): Promise<string | null>;
  /** Names what is being written; null for nothing. What arrives after it has changed is dropped. */
  written(): unknown;
  /** A formatted paste is in the message when this answers. */
  onPasting(pasted: Promise<void>): void;
  /** A person changed the message, by typing or otherwise. */
  onChange(): void;
  onFiles(files: File[]): void;
  /** Something was left out. */
  onNotice(words: string): void;
}

export interface RichTextEditor {
  /** A command of the bar, by name: "bold". */
  run(name: string): void;
  refresh(): void;
  focus(): void;
}

/** The one editor of the page. */
let view: EditorView;

const reader = ProseMirror.DOMParser.fromSchema(messageSchema);

/** No caret can stand beside a table or a rule. */
const isClosed = (block: MessageNode | null) => block?.isLeaf || block?.type.spec.isolating;

/** There is always a line above and below. */
function withOuterLines<Change extends Transform>(tr: Change): Change {
  if (isClosed(tr.doc.lastChild)) tr.insert(tr.doc.content.size, blockType('div').create());
  if (isClosed(tr.doc.firstChild)) tr.insert(0, blockType('div').create());
  return tr;
}

const PLUGINS = [
  ProseMirror.history(),
  new ProseMirror.Plugin({
    appendTransaction(transactions, _before, { tr }) {
      return transactions.some(({ docChanged }) => docChanged) && withOuterLines(tr).docChanged ? tr : null;
    },
  }),
];

function stateOf(content: Node): EditorState {
  const { doc } = withOuterLines(new ProseMirror.Transform(reader.parse(content)));
  return ProseMirror.EditorState.create({ doc, plugins: PLUGINS });
}

/** Puts another message into the editor, with a history of its own. No edit of a person. */
export function writeBody(content: Node): void {
  view.updateState(stateOf(content));
  chooseSides();
}

/** The message as it is sent and kept. */
export const bodyAsSent = (): HTMLElement => asSent(view.state.doc);

export function selectedWords(): string {
  const { from, to } = view.state.selection;
  return view.state.doc.textBetween(from, to, '\n', '\n');
}

/** Undo takes this back alone, not with the letters typed around it. */
const inOneStep = (tr: Transaction): void => view.dispatch(tr.setMeta('uiEvent', 'command').scrollIntoView());

/** Plain text, written as the words beside it. Its first and last line join those that it is put into. */
function linesOf(text: string, styles: readonly Mark[]): Slice {
  const lines = text
    .split(/\r\n?|\n/)
    .map((line) => blockType('div').create(null, line ? messageSchema.text(line, styles) : null));
  return new ProseMirror.Slice(ProseMirror.Fragment.from(lines), 1, 1);
}

function typeIn(text: string, tr = view.state.tr): void {
  const { $from } = tr.selection;
  if ($from.parent.type.spec.code) tr.insertText(text.replace(/\r\n?/g, '\n'));
  else tr.replaceSelection(linesOf(text, view.state.storedMarks ?? $from.marks()));
  inOneStep(tr);
}

/** In the place of what is selected, and as typing: it is saved, and Undo takes it back. */
export function insertWords(text: string): void {
  typeIn(text);
  view.focus();
}

/** In the place of everything above the line that `isEnd` knows; without such a line, of the whole message. */
export function replaceWords(text: string, isEnd: (line: string) => boolean): void {
  const { doc, tr } = view.state;
  let end = doc.content.size;
  doc.descendants((node, at) => {
    if (end === doc.content.size && node.isTextblock && isEnd(node.textContent)) end = at;
    return end === doc.content.size;
  });
  const first = ProseMirror.Selection.atStart(doc).from;
  const last = ProseMirror.Selection.near(doc.resolve(end), -1).to;
  tr.setSelection(ProseMirror.TextSelection.create(doc, first, Math.max(first, last)));
  typeIn(end === doc.content.size ? text : `${text}\n`, tr);
  view.focus();
}

/** Their marks and lines stand where their words begin. */
const SIDED_BLOCKS = ['blockquote', 'ul', 'ol'];

function sided(tag: string): NodeView {
  const dom = document.createElement(tag);
  return { dom, contentDOM: dom, ignoreMutation: ({ type }) => type === 'attributes' };
}

/** Once the words are in: set before, each line that is added would make the engine look through the letters anew. */
function chooseSides(): void {
  for (const block of view.dom.querySelectorAll<HTMLElement>(':is(blockquote, ul, ol):not([dir])')) block.dir = 'auto';
}

function attach(options: RichTextOptions): RichTextEditor {
  const { body, bar, written, onChange } = options;

  const refresh = (): void => {
    for (const name of TOGGLES) {
      const button = bar.querySelector<HTMLElement>(`[data-cmd="${name}"]`);
      const on = isOn(view.state, name);
      button?.classList.toggle('on', on);
      if (button) button.ariaPressed = String(on);
    }
  };

  const run = (name: string): void => {
    if (!written()) return;
    if (name === 'link') return void makeLink(options);
    if (!Object.hasOwn(COMMANDS, name)) return;
    view.focus();
    COMMANDS[name]?.(view.state, inOneStep);
  };
  /** Also when nothing is left to undo: the engine would look for something itself. */
  const key = (name: string) => () => {
    run(name);
    return true;
  };

  view = new ProseMirror.EditorView(
    { mount: body },
    {
      state: stateOf(document.createDocumentFragment()),
      plugins: [
        ProseMirror.keymap({
          'Mod-z': key('undo'),
          'Mod-Shift-z': key('redo'),
          'Mod-y': key('redo'),
          'Mod-b': key('bold'),
          'Mod-i': key('italic'),
          'Mod-u': key('underline'),
          'Mod-k': key('link'),
        }),
        ProseMirror.keymap(KEYS),
      ],
      nodeViews: Object.fromEntries(SIDED_BLOCKS.map((tag) => [tag, () => sided(tag)])),
      clipboardTextSerializer: ({ content }) => content.textBetween(0, content.size, '\n', '\n'),
      dispatchTransaction(tr) {
        const before = view.state;
        // Commands, and what the library itself cuts and drops.
        const isOneStep = tr.getMeta('uiEvent') !== undefined;
        let state = before.apply(isOneStep ? ProseMirror.closeHistory(tr) : tr);
        if (isOneStep) state = state.apply(ProseMirror.closeHistory(state.tr));
        view.updateState(state);
        refresh();
        if (state.doc === before.doc) return;
        chooseSides();
        onChange();
      },
      handleDOMEvents: {
        paste(_view, event) {
          event.preventDefault();
          paste(options, event.clipboardData);
          return true;
        },
        // What comes from elsewhere takes the way of a paste: its markup would go past the sanitiser. Files go another way.
        drop(_view, event) {
          if (view.dragging) return false;
          event.preventDefault();
          const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
          if (!place || event.dataTransfer?.files.length) return true;
          const { doc, tr } = view.state;
          view.dispatch(tr.setSelection(ProseMirror.Selection.near(doc.resolve(place.pos))));
          view.focus();
          paste(options, event.dataTransfer);
          return true;
        },
      },
    },
  );

  // On the press, not the click: by then the words would no longer be selected.
  bar.addEventListener('mousedown', (event) => {
    const button = event.target instanceof Element && event.target.closest<HTMLElement>('[data-cmd]');
    if (!button) return;
    event.preventDefault();
    run(button.dataset.cmd ?? '');
  });
  bar.addEventListener('click', (event) => {
    // From the keyboard there is no press.
    const button = event.target instanceof Element && event.target.closest<HTMLElement>('[data-cmd]');
    if (button && event.detail === 0) run(button.dataset.cmd ?? '');
  });
  walkByArrows(bar);
  return { run, refresh, focus: () => view.focus() };
}

/** Tab stops at one of the buttons, and the arrow keys go on from there: Send is not a dozen presses away. */
function walkByArrows(bar: HTMLElement): void {
  const buttons = [...bar.querySelectorAll('button')];
  const stopAt = (stop: HTMLButtonElement | undefined): void => {
    for (const button of buttons) button.tabIndex = button === stop ? 0 : -1;
  };
  stopAt(buttons[0]);
  bar.addEventListener('keydown', (event) => {
    const by = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    const here = buttons.findIndex((button) => button.matches(':focus'));
    if (!by || here === -1) return;
    event.preventDefault();
    const next = buttons.at((here + by) % buttons.length);
    stopAt(next);
    next?.focus();
  });
}

/** What stands before an address that is no web page. `wiki:8080` is a computer and its door. */
const schemeOf = (typed: string): string | undefined =>
  /^(?:tel|sms|[a-z][a-z\d+.-]*(?=:(?!\d+(?:[/?#]|$)))):/i.exec(typed)?.[0].toLowerCase();

/** An address without its scheme would be no link once it is sent. */
const wholeAddress = (typed: string): string => {
  if (schemeOf(typed)) return typed;
  return `${/^[^/\s]+@[^/\s]+$/.test(typed) ? 'mailto:' : 'https://'}${typed}`;
};

const SENT_SCHEMES = ['http:', 'https:', 'mailto:'];

async function makeLink({ askLink, written, onNotice }: RichTextOptions): Promise<void> {
  const before = written();
  const address = await askLink();
  if (written() !== before) return;
  view.focus();
  if (!address) return;
  const { tr, selection } = view.state;
  const { from, empty } = selection;
  if (empty) tr.insertText(address);
  const to = empty ? from + address.length : selection.to;
  const scheme = schemeOf(address);
  if (scheme && !SENT_SCHEMES.includes(scheme)) {
    onNotice(`A link to “${scheme}” is not sent. Only web and mail addresses are.`);
  } else {
    tr.addMark(from, to, styleType('a').create({ href: wholeAddress(address) }));
  }
  inOneStep(tr.setSelection(ProseMirror.TextSelection.create(tr.doc, to)));
}

/** The browser's name for a picture that is no file anywhere. */
export const isClipboardPicture = ({ name }: File): boolean => name === 'image.png';

function paste(options: RichTextOptions, data: DataTransfer | null): void {
  const files = [...(data?.files ?? [])];
  const [html = '', text = ''] = ['text/html', 'text/plain'].map((type) => data?.getData(type));
  // Copied from a spreadsheet, words come with a picture of themselves. A picture that was copied comes without words.
  const isOfWords = html !== '' && text.trim() !== '' && files.every(isClipboardPicture);
  if (files.length > 0 && !isOfWords) options.onFiles(files);
  else if (html) options.onPasting(pasteFormatted(options, html, text));
  else typeIn(text);
}

async function pasteFormatted({ sanitise, written, onNotice }: RichTextOptions, html: string, text: string) {
  const before = written();
  const clean = await sanitise(html).catch(() => null);
  if (written() !== before) return;
  const { tr } = view.state;
  // Code has no look of its own.
  if (!clean || (text && tr.selection.$from.parent.type.spec.code)) return typeIn(text);
  // What was copied here has its spaces as they are; elsewhere they are those of the markup.
  const preserveWhitespace = html.includes('data-pm-slice');
  const { content } = reader.parse(make('div', '', ...buildNodes(clean.nodes)), { preserveWhitespace });
  // Below a table or a rule one goes on writing in a line of its own.
  const { firstChild, lastChild } = content;
  const pasted = isClosed(lastChild) ? content.addToEnd(blockType('div').create()) : content;
  // Tables stay closed: their cells would run into the line that they are pasted into.
  const start = tr.selection.from;
  tr.replaceSelection(ProseMirror.Slice.maxOpen(pasted, false));
  // The reader takes the spaces at both ends of the words for those of the markup.
  if (/\S/.test(text) && text.endsWith(' ') && lastChild?.isTextblock && !/\s$/.test(lastChild.textContent)) {
    tr.insertText(' ');
  }
  if (text.startsWith(' ') && firstChild?.isTextblock && !/^\s/.test(firstChild.textContent)) tr.insertText(' ', start);
  inOneStep(tr);
  const { length } = clean.images;
  if (length === 1) {
    onNotice('One image was left out — pasted images are not sent. Attach the file instead.');
  } else if (length > 1) {
    onNotice(`${counted(length, 'image')} were left out — pasted images are not sent. Attach them instead.`);
  }
}

/** The sanitiser decides which tags there are. Of their attributes only a link's address and a cell's reach are kept. */
function buildNodes(nodes: readonly RichNode[]): Node[] {
  return nodes.flatMap((node): Node[] => {
    if (typeof node === 'string') return [document.createTextNode(node)];
    const { tag, attrs, children } = node;
    // A picture that was held back: its description keeps the sentence whole.
    if (tag.startsWith('img-')) return attrs.alt ? [document.createTextNode(String(attrs.alt))] : [];
    const element = document.createElement(tag);
    if (element instanceof HTMLAnchorElement && attrs.href !== undefined) element.href = String(attrs.href);
    for (const name of ['colspan', 'rowspan']) if (attrs[name]) element.setAttribute(name, String(attrs[name]));
    element.append(...buildNodes(children));
    return [element];
  });
}

const lineElement = (text: string): HTMLElement => make('div', '', withSpacesKept(text) || make('br'));

/** What the composer writes itself, with lines that begin with ">" as quotes. Never for what a person types. */
function fromPrefill(text: string | null | undefined): DocumentFragment {
  const content = document.createDocumentFragment();
  let quote: HTMLElement | null = null;
  for (const line of (text ?? '').split('\n')) {
    if (!line.startsWith('>')) {
      quote = null;
      content.append(lineElement(line));
      continue;
    }
    if (!quote) {
      quote = make('blockquote');
      content.append(quote);
    }
    const words = line.replace(/^>\s?/, '');
    quote.append(...(words.length > MOST_IN_A_BLOCK ? blocksOf(words) : [words]).map(lineElement));
  }
  // Last: set before, every line that is added would make the engine look through the letters anew.
  for (const each of content.querySelectorAll('blockquote')) each.dir = 'auto';
  return content;
}

export const VtrEditor = Object.freeze({ attach, buildNodes, fromPrefill, COMMANDS });
