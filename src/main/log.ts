/** A line on standard output that begins with the part of the program that says it. */
export const tagged =
  (tag: string) =>
  (...words: unknown[]): void =>
    console.log(`[${tag}]`, ...words);

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));
