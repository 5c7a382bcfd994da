/** The mailbox the open composer sends from. It follows the From picker, never the mailbox in hand. */
export const composerAccount: number | null = null;
/** The send-as address; null is the mailbox's own. */
export const composerAlias: number | null = null;
/** The row in Drafts that holds the message. */
export const draftRow: number | null = null;
/** What no field shows, and the text as the composer wrote it. Null while no composer is open. */
export const draft: { text: string } | null = null;
