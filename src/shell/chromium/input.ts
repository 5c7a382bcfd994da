import type { KeyboardInputEvent, MouseInputEvent, MouseWheelInputEvent } from 'electron';

type Modifier = NonNullable<KeyboardInputEvent['modifiers']>[number];
export type InputEvent = KeyboardInputEvent | MouseInputEvent | MouseWheelInputEvent;

const MODIFIERS: Partial<Record<Modifier, number>> = {
  alt: 1,
  control: 2,
  ctrl: 2,
  meta: 4,
  command: 4,
  cmd: 4,
  shift: 8,
};

/** Keys that are named rather than written: as callers name them, as pages see them, and their number. */
const NAMED_KEYS: Record<string, [key: string, number: number, text?: string]> = {
  backspace: ['Backspace', 8],
  tab: ['Tab', 9],
  enter: ['Enter', 13, '\r'],
  return: ['Enter', 13, '\r'],
  escape: ['Escape', 27],
  esc: ['Escape', 27],
  space: [' ', 32, ' '],
  pageup: ['PageUp', 33],
  pagedown: ['PageDown', 34],
  end: ['End', 35],
  home: ['Home', 36],
  left: ['ArrowLeft', 37],
  up: ['ArrowUp', 38],
  right: ['ArrowRight', 39],
  down: ['ArrowDown', 40],
  insert: ['Insert', 45],
  delete: ['Delete', 46],
  plus: ['+', 187, '+'],
};

/** Keys of signs, in the order of their numbers. */
const SIGNS = ';=,-./`';
const FIRST_SIGN = 186;

/** A person's input, made by the program, as a command to the engine. */
export function inputCommand(event: InputEvent): [method: string, params: object] {
  const modifiers = (event.modifiers ?? []).reduce((sum, name) => sum | (MODIFIERS[name] ?? 0), 0);
  if ('keyCode' in event) return ['Input.dispatchKeyEvent', { ...keyOf(event), modifiers }];
  return ['Input.dispatchMouseEvent', { ...mouseOf(event), modifiers }];
}

function keyOf({ type, keyCode }: KeyboardInputEvent): object {
  const [key, number, text] = NAMED_KEYS[keyCode.toLowerCase()] ?? written(keyCode);
  if (type === 'char') return { type: 'char', key, text: text ?? key };
  const code = /^[A-Z]$/i.test(key) ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key;
  const kind = type === 'keyUp' ? 'keyUp' : 'rawKeyDown';
  return { type: kind, key, code, windowsVirtualKeyCode: number, nativeVirtualKeyCode: number };
}

function written(keyCode: string): [key: string, number: number] {
  const functionKey = /^F(\d+)$/i.exec(keyCode)?.[1];
  if (functionKey) return [keyCode.toUpperCase(), 111 + Number(functionKey)];
  // The code of "." as a letter is the number of the Delete key.
  const sign = SIGNS.indexOf(keyCode);
  return [keyCode, sign === -1 ? keyCode.toUpperCase().charCodeAt(0) : FIRST_SIGN + sign];
}

function mouseOf(event: MouseInputEvent | MouseWheelInputEvent): object {
  const { type, x, y } = event;
  if (type === 'mouseWheel') {
    const { deltaX = 0, deltaY = 0 } = event as MouseWheelInputEvent;
    // A wheel turned down is negative for callers and positive for the engine.
    return { type, x, y, deltaX: -deltaX, deltaY: -deltaY };
  }
  const kind = type === 'mouseDown' ? 'mousePressed' : type === 'mouseUp' ? 'mouseReleased' : 'mouseMoved';
  const button = event.button ?? (kind === 'mouseMoved' ? 'none' : 'left');
  return { type: kind, x, y, button, clickCount: event.clickCount ?? (kind === 'mouseMoved' ? 0 : 1) };
}
