import { pickKeyOf } from '../row-keys.ts';
import { items, pickAnchor, picked, setPickAnchor } from '../state.ts';
import { paintBulk } from './bulk-bar.ts';
import { disarmDelete } from './delete-arm.ts';
import { mailRows, markPicked } from './row-marks.ts';

/** Makes the rows and the bulk bar agree with `picked`. */
export function repaintPicked(): void {
  for (const element of mailRows()) {
    const row = items[Number(element.dataset.index)];
    markPicked(element, row !== undefined && picked.has(pickKeyOf(row)));
  }
  paintBulk();
}

/** Whoever waited sees by it whether the picks are still those of the same view. */
export let clearings = 0;

/** Forgets every picked row. Each change of the view calls it. */
export function clearPicked(): void {
  clearings += 1;
  picked.clear();
  setPickAnchor(null);
  disarmDelete();
  repaintPicked();
}

/** Picks one row, or with `range` every row from the last one that was picked alone. */
export function pickHere(index: number, range: boolean): void {
  const row = items[index];
  if (!row) return;
  const anchor = pickAnchor === null ? -1 : items.findIndex((each) => pickKeyOf(each) === pickAnchor);
  if (range && anchor !== -1) {
    const [first, last] = [Math.min(anchor, index), Math.max(anchor, index)];
    for (const each of items.slice(first, last + 1)) picked.add(pickKeyOf(each));
  } else {
    const key = pickKeyOf(row);
    if (!picked.delete(key)) picked.add(key);
    setPickAnchor(key);
  }
  repaintPicked();
}
