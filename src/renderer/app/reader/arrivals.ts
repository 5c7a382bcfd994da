/** Pictures and cards that come after their message stands on the page. */
const onTheirWay = new Set<Promise<void>>();

/** For what nobody waits for. Its failure leaves the message as it is. */
export function arrivesLater(work: Promise<unknown>): void {
  const arrived = work.then(
    () => {},
    () => {},
  );
  onTheirWay.add(arrived);
  void arrived.then(() => onTheirWay.delete(arrived));
}

export async function everythingArrived(): Promise<void> {
  while (onTheirWay.size > 0) await Promise.all(onTheirWay);
}
