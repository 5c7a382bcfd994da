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

/**
 * The path of a folder under another name, in the folder it lies in. Typed into a name, the server's own sign between
 * folders would put it into another one.
 */
export function renamedPath(path: string, typed: string, delimiter: string): string {
  return `${path.slice(0, path.lastIndexOf(delimiter) + 1)}${nameWithout(delimiter, typed)}`;
}

export function nameWithout(delimiter: string, typed: string): string {
  if (!typed.includes(delimiter)) return typed;
  throw new Error(`A folder's name cannot hold “${delimiter}” on this mail server.`);
}
