// What is typed is saved as it is typed, or when its box is left. Before the page ends, each view hands over the rest.

const handovers: (() => unknown)[] = [];

export const beforeTheEnd = (handover: () => unknown): void => void handovers.push(handover);

/** The main process asks for this before the program ends, and waits for it. */
export async function lastWords(): Promise<void> {
  await Promise.allSettled(handovers.map((handover) => handover()));
  // Requests are answered in their order: with this one, those that nobody waited for have arrived as well.
  await vtr.storeStatus();
}

addEventListener('beforeunload', () => void lastWords());
