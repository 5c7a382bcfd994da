/** iCalendar as lines and components (RFC 5545, section 3.1). Reading passes over what it cannot make out. */

import { fold } from '../folding.ts';

export interface Property {
  /** In capitals, like the names of parameters. */
  name: string;
  parameters: Map<string, string>;
  /** Still escaped. */
  value: string;
}

export interface Component {
  name: string;
  properties: Property[];
  components: Component[];
}

/** An alarm within an event within a calendar makes three. */
const MOST_LEVELS = 10;

/** What stands in a calendar itself, never in another of these. */
const IN_CALENDAR: ReadonlySet<string> = new Set(['VEVENT', 'VTODO', 'VJOURNAL', 'VFREEBUSY', 'VTIMEZONE']);

/**
 * The components of a text, inside one nameless component. One whose END is missing ends where the next of its kind
 * begins, or with the text; a line that is none, such as the rest of a description somebody forgot to escape, is
 * passed over.
 */
export function readComponents(text: string): Component {
  const root: Component = { name: '', properties: [], components: [] };
  const open = [root];
  for (const line of unfoldedLines(text)) {
    const property = readProperty(line);
    if (!property) continue;
    const name = property.value.trim().toUpperCase();
    if (property.name === 'BEGIN') {
      if (name === 'VCALENDAR') open.length = 1;
      if (IN_CALENDAR.has(name)) open.length = open.findIndex((component) => component.name === 'VCALENDAR') + 1 || 1;
      const component = { name, properties: [], components: [] };
      open.at(-1)?.components.push(component);
      if (open.length < MOST_LEVELS) open.push(component);
    } else if (property.name === 'END') {
      const ended = open.findLastIndex((component) => component.name === name);
      if (ended > 0) open.length = ended;
      else if (isMisspelt(name, open.at(-1) ?? root)) open.pop();
    } else {
      open.at(-1)?.properties.push(property);
    }
  }
  return root;
}

/** "END:VALRM" closes the alarm it stands in, or the event would lose every line after it. */
function isMisspelt(name: string, inside: Component): boolean {
  return inside.name !== '' && !IN_CALENDAR.has(name) && name.startsWith(inside.name.slice(0, 2));
}

function* unfoldedLines(text: string): Generator<string> {
  let pieces: string[] = [];
  for (const line of text.split(/\r\n|\n|\r/)) {
    if (line.startsWith(' ') || line.startsWith('\t')) {
      pieces.push(line.slice(1));
      continue;
    }
    if (pieces.length > 0) yield pieces.join('');
    pieces = [line];
  }
  yield pieces.join('');
}

/** A colon ends the parameters, but not in quotes, nor in the unquoted "tzone://Microsoft/Utc" of one large program. */
const HEAD = /^\uFEFF?([\w-]+)((?:;[^=;:"]+(?:=(?:"[^"]*"|:\/\/|[^";:])*)?)*):/;

function readProperty(line: string): Property | null {
  const head = HEAD.exec(line) ?? /^([\w-]+)((?:;[^:]*)?):/.exec(line);
  if (!head) return null;
  const [whole, name = '', written = ''] = head;
  const parameters = new Map<string, string>();
  for (const [, key = '', value = ''] of written.matchAll(/;([^=;]+)=((?:"[^"]*"|[^;])*)/g))
    parameters.set(key.trim().toUpperCase(), readParameter(value));
  return { name: name.toUpperCase(), parameters, value: line.slice(whole.length) };
}

/** RFC 6868 spells what a parameter cannot hold with a caret. */
function readParameter(value: string): string {
  return value
    .replaceAll('"', '')
    .replace(/\^([n^'])/g, (_, sign: string) => (sign === 'n' ? '\n' : sign === "'" ? '"' : '^'))
    .trim();
}

export function property(component: Component, name: string): Property | undefined {
  return component.properties.find((one) => one.name === name);
}

export function textOf(component: Component, name: string): string {
  return unescapeText(property(component, name)?.value ?? '').trim();
}

function unescapeText(value: string): string {
  return value.replace(/\\([nN\\;,])/g, (_, sign: string) => (sign === 'n' || sign === 'N' ? '\n' : sign));
}

/** Nothing typed may end a line and begin one of its own. Tabs are text. */
const CONTROLS = /[\x00-\x08\x0A-\x1F\x7F\x85\u2028\u2029]/g;

export function escapeText(text: string): string {
  return text.replace(/[\\;,]/g, '\\$&').replace(/\r\n|[\r\n\x85\u2028\u2029]/g, '\\n');
}

/** With `name`, its parameters as given, and `value` already escaped where it is text. */
export function writeLine(name: string, parameters: Record<string, string | null>, value: string): string {
  const written = Object.entries(parameters)
    .filter((entry): entry is [string, string] => entry[1] !== null && entry[1] !== '')
    .map(([key, text]) => `;${key}=${writeParameter(text)}`);
  return fold(`${name}${written.join('')}:${value}`.replace(CONTROLS, ''));
}

function writeParameter(text: string): string {
  const written = text
    .replaceAll('^', '^^')
    .replaceAll('"', "^'")
    .replace(/\r\n|[\r\n]/g, '^n');
  return /[:;,]/.test(written) ? `"${written}"` : written;
}
