/** Redraws the rail's mailboxes, the mailbox alert and the session note from `accounts`. */
export function paintAccounts(): void {}

/** Takes another mailbox in hand. */
export async function switchAccount(_id: number): Promise<void> {}

export async function showAllMailboxes(): Promise<void> {}

/** Takes a row's mailbox in hand without leaving All mailboxes. */
export async function adoptMailbox(_id: number): Promise<void> {}
