import { GONE, type Store } from '@veltrane/desktop-core';
import type { FolderListing, ImapSession } from './imap.ts';
import { ImapError } from './refusals.ts';

export interface GoneFolders {
  /** Fetched once, and no longer on the server. */
  folders: string[];
  /** Those of them whose mail lies in a new folder now. */
  renamed: { from: string; to: string }[];
  /** Those that were fetched by choice and are nowhere else. */
  lost: string[];
}

export interface Expected {
  /** The folders chosen to be fetched; null: all. */
  only: string[] | null;
  /** The folders of the last listing; null when there was none. */
  known: ReadonlySet<string> | null;
}

const NOTHING: GoneFolders = { folders: [], renamed: [], lost: [] };
/** Messages by which a folder is known again. */
const SAMPLES = 5;
/** What a server answers of one folder, while the connection goes on. */
const FOLDER_REFUSALS = new Set(['FOLDER_OPEN_FAILED', 'SEARCH_REFUSED']);

type Asked = Pick<ImapSession, 'openFolder' | 'searchByMessageId'>;

/** Looks for folders that another program deleted or renamed. */
export async function findGone(
  store: Store,
  client: Asked,
  accountId: number,
  { folders: listed, whole }: FolderListing,
  expected: Expected,
): Promise<GoneFolders> {
  if (!whole) return NOTHING;
  const chosen = expected.only ?? [];
  const names = new Set(listed.map(({ name }) => name));
  const fetched = chosen.filter((folder) => store.numberingOf({ accountId, folder }) !== null);
  const once = new Set([...store.folders({ accountId }).map(({ name }) => name), ...fetched]);
  const folders: string[] = [];
  for (const folder of once) {
    // A listing may leave out what can be opened all the same.
    if (names.has(folder) || store.isAtWork({ accountId, folder })) continue;
    if (!(await unlessRefused(client.openFolder(folder)))) folders.push(folder);
  }
  if (folders.length === 0) return NOTHING;
  // A lost connection opens nothing either: this then fails, before anything is changed here.
  await client.openFolder('INBOX');

  const gone: GoneFolders = { folders, renamed: [], lost: [] };
  const thrownAway = listed.filter(({ use, delimiter }) => use === 'trash' && delimiter !== '');
  // Many programs delete a folder by putting it into Trash: nothing more is to be filed there.
  const isInTrash = (name: string) => thrownAway.some((trash) => name.startsWith(trash.name + trash.delimiter));
  const fresh = [...names].filter(
    (name) => expected.known?.has(name) === false && !chosen.includes(name) && !isInTrash(name),
  );
  for (const from of folders) {
    const [to, ...others] = await holdingMailOf(store, client, { accountId, folder: from }, fresh);
    if (to !== undefined && others.length === 0) gone.renamed.push({ from, to });
    else if (fetched.includes(from)) gone.lost.push(from);
  }
  return gone;
}

/** Neither name nor numbering tells: some servers number a renamed folder afresh, and others number new folders alike. */
async function holdingMailOf(
  store: Store,
  client: Asked,
  old: { accountId: number; folder: string },
  candidates: string[],
): Promise<string[]> {
  const samples = store
    .sql(`
      SELECT message_id FROM messages
      WHERE account_id = @accountId AND folder = @folder AND absent < ${GONE} AND message_id IS NOT NULL
      ORDER BY uid DESC LIMIT ${SAMPLES}`)
    .pluck()
    .all(old) as string[];
  const holding: string[] = [];
  for (const candidate of candidates) {
    let held = 0;
    for (const messageId of samples) {
      const found = await unlessRefused(client.searchByMessageId(candidate, messageId));
      if (found && found.length > 0) held += 1;
    }
    // Some may have been deleted since, and single ones copied to another new folder.
    if (held > samples.length / 2) holding.push(candidate);
  }
  return holding;
}

async function unlessRefused<Answer>(asked: Promise<Answer>): Promise<Answer | null> {
  try {
    return await asked;
  } catch (failure) {
    if (failure instanceof ImapError && FOLDER_REFUSALS.has(failure.code)) return null;
    throw failure;
  }
}
