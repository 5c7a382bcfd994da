import type { RichNode } from '@veltrane/desktop-core/records';
import { make } from '../../kit/elements.ts';
import { blocksOf, MOST_IN_A_BLOCK } from '../../kit/long-text.ts';
import { withSpacesKept } from './written-text.ts';

// The words live in the editable element alone. Formatting goes through the browser's own editing commands, which keep
// one undo history with typing.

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
  /** Told of changes that raise no edit event of their own. */
  onChange(): void;
  onFiles(files: File[]): void;
  /** So many pictures of a paste stayed out. */
  onPicturesLeftOut(count: number): void;
}

export interface RichTextEditor {
  /** A command of the bar, by name: "bold". */
  run(name: string): void;
  refresh(): void;
  focus(): void;
}

const edit = (command: string, value?: string): boolean => document.execCommand(command, false, value);

const isOn = (command: string): boolean => {
  try {
    return document.queryCommandState(command);
  } catch {
    return false;
  }
};

export const selectionIn = (body: HTMLElement): Range | null => {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  return range && body.contains(range.commonAncestorContainer) ? range : null;
};

export function select(range: Range): void {
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
}

function isInQuote(): boolean {
  const at = getSelection()?.anchorNode;
  return Boolean((at instanceof Element ? at : at?.parentElement)?.closest('[contenteditable] blockquote'));
}

/** The browser writes the line anew, and keeps the place of what is selected in it, but not that of a bare caret. */
function toggleList(command: string): void {
  const selection = getSelection();
  const isCaret = selection?.isCollapsed && selection.focusNode instanceof Text && selection.focusOffset > 0;
  if (isCaret) selection.modify('extend', 'backward', 'character');
  edit(command);
  const list = selection?.anchorNode?.parentElement?.closest<HTMLElement>('[contenteditable] :is(ul, ol)');
  if (list) list.dir = 'auto';
  if (isCaret) selection.collapseToEnd();
}

/** Quotes can stand in each other, as deep as a long exchange of letters. */
function unquote(): void {
  for (let depth = 0; depth < 20 && isInQuote(); depth += 1) edit('outdent');
}

function clearFormat(): void {
  edit('removeFormat');
  for (const list of LIST_COMMANDS) if (isOn(list)) toggleList(list);
  unquote();
  edit('formatBlock', 'div');
}

const STYLE_COMMANDS = ['bold', 'italic', 'underline', 'strikeThrough'] as const;
const LIST_COMMANDS = ['insertUnorderedList', 'insertOrderedList'] as const;
const TOGGLES = [...STYLE_COMMANDS, ...LIST_COMMANDS];

const COMMANDS: Readonly<Record<string, () => unknown>> = {
  ...Object.fromEntries(STYLE_COMMANDS.map((name) => [name, () => edit(name)])),
  ...Object.fromEntries(LIST_COMMANDS.map((name) => [name, () => toggleList(name)])),
  blockquote: () => (isInQuote() ? unquote() : edit('formatBlock', 'blockquote')),
  code: () => edit('formatBlock', 'pre'),
  removeFormat: clearFormat,
};

let isPrepared = false;

/** Tags, not styles: a message is sent without styles. */
function prepareEditing(): void {
  if (isPrepared) return;
  isPrepared = true;
  edit('styleWithCSS', 'false');
  edit('defaultParagraphSeparator', 'div');
}

