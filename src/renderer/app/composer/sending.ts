/** One press of Send. */
export async function sendDraft(): Promise<void> {}
