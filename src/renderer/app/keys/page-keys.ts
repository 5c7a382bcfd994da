import { closeTopCard, topCard } from '../../kit/cards.ts';
import { $ } from '../../kit/elements.ts';
import { laterToday } from '../../kit/times.ts';
import { sendDraft } from '../composer/sending.ts';
import { syncNow } from '../fetching/get-mail.ts';
import { isSoloWindow, type Row } from '../state.ts';
import { armDelete } from '../triage/deleting.ts';
import { openMove } from '../triage/moving.ts';
import { toggleStar } from '../triage/stars.ts';
import { markDone, snoozeThread, targetThread } from '../triage/triage.ts';
import { isTypingOn, typingBegins, typingEnds } from '../typing-on.ts';
import { comeToMail } from '../views.ts';
import { openKeySheet } from './key-sheet.ts';
import { stepFocus } from './list-steps.ts';
import { stepRail } from './panes.ts';

const writesHere = (element: Element | null): boolean =>
  element instanceof HTMLElement && (element.isContentEditable || element.matches('input, textarea, select'));

export async function findInMail(): Promise<void> {
  await comeToMail();
  const box = $('q', HTMLInputElement);
  box.focus();
  box.select();
}

/** Held down, these would act again and again, and answer what a second press is asked for. */
function actsOnce(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, metaKey } = event;
  if (key === 'Enter') return Boolean(document.activeElement?.closest('button, summary'));
  const isChord = (ctrlKey || altKey || metaKey) && !event.getModifierState('AltGraph');
  // Undo, Paste and their like are held to go on.
  return /^F\d+$/.test(key) || (isChord && /^(?![acvxyz])[\p{L}\d]$/iu.test(key));
}

/** Keys that mean the same wherever they are pressed. */
function pageKey(event: KeyboardEvent): void {
  const { key, altKey } = event;
  const command = event.ctrlKey || event.metaKey;
  const at = document.activeElement;
  if (event.repeat && actsOnce(event)) {
    // The menu hears only what the page leaves alone.
    event.preventDefault();
  } else if (key === 'Enter' && command && !$('composer').hidden) {
    event.preventDefault();
    typingBegins();
    if (!event.repeat) void sendDraft();
  } else if (key === 'F9' && !isSoloWindow()) {
    // As the button, which says how it went. The menu's own way is silent.
    event.preventDefault();
    void syncNow();
  } else if (key === 'Escape') {
    void closeTopCard();
  } else if ((key === 'ArrowDown' || key === 'ArrowUp') && !command && !altKey && !event.defaultPrevented) {
    // The row that holds the keyboard, whatever the key was sent to.
    const by = key === 'ArrowDown' ? 1 : -1;
    if (!writesHere(at) && (stepFocus(by) || stepRail(by))) event.preventDefault();
  }
}

/** What a single key does to a conversation. */
const TRIAGE_KEYS: Record<string, (row: Row) => unknown> = {
  Delete: (row) => armDelete(row),
  Backspace: markDone,
  e: markDone,
  h: (row) => snoozeThread(row, laterToday()),
  Insert: toggleStar,
};

/** Nobody who is in the middle of a sentence goes to another pane or row. */
const leavesOffTyping = ({ key, ctrlKey, altKey }: KeyboardEvent): boolean =>
  /^(?:F\d+|Tab|Arrow\w+)$/.test(key) || ((ctrlKey || altKey) && /^\w$/.test(key));

/** Single keys act only where nobody is typing and nothing covers the mail. */
function triageKey(event: KeyboardEvent): void {
  if (leavesOffTyping(event)) typingEnds();
  if (isTypingOn()) return;
  const { key, ctrlKey, shiftKey } = event;
  const at = document.activeElement;
  if (event.defaultPrevented || event.altKey || event.metaKey || writesHere(at) || topCard()) return;
  const everywhere = key === 'F3' && !ctrlKey && !shiftKey ? findInMail : key === '?' && !ctrlKey ? openKeySheet : null;
  if (everywhere) {
    event.preventDefault();
    everywhere();
    return;
  }
  if ($('mail').hidden || at?.closest('[role="menu"]') || (at !== document.body && !at?.closest('#list, #reader')))
    return;
  const act = ctrlKey
    ? shiftKey && key.toLowerCase() === 'v'
      ? openMove
      : null
    : TRIAGE_KEYS[key.length === 1 ? key.toLowerCase() : key];
  // It means nothing here: somebody writes, and an E or an H further on is part of a word.
  if (!act && !ctrlKey && /^\p{L}$/u.test(key)) typingBegins();
  const row = act && targetThread();
  if (!row) return;
  event.preventDefault();
  // A key held down would tidy one conversation after the other, and be its own second press of Delete.
  if (!event.repeat) void act(row);
}

for (const handle of [pageKey, triageKey]) document.addEventListener('keydown', handle);