function attach(options: RichTextOptions): RichTextEditor {
  const { body, bar, onChange } = options;

  const refresh = (): void => {
    for (const name of TOGGLES) {
      const button = bar.querySelector<HTMLElement>(`[data-cmd="${name}"]`);
      button?.classList.toggle('on', isOn(name));
      if (button) button.ariaPressed = String(isOn(name));
    }
  };

  const run = (name: string): void => {
    if (!options.written()) return;
    if (name === 'link') return void makeLink(options);
    const command = Object.hasOwn(COMMANDS, name) && COMMANDS[name];
    if (!command) return;
    prepareEditing();
    body.focus();
    command();
    refresh();
    onChange();
  };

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
  body.addEventListener('focus', prepareEditing);
  body.addEventListener('keyup', refresh);
  body.addEventListener('keydown', (event) => {
    if (event.key.toLowerCase() !== 'k' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    run('link');
  });
  document.addEventListener('selectionchange', () => {
    if (body.contains(document.activeElement)) refresh();
  });
  listenForPastes(options);
  return { run, refresh, focus: () => body.focus() };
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

/** An address without its scheme would be no link once it is sent. */
const wholeAddress = (typed: string): string => {
  if (/^[a-z][a-z\d+.-]*:/i.test(typed)) return typed;
  return `${/^[^/\s]+@[^/\s]+$/.test(typed) ? 'mailto:' : 'https://'}${typed}`;
};

async function makeLink({ body, askLink, written, onChange }: RichTextOptions): Promise<void> {
  const before = written();
  // Asking takes the focus, and the selection with it.
  const range = selectionIn(body)?.cloneRange();
  const address = await askLink();
  if (written() !== before) return;
  body.focus();
  if (range) select(range);
  if (!address) return;
  if (!range || range.collapsed) {
    edit('insertText', address);
    const { focusNode, focusOffset } = getSelection() ?? {};
    if (!focusNode || focusOffset === undefined) return;
    const typed = document.createRange();
    typed.setStart(focusNode, Math.max(0, focusOffset - address.length));
    typed.setEnd(focusNode, focusOffset);
    select(typed);
  }
  edit('createLink', wholeAddress(address));
  getSelection()?.collapseToEnd();
  onChange();
}

/** The browser's name for a picture that is no file anywhere. */
export const isClipboardPicture = ({ name }: File): boolean => name === 'image.png';

function listenForPastes(options: RichTextOptions): void {
  const { body, sanitise, written, onChange, onFiles, onPasting, onPicturesLeftOut } = options;
  /** A paste is no editing command: the browser's history does not know it. */
  let takeBack: (() => void) | null = null;
  body.addEventListener('input', () => {
    takeBack = null;
  });
  body.addEventListener('keydown', (event) => {
    if (!takeBack || event.key.toLowerCase() !== 'z' || event.shiftKey || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    takeBack();
    takeBack = null;
    onChange();
  });

  const pasteFormatted = async (html: string, text: string): Promise<void> => {
    const before = written();
    const place = selectionIn(body)?.cloneRange();
    const clean = await sanitise(html).catch(() => null);
    // The person may have gone on to another field, or another message.
    const range = selectionIn(body) ?? place;
    if (!range || written() !== before) return;
    takeBack = insert(range, clean ? buildNodes(clean.nodes) : text.split('\n').map(lineElement));
    onChange();
    if (clean?.images.length) onPicturesLeftOut(clean.images.length);
  };

  body.addEventListener('paste', (event) => {
    event.preventDefault();
    const files = [...(event.clipboardData?.files ?? [])];
    const [html = '', text = ''] = ['text/html', 'text/plain'].map((type) => event.clipboardData?.getData(type));
    // Copied from a spreadsheet, words come with a picture of themselves. A picture that was copied comes without words.
    const isOfWords = html !== '' && text.trim() !== '' && files.every(isClipboardPicture);
    if (files.length > 0 && !isOfWords) return onFiles(files);
    if (html) onPasting(pasteFormatted(html, text));
    else edit('insertText', withSpacesKept(text));
  });
}

/** Puts nodes in place of what is selected. Answers how to undo it. */
function insert(range: Range, nodes: Node[]): () => void {
  const removed = range.extractContents();
  const { startContainer: line } = range;
  // An empty line holds a break, which would stay below what is pasted.
  if (line instanceof Element && line.childNodes.length === 1 && line.firstElementChild?.tagName === 'BR') {
    removed.append(line.firstElementChild);
  }
  const end = document.createTextNode('');
  for (const node of [end, ...nodes.toReversed()]) range.insertNode(node);
  range.setStartAfter(end);
  range.collapse(true);
  if (document.activeElement?.contains(end)) select(range);
  return () => {
    for (const node of nodes) (node as ChildNode).remove();
    range.setStartBefore(end);
    range.insertNode(removed);
    range.collapse(false);
    select(range);
  };
}

/** The sanitiser decides which tags there are. Of their attributes only a link's address is kept. */
function buildNodes(nodes: readonly RichNode[]): Node[] {
  return nodes.flatMap((node): Node[] => {
    if (typeof node === 'string') return [document.createTextNode(node)];
    const { tag, attrs, children } = node;
    // A picture that was held back: its description keeps the sentence whole.
    if (tag.startsWith('img-')) return attrs.alt ? [document.createTextNode(String(attrs.alt))] : [];
    const element = document.createElement(tag);
    if (element instanceof HTMLAnchorElement && attrs.href !== undefined) element.href = String(attrs.href);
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
