const piecesOf = (name: string): string[] => name.split(/[/.]/).filter(Boolean);

/** "INBOX.Archive.2019" is shown as "2019". */
export function folderLabel(name: string): string {
  const last = piecesOf(name).at(-1) ?? name;
  return last === 'INBOX' ? 'Inbox' : last;
}

/** "INBOX.Old.Bills" is shown as "Inbox › Old › Bills", where folders that end alike must be told apart. */
export function folderPath(name: string): string {
  const [first = name, ...others] = piecesOf(name);
  return [first === 'INBOX' ? 'Inbox' : first, ...others].join(' › ');
}
