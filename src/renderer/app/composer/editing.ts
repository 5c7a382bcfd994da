import type { Node as MessageNode, ResolvedPos } from 'prosemirror-model';
import type { Command, EditorState, Transaction } from 'prosemirror-state';
import { BOXES, blockType, styleType } from './message-schema.ts';

// What buttons and keys do to a message. Nothing here knows the page.

const STYLES: Readonly<Record<string, string>> = { bold: 'b', italic: 'i', underline: 'u', strikeThrough: 'strike' };
const LISTS: Readonly<Record<string, string>> = { insertUnorderedList: 'ul', insertOrderedList: 'ol' };

/** Commands that are on or off where the caret stands. */
export const TOGGLES = [...Object.keys(STYLES), ...Object.keys(LISTS)];

/** A place in each line that is selected. */
function selectedLines({ doc, selection }: EditorState | Transaction): ResolvedPos[] {
  const lines: ResolvedPos[] = [];
  doc.nodesBetween(selection.from, selection.to, (node, at) => {
    if (node.isTextblock) lines.push(doc.resolve(at + 1));
  });
  return lines;
}

/** The depth of the innermost of these around a place. Zero: there is none. */
function depthOf(place: ResolvedPos, tags: readonly string[]): number {
  let { depth } = place;
  while (depth > 0 && !tags.includes(place.node(depth).type.name)) depth -= 1;
  return depth;
}

const listAround = (line: ResolvedPos): string => line.node(depthOf(line, ['ul', 'ol'])).type.name;

export function isOn(state: EditorState, name: string): boolean {
  const list = LISTS[name];
  const lines = selectedLines(state);
  if (list) return lines.length > 0 && lines.every((line) => listAround(line) === list);
  const style = styleType(STYLES[name] ?? '');
  const { from, to, empty, $from } = state.selection;
  if (empty) return style.isInSet(state.storedMarks ?? $from.marks()) !== undefined;
  const isWithout: boolean[] = [];
  state.doc.nodesBetween(from, to, (node, at) => {
    const words = node.text?.slice(Math.max(0, from - at), to - at).trim();
    if (words) isWithout.push(!style.isInSet(node.marks));
  });
  return isWithout.length > 0 && !isWithout.includes(true);
}

/** Takes the selected lines out of everything of these kinds, which can stand in each other. */
function leave(tr: Transaction, tags: readonly string[]): void {
  for (;;) {
    const lines = selectedLines(tr);
    const first = lines.find((line) => depthOf(line, tags) > 0);
    if (!first) return;
    const box = first.node(depthOf(first, tags));
    const last = lines.findLast((line) => line.node(depthOf(first, tags)) === box);
    const range = first.blockRange(last, (node) => node === box);
    const target = range && ProseMirror.liftTarget(range);
    if (!range || target === null) return;
    tr.lift(range, target);
  }
}

/** Item by item: the lists inside an item stay lists. */
function leaveLists(tr: Transaction): void {
  for (;;) {
    const line = selectedLines(tr).find((each) => depthOf(each, ['li']) > 0);
    if (!line) return;
    const at = ProseMirror.EditorState.create({ doc: tr.doc, selection: ProseMirror.TextSelection.near(line) });
    const wasLifted = ProseMirror.liftListItem(blockType('li'))(at, ({ steps }) => {
      for (const step of steps) tr.step(step);
    });
    if (!wasLifted) return;
  }
}

const toggleList =
  (tag: string): Command =>
  (state, dispatch) => {
    const { tr } = state;
    const lines = selectedLines(tr);
    const lists = lines.map(listAround);
    if (lists.every((list) => list === 'ul' || list === 'ol') && lists.some((list) => list !== tag)) {
      for (const line of lines) tr.setNodeMarkup(line.before(depthOf(line, ['ul', 'ol'])), blockType(tag));
    } else {
      leaveLists(tr);
      const [first, last] = [selectedLines(tr)[0], selectedLines(tr).at(-1)];
      const range = lists.includes('doc') && first?.blockRange(last);
      if (range) ProseMirror.wrapRangeInList(tr, range, blockType(tag));
    }
    dispatch?.(tr);
    return true;
  };

