import type { KeyPress } from '../key-press.ts';
import type { World } from './world.ts';

/**
 * A key goes to an open menu, then to the page, then to the engine's own editing, and only then to the program's menu.
 * The page is heard first, so what it has used is known; without this the engine would save the page at Ctrl+S or open
 * one of its own windows at Ctrl+N.
 *
 * The viewer of PDF files is no page of ours: there the program is heard first, and Escape is the program's too.
 */
export function watchKeys(world: Pick<World, 'post' | 'hearLast' | 'keyTaker'>, inViewer: boolean): void {
  const EDITING = new Set(['Z', 'Y', 'X', 'C', 'V', 'A']);
  const RICH_EDITING = new Set(['B', 'I', 'U']);
  /** Keys that the engine would answer by leaving the page or opening a tool of its own. */
  const ENGINE_CHORDS = new Set([
    'Alt+ArrowLeft',
    'Alt+ArrowRight',
    'Alt+Home',
    'Ctrl+Shift+Delete',
    'Shift+Escape',
    'Ctrl+ArrowUp',
    'Ctrl+ArrowDown',
  ]);
  /** Alt was pressed and nothing since. */
  let onlyAlt = false;

  const keyName = (event: KeyboardEvent): string => {
    // The letter printed on the key, for layouts whose letters are not Latin and for digits under Shift.
    const printed = /^(?:Key|Digit)(.)$/.exec(event.code)?.[1];
    if (printed && (event.shiftKey || event.key.charCodeAt(0) > 126)) return printed;
    if (event.key === ' ') return 'Space';
    return event.key.length === 1 ? event.key.toUpperCase() : event.key;
  };

  const pressOf = (event: KeyboardEvent, name: string): KeyPress => {
    const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
    const held = [control && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Meta'];
    return { chord: [...held.filter(Boolean), name].join('+'), type: 'keyDown', key, code, control, alt, shift, meta };
  };

  const isWriting = (): { plain: boolean; rich: boolean } => {
    const place = document.activeElement;
    const rich = place instanceof HTMLElement && place.isContentEditable;
    const plain = place instanceof HTMLTextAreaElement || place instanceof HTMLInputElement;
    return { plain, rich };
  };

  const belongsToEditing = (event: KeyboardEvent, key: string): boolean => {
    if (!event.ctrlKey || event.altKey) return false;
    if (EDITING.has(key)) return true;
    const { plain, rich } = isWriting();
    return (rich && RICH_EDITING.has(key) && !event.shiftKey) || ((rich || plain) && key.startsWith('Arrow'));
  };

  const isCommand = (event: KeyboardEvent, key: string, chord: string): boolean => {
    if (chord === 'Alt+F4') return false;
    if (/^F\d+$/.test(key) || key.startsWith('Browser') || ENGINE_CHORDS.has(chord)) return true;
    return (event.ctrlKey || event.altKey || event.metaKey) && key.length === 1;
  };

  /** The press, when it is neither text nor editing. */
  const commandIn = (event: KeyboardEvent): KeyPress | undefined => {
    if (!event.isTrusted || event.defaultPrevented || event.getModifierState('AltGraph')) return undefined;
    const name = keyName(event);
    const press = pressOf(event, name);
    return !belongsToEditing(event, name) && isCommand(event, name, press.chord) ? press : undefined;
  };

  if (inViewer) {
    const take = (event: KeyboardEvent) => {
      const press = event.key === 'Escape' ? pressOf(event, event.key) : commandIn(event);
      if (!press) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      world.post('key', press);
    };
    window.addEventListener('keydown', take, true);
    return;
  }

  const offerToMenu = (event: KeyboardEvent) => {
    onlyAlt = event.key === 'Alt';
    if (!event.isTrusted || !world.keyTaker?.(event)) return;
    onlyAlt = false;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', offerToMenu, true);
  window.addEventListener('pointerdown', () => {
    onlyAlt = false;
  });
  world.hearLast('keydown', (event) => {
    const press = commandIn(event);
    if (!press) return;
    event.preventDefault();
    world.post('key', press);
  });
  world.hearLast('keyup', (event) => {
    if (event.isTrusted && event.key === 'Alt' && onlyAlt && !event.defaultPrevented) {
      world.post('key', pressOf(event, 'Alt'));
    }
  });
}
