/** Says which mailboxes cannot be fetched and offers the fix. */
export function paintMailboxAlert(): void {}