const toggleQuote: Command = (state, dispatch) => {
  const { tr } = state;
  const isQuoted = selectedLines(tr).every((line) => depthOf(line, ['blockquote']) > 0);
  leave(tr, ['blockquote']);
  const range = !isQuoted && selectedLines(tr)[0]?.blockRange(selectedLines(tr).at(-1));
  const quote = range && ProseMirror.findWrapping(range, blockType('blockquote'));
  if (quote) tr.wrap(range, quote);
  dispatch?.(tr);
  return true;
};

/** The selected lines become one block of code, or leave the one that they stand in. */
const toggleCode: Command = (state, dispatch) => {
  // All that is selected by Ctrl+A stands in no line of its own.
  const { tr, selection } = state;
  const { $from, $to } = tr.setSelection(ProseMirror.TextSelection.between(selection.$from, selection.$to)).selection;
  if ($from.sameParent($to) && $from.parent.type.spec.code) leaveCode(tr);
  else if ($from.sameParent($to)) tr.setBlockType($from.pos, $to.pos, blockType('pre'));
  else joinAsCode(tr);
  dispatch?.(tr);
  return true;
};

function leaveCode(tr: Transaction): void {
  const { $from, $to } = tr.selection;
  const text = $from.parent.textBetween(0, $from.parent.content.size, '', '\n');
  const start = text.slice(0, $from.parentOffset).lastIndexOf('\n');
  const end = text.indexOf('\n', $to.parentOffset);
  const first = $from.start();
  // From the back, so that the places before stay what they are.
  if (end !== -1) tr.delete(first + end, first + end + 1).split(first + end);
  if (start !== -1) tr.delete(first + start, first + start + 1).split(first + start);
  // A line break was one place, the border between two blocks is two.
  const moved = start === -1 ? 0 : 1;
  tr.setSelection(ProseMirror.TextSelection.create(tr.doc, $from.pos + moved, $to.pos + moved));
  tr.setBlockType($from.pos + moved, $to.pos + moved, blockType('div'));
}

function joinAsCode(tr: Transaction): void {
  const lines = selectedLines(tr);
  const range = lines[0]?.blockRange(lines.at(-1));
  if (!range) return;
  const words = tr.doc.textBetween(range.start, range.end, '\n', '\n');
  tr.replaceWith(range.start, range.end, blockType('pre').create(null, words ? tr.doc.type.schema.text(words) : null));
  tr.setSelection(ProseMirror.TextSelection.create(tr.doc, range.start + 1, range.start + 1 + words.length));
}

/** All but links, which are no look of words. */
const clearFormat: Command = (state, dispatch) => {
  const { tr } = state;
  const { from, to } = state.selection;
  for (const style of Object.values(state.schema.marks)) if (style.name !== 'a') tr.removeMark(from, to, style);
  leaveLists(tr);
  leave(tr, BOXES);
  tr.setBlockType(tr.selection.from, tr.selection.to, blockType('div')).setStoredMarks([]);
  dispatch?.(tr);
  return true;
};

/** Lists and quotes that come to stand side by side are one. */
const joining = (command: Command): Command => ProseMirror.autoJoin(command, ['ul', 'ol', 'blockquote']);

/** Words of which some are bold become bold, as elsewhere. */
const toggleStyle = (tag: string): Command =>
  ProseMirror.toggleMark(styleType(tag), null, { removeWhenPresent: false });

export const COMMANDS: Readonly<Record<string, Command>> = {
  ...Object.fromEntries(Object.entries(STYLES).map(([name, tag]) => [name, toggleStyle(tag)])),
  ...Object.fromEntries(Object.entries(LISTS).map(([name, tag]) => [name, joining(toggleList(tag))])),
  blockquote: joining(toggleQuote),
  code: toggleCode,
  removeFormat: clearFormat,
  undo: ProseMirror.undo,
  redo: ProseMirror.redo,
};

/** The second empty line at the end of a block of code leaves it. */
const leaveCodeByEnter: Command = (state, dispatch) => {
  const { $from, empty } = state.selection;
  const { content, type } = $from.parent;
  if (!empty || !type.spec.code || $from.parentOffset < content.size) return false;
  if (!$from.parent.textBetween(0, content.size, '', '\n').endsWith('\n\n')) return false;
  const tr = state.tr.delete($from.pos - 1, $from.pos);
  leaveCode(tr);
  dispatch?.(tr.scrollIntoView());
  return true;
};

