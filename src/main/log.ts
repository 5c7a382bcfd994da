export { messageOf } from '@veltrane/desktop-core';

/** A line on standard output that begins with the part of the program that says it. */
export const tagged =
  (tag: string) =>
  (...words: unknown[]): void =>
    console.log(`[${tag}]`, ...words);
