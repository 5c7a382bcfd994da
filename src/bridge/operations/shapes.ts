/**
 * Makes one argument out of whatever arrived. The bridge applies it before a request leaves the page and the main
 * process applies it again, because only the second time counts: so applying it twice must change nothing more, and it
 * never refuses. What needs a sentence for a person is refused by the handler.
 */
export type Shape<T> = (value: unknown) => T;

/** One shape for each argument of each operation of a family, in the order of its signature. */
export type ShapesOf<Family> = {
  [Name in keyof Family]: Family[Name] extends (...given: infer Given) => unknown
    ? { [Index in keyof Required<Given>]-?: Shape<Required<Given>[Index]> }
    : never;
};

export const shaped = (shapes: readonly Shape<unknown>[], given: readonly unknown[]): unknown[] =>
  shapes.map((shape, index) => shape(given[index]));

const isNothing = (value: unknown): value is null | undefined => value === null || value === undefined;

/** Nothing becomes the empty text; 0 and false keep their text form. */
export const text: Shape<string> = (value) => (isNothing(value) ? '' : String(value));

export const trimmedText: Shape<string> = (value) => text(value).trim();

export const textUpTo =
  (most: number): Shape<string> =>
  (value) =>
    text(value).slice(0, most);

export const textOrNull: Shape<string | null> = (value) => (value ? String(value) : null);

/** An id or a count. What is no number arrives as NaN, which no row has. */
export const number: Shape<number> = Number;

export const numberOr =
  (usual: number): Shape<number> =>
  (value) =>
    Number(value) || usual;

/** For an id that may be missing: 0 and a blank count as missing too. */
export const idOrNull: Shape<number | null> = (value) => (value ? Number(value) : null);

/** Where null is an answer of its own ("the mailbox's own address") and 0 is an id. */
export const numberOrNull: Shape<number | null> = (value) => (isNothing(value) ? null : Number(value));

export const exactlyTrue: Shape<boolean> = (value) => value === true;

export const unlessFalse: Shape<boolean> = (value) => value !== false;

/** Where "not sent" means something else than "sent as nothing". */
export const ifSent =
  <T>(shape: Shape<T>): Shape<T | undefined> =>
  (value) =>
    value === undefined ? undefined : shape(value);

export const wordOf =
  <Word extends string, Other>(words: readonly Word[], otherwise: Other): Shape<Word | Other> =>
  (value) =>
    words.find((word) => word === value) ?? otherwise;

export const listOf =
  <T>(each: Shape<T>, most = Number.POSITIVE_INFINITY): Shape<T[]> =>
  (value) =>
    Array.isArray(value) ? value.slice(0, most).map((entry) => each(entry)) : [];

/** Rebuilds an object field by field: what is not named here does not pass, and what was left out stays out. */
export const record =
  <T extends object>(fields: { [Name in keyof T]-?: Shape<T[Name]> }): Shape<T> =>
  (value) => {
    const given = Object(value);
    const entries = Object.entries<Shape<unknown>>(fields).map(([name, shape]) => [name, shape(given[name])]);
    return Object.fromEntries(entries.filter(([, made]) => made !== undefined));
  };

export interface MessageRef {
  folder: string;
  uidvalidity: number;
  uid: number;
}
export const messageRef = record<MessageRef>({ folder: text, uidvalidity: number, uid: number });