/** Out of a list or a quote, also in its middle. */
const leaveByEmptyLine: Command = (state, dispatch) =>
  state.selection.empty && state.selection.$from.parent.content.size === 0 && ProseMirror.lift(state, dispatch);

/** The next line goes on as this one was written. */
const nextLine: Command = (state, dispatch) => {
  const split = ProseMirror.splitBlockAs((line) => (line.type.name === 'p' ? { type: line.type } : null));
  // All that is selected by Ctrl+A stands in no line of its own.
  const { $from, $to } = state.selection;
  const inLines = state.tr.setSelection(ProseMirror.TextSelection.between($from, $to));
  return split(state.apply(inLines), (tr) => {
    const styles = state.storedMarks ?? ($to.parentOffset > 0 && $from.marks());
    dispatch?.(styles ? tr.ensureMarks(styles) : tr);
  });
};

const breakLine: Command = (state, dispatch) => {
  dispatch?.(state.tr.replaceSelectionWith(blockType('br').create()).scrollIntoView());
  return true;
};

/** At the beginning of an item, its mark goes first. */
const leaveListBackwards: Command = (state, dispatch) => {
  const { $from, empty } = state.selection;
  if (!empty || $from.parentOffset > 0 || $from.node(-1)?.type.name !== 'li' || $from.index(-1) > 0) return false;
  return ProseMirror.liftListItem(blockType('li'))(state, dispatch);
};

/** The block before or after the one that the caret stands in. */
const beside = ({ selection: { $from } }: EditorState, by: -1 | 1): MessageNode | null | undefined =>
  $from.node(-1)?.maybeChild($from.index(-1) + by);

/** A table is marked first, and then goes whole: its cells take no line in. */
const markTable =
  (by: -1 | 1, mark: Command): Command =>
  (state, dispatch, view) =>
    beside(state, by)?.type.spec.isolating === true && mark(state, dispatch, view);

/** The words join the line before, also one that ends a list or a quote, which would first take the line in. */
const joinLineBefore: Command = (state, dispatch, view) =>
  Boolean(beside(state, -1)?.content.size) && ProseMirror.joinTextblockBackward(state, dispatch, view);

/** The words of the next line join this one. Below an empty line, they stay in their list or quote. */
const joinLineAfter: Command = (state, dispatch, view) => {
  const { $from } = state.selection;
  if ($from.parent.content.size > 0) return ProseMirror.joinTextblockForward(state, dispatch, view);
  if (!ProseMirror.joinTextblockForward(state, undefined, view)) return false;
  const next = ProseMirror.Selection.near(state.doc.resolve($from.after()));
  dispatch?.(state.tr.setSelection(next).deleteRange($from.before(), $from.after()).scrollIntoView());
  return true;
};

// Ctrl+Enter sends.
const { 'Mod-Enter': _sends, Backspace: backspace, Delete: del, ...libraryKeys } = ProseMirror.baseKeymap;
const no: Command = () => false;
const deleteBackwards = ProseMirror.chainCommands(
  leaveListBackwards,
  markTable(-1, ProseMirror.selectNodeBackward),
  joinLineBefore,
  backspace ?? no,
);
const deleteForwards = ProseMirror.chainCommands(markTable(1, ProseMirror.selectNodeForward), joinLineAfter, del ?? no);

export const KEYS: Readonly<Record<string, Command>> = {
  ...libraryKeys,
  'Shift-Enter': ProseMirror.chainCommands(ProseMirror.newlineInCode, breakLine),
  Enter: ProseMirror.chainCommands(
    leaveCodeByEnter,
    ProseMirror.newlineInCode,
    ProseMirror.splitListItemKeepMarks(blockType('li')),
    ProseMirror.createParagraphNear,
    leaveByEmptyLine,
    nextLine,
  ),
  Backspace: deleteBackwards,
  'Mod-Backspace': deleteBackwards,
  'Shift-Backspace': deleteBackwards,
  Delete: deleteForwards,
  'Mod-Delete': deleteForwards,
};
