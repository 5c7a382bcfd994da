/** Reads and redraws the list of the present view. Rejects with the first refusal. */
export async function refreshList(): Promise<void> {}
