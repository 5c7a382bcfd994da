/** Offers drafts that a run was still holding when it stopped. */
export async function refreshRecovery(): Promise<void> {}
