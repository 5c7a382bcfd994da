/** Redraws the line above the list that tells what waits to be sent from the mailbox in hand. */
export async function refreshOutbox(): Promise<void> {}

export function closeOutbox(): void {}
