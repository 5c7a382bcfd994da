import { displayName, justTheAddress } from './addresses.ts';

export { displayName, justTheAddress };

export const counted = (count: number, one: string, more = `${one}s`): string => `${count} ${count === 1 ? one : more}`;

/** Who throws a refused message away may want to mend it. */
export const IN_DRAFTS = 'It will not be sent. It is in Drafts.';

const MOST_NAMES = 3;

/** “a.pdf”, “b.pdf” and so on. */
export function namesOf(files: readonly string[]): string {
  const names = files.slice(0, MOST_NAMES).map((name) => `“${name}”`);
  const others = files.length - names.length;
  return names.join(', ') + (others > 0 ? ` and ${others} more` : '');
}

export const MEGABYTE = 1024 ** 2;
const GIGABYTE = 1024 ** 3;

export function niceSize(bytes: unknown): string {
  const size = Number(bytes) || 0;
  if (size < 1024) return `${size} B`;
  if (size < MEGABYTE) return `${Math.round(size / 1024)} KB`;
  return size < GIGABYTE ? `${(size / MEGABYTE).toFixed(1)} MB` : `${(size / GIGABYTE).toFixed(1)} GB`;
}

/** The one or two letters of an avatar. */
export function initials(nameOrAddress: string | null | undefined): string {
  const [first, second] = (justTheAddress(nameOrAddress).split('@')[0] ?? '').split(/[.\-_+\s]+/).filter(Boolean);
  if (!first) return '?';
  const letters = second ? [...first].slice(0, 1).concat([...second].slice(0, 1)) : [...first].slice(0, 2);
  return letters.join('').toUpperCase();
}

/** Turns a text into a hue, always the same one. */
export function hueFor(text: string): number {
  let hue = 0;
  for (const character of text) hue = (hue * 31 + character.charCodeAt(0)) % 360;
  return hue;
}

// Made once: a list shows hundreds of times, and making one of these takes longer than the rest of a row. Each would keep
// the zone that it was made in, so they are given what the person's clock showed, as if that were UTC.
const timeZone = 'UTC';
const hourFormat = new Intl.DateTimeFormat(undefined, { hour: '2-digit', minute: '2-digit', timeZone });
const dayFormat = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short', timeZone });
const yearFormat = new Intl.DateTimeFormat(undefined, { day: 'numeric', month: 'short', year: '2-digit', timeZone });

/** A time as a person would say it: the hour today, the day this year. */
export function shortTime(at: number | null | undefined): string {
  if (!at) return '';
  const moment = new Date(at);
  const now = new Date();
  const shown = at - moment.getTimezoneOffset() * 60_000;
  if (moment.toDateString() === now.toDateString()) return hourFormat.format(shown);
  return (moment.getFullYear() === now.getFullYear() ? dayFormat : yearFormat).format(shown);
}

export const fmtDate = (at: number | null | undefined): string =>
  at ? new Date(at).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' }) : '';
