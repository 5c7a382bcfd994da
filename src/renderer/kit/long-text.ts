// The engine lays a block out in the square of its letters where both directions of writing mix, and a stranger may mix
// them: 200 KB in one block would hold the window for minutes.

/** A block that holds so many letters ends with the next line. */
export const ENOUGH_FOR_A_BLOCK = 2000;
/** No paragraph is so long. */
export const MOST_IN_A_BLOCK = 5000;

/** The text in pieces that each fit into one block: whole lines if it can be, else whole words. */
export function blocksOf(text: string): string[] {
  const pieces: string[] = [];
  for (let at = 0; at < text.length; at += pieces.at(-1)?.length ?? 0) {
    const most = text.slice(at, at + MOST_IN_A_BLOCK);
    const isLast = at + most.length === text.length;
    const end = isLast ? 0 : most.lastIndexOf('\n') + 1 || most.lastIndexOf(' ') + 1;
    pieces.push(most.slice(0, end || most.length));
  }
  return pieces;
}
