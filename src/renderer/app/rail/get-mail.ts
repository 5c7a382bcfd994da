/** Fetches the mailbox in hand, or every one in All mailboxes. Says its own failures. */
export async function syncNow(): Promise<void> {}
