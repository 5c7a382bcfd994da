/** The rich-text editor of the composer's body. */
export const composerEditor = {
  /** A command of the formatting bar, by name: "bold". */
  run(_command: string): void {},
};
