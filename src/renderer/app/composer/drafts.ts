/** Says in the composer that saving stopped. */
export function noteTrouble(_text: string): void {}

export async function refreshDraftCount(): Promise<void> {}

/** Opens a draft again, in the mailbox that holds it. */
export async function openDraft(_id: number, _account: number): Promise<void> {}
