import type { Store } from '@veltrane/desktop-core';
import type { FolderListing, ImapSession } from './imap.ts';
import { ImapError } from './refusals.ts';

export interface GoneFolders {
  /** Held here, and no longer on the server. */
  folders: string[];
  /** Those of them that were fetched by choice, and the folders that seem to have taken their place. */
  renamed: { from: string; to: string }[];
}

const NOTHING: GoneFolders = { folders: [], renamed: [] };

/** Looks for folders that another program deleted or renamed. `only`: the folders chosen to be fetched. */
export async function findGone(
  store: Store,
  client: Pick<ImapSession, 'openFolder'>,
  accountId: number,
  { folders: listed, whole }: FolderListing,
  only: string[] | null,
): Promise<GoneFolders> {
  if (!whole) return NOTHING;
  const names = new Set(listed.map(({ name }) => name));
  const unlisted = store.folders({ accountId }).filter(({ name }) => !names.has(name));
  const folders: string[] = [];
  for (const { name: folder } of unlisted) {
    // A listing may leave out what can be opened all the same.
    if (!store.isAtWork({ accountId, folder }) && !(await opened(client, folder))) folders.push(folder);
  }
  if (folders.length === 0) return NOTHING;
  // A lost connection opens nothing either: this then fails, before anything is changed here.
  await client.openFolder('INBOX');

  return { folders, renamed: only ? await findRenamed(store, client, accountId, { folders, names, only }) : [] };
}

/** A folder keeps its numbering when it gets another name. That is no proof: what it holds is recognised by its bytes. */
async function findRenamed(
  store: Store,
  client: Pick<ImapSession, 'openFolder'>,
  accountId: number,
  { folders, names, only }: { folders: string[]; names: Set<string>; only: string[] },
): Promise<GoneFolders['renamed']> {
  const numbering = (folder: string) => store.numberingOf({ accountId, folder });
  const missed = folders.filter((folder) => only.includes(folder) && numbering(folder) !== null);
  const unknown = [...names].filter((folder) => !only.includes(folder) && numbering(folder) === null);
  const renamed: GoneFolders['renamed'] = [];
  for (const to of missed.length > 0 ? unknown : []) {
    const found = await opened(client, to);
    const from = missed.find((folder) => numbering(folder) === found?.uidvalidity);
    if (from !== undefined) renamed.push({ from, to });
  }
  return renamed;
}

async function opened(client: Pick<ImapSession, 'openFolder'>, folder: string) {
  try {
    return await client.openFolder(folder);
  } catch (failure) {
    if (failure instanceof ImapError && failure.code === 'FOLDER_OPEN_FAILED') return null;
    throw failure;
  }
}
