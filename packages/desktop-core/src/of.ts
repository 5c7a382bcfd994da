/** A member that does what a function of a sibling file does with its owner. */
export const of =
  <Owner, Given extends unknown[], Answer>(owner: Owner, deed: (owner: Owner, ...given: Given) => Answer) =>
  (...given: Given): Answer =>
    deed(owner, ...given);
