import type { Occurrence } from '@veltrane/desktop-core/records';

export interface PlacedBlock {
  occurrence: Occurrence;
  /** From the left. */
  column: number;
  /** How many stand side by side in this run of meetings. */
  columns: number;
}

/** Meetings that overlap share the width. Every one of a run gets the same share, so that their edges line up. */
export function laneOut(items: Occurrence[]): PlacedBlock[] {
  const placed: PlacedBlock[] = [];
  let run: PlacedBlock[] = [];
  /** When the last meeting of each column ends. */
  let busyUntil: number[] = [];
  const closeRun = (): void => {
    for (const block of run) block.columns = busyUntil.length;
    placed.push(...run);
    [run, busyUntil] = [[], []];
  };
  const inOrder = items.toSorted((one, other) => one.startsAt - other.startsAt || other.endsAt - one.endsAt);
  for (const occurrence of inOrder) {
    if (busyUntil.length > 0 && occurrence.startsAt >= Math.max(...busyUntil)) closeRun();
    const free = busyUntil.findIndex((end) => end <= occurrence.startsAt);
    const column = free === -1 ? busyUntil.length : free;
    busyUntil[column] = occurrence.endsAt;
    run.push({ occurrence, column, columns: 1 });
  }
  closeRun();
  return placed;
}
