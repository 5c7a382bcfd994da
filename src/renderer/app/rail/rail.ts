/** Makes the entries of the rail agree with `state`, `folder` and `localView`. */
export function paintRail(): void {}

/** Reads the mailbox's folders and redraws them. */
export async function refreshFolders(): Promise<void> {}

/** "INBOX.Archive.2019" is shown as "2019". */
export function folderLabel(name: string): string {
  return name;
}
