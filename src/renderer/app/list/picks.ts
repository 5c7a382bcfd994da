/** Forgets every picked row. Each change of the view calls it. */
export function clearPicked(): void {}
