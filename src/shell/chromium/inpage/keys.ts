import type { World } from './world.ts';

/**
 * A key goes to an open menu, then to the page, then to the engine's own editing, and only then to the program's menu.
 * The page is heard first, so what it has used is known; without this the engine would save the page at Ctrl+S or open
 * one of its own windows at Ctrl+N.
 */
export function watchKeys(world: World): void {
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
  let onlyAlt = false;

  const keyName = (event: KeyboardEvent): string => {
    // The letter printed on the key, for layouts whose letters are not Latin and for digits under Shift.
    const printed = /^(?:Key|Digit)(.)$/.exec(event.code)?.[1];
    if (printed && (event.shiftKey || event.key.charCodeAt(0) > 126)) return printed;
    if (event.key === ' ') return 'Space';
    return event.key.length === 1 ? event.key.toUpperCase() : event.key;
  };

  const chordOf = (event: KeyboardEvent, key: string): string => {
    const held = [event.ctrlKey && 'Ctrl', event.altKey && 'Alt', event.shiftKey && 'Shift', event.metaKey && 'Meta'];
    return [...held.filter(Boolean), key].join('+');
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

  window.addEventListener(
    'keydown',
    (event) => {
      onlyAlt = event.key === 'Alt';
      if (!event.isTrusted || !world.keyTaker?.(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
  window.addEventListener('pointerdown', () => {
    onlyAlt = false;
  });
  world.hearLast('keydown', (event) => {
    if (!event.isTrusted || event.defaultPrevented || event.getModifierState('AltGraph')) return;
    const key = keyName(event);
    const chord = chordOf(event, key);
    if (belongsToEditing(event, key) || !isCommand(event, key, chord)) return;
    event.preventDefault();
    world.post('chord', chord);
  });
  world.hearLast('keyup', (event) => {
    if (event.isTrusted && event.key === 'Alt' && onlyAlt && !event.defaultPrevented) world.post('chord', 'Alt');
  });
}
