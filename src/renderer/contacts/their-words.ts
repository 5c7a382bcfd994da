import { make } from '../kit/elements.ts';

/** What somebody is called or does. Written from right to left, it keeps its place among the words around it. */
export const theirs = (words: string): HTMLElement => make('bdi', '', words);

/** One after the other, with commas between them. */
export const theirsInLine = (all: readonly string[]): (Node | string)[] =>
  all.flatMap((words, place) => (place === 0 ? [theirs(words)] : [', ', theirs(words)]));
