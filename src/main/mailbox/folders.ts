import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { ReadPortion } from '@veltrane/desktop-core';
import type { ListedFolder } from '../../bridge/operations/actions.ts';
import type { FolderPlace, HeldFolder } from '../../bridge/operations/reading.ts';
import { refused } from '../../sync/refusals.ts';
import type { FlagsChanged } from './actions.ts';
import { asDeed, tellServer } from './deed-connection.ts';
import { binsOf, folderKind } from './folder-use.ts';
import type { Mailbox } from './index.ts';
import { changeKnownFolders, knownFolders } from './known-folders.ts';
import { accountPref, setAccountPref } from './prefs.ts';

export type { HeldFolder, ListedFolder };

const LONGEST_PATH = 120;

const isInbox = (folder: string): boolean => folder.toUpperCase() === 'INBOX';

export function folders(mailbox: Mailbox, accountId: number): HeldFolder[] {
  const held = mailbox.store.folders({ accountId });
  const kind = folderKind(mailbox, accountId);
  const signs = new Map(knownFolders(mailbox, accountId)?.map(({ name, delimiter }) => [name, delimiter]));
  return held.map((folder) => ({
    ...folder,
    kind: kind(folder.name),
    delimiter: signs.get(folder.name) ?? null,
  }));
}

/** Moved into a folder that is not fetched, mail would vanish from the program. */
export function foldersToFileInto(mailbox: Mailbox, accountId: number): FolderPlace[] {
  const chosen = syncedFolders(mailbox, accountId);
  const places = [...folders(mailbox, accountId), ...(knownFolders(mailbox, accountId) ?? [])]
    .filter(({ name }) => chosen === null || chosen.includes(name))
    .map(({ name, delimiter }) => ({ name, delimiter }));
  const distinct = [...new Map(places.map((place) => [place.name, place])).values()];
  const rank = ({ name }: FolderPlace) => (isInbox(name) ? '' : name);
  return distinct.sort((one, other) => (rank(one) < rank(other) ? -1 : 1));
}

export async function serverFolders(mailbox: Mailbox, accountId: number): Promise<ListedFolder[]> {
  const listed = await asDeed(mailbox, { accountId }, (client) => client.listAllFolders());
  const held = new Map(mailbox.store.folders({ accountId }).map(({ name, total }) => [name, total]));
  const chosen = syncedFolders(mailbox, accountId);
  return listed.map((folder) => ({
    ...folder,
    held: held.get(folder.name) ?? 0,
    synced: chosen === null || chosen.includes(folder.name),
  }));
}

export function syncedFolders(mailbox: Mailbox, accountId: number): string[] | null {
  try {
    const chosen: unknown = JSON.parse(accountPref(mailbox, accountId, 'syncedFolders') || 'null');
    return Array.isArray(chosen) ? chosen.map(String) : null;
  } catch {
    return null;
  }
}

/** The inbox is always among them. */
export function setSyncedFolders(mailbox: Mailbox, accountId: number, names: string[]): { folders: string[] } {
  const chosen = [...new Set(names)];
  if (!chosen.some(isInbox)) chosen.unshift('INBOX');
  setAccountPref(mailbox, accountId, 'syncedFolders', JSON.stringify(chosen));
  return { folders: chosen };
}

export async function createFolder(mailbox: Mailbox, accountId: number, folder: string): Promise<{ created: string }> {
  const path = folder.trim();
  if (path === '') throw refused('NO_NAME', 'Give the folder a name.');
  if (/[\x00-\x1f\x7f]/.test(path)) {
    throw refused('BAD_NAME', 'That name contains characters a mail server will not accept.');
  }
  if (path.length > LONGEST_PATH) throw refused('BAD_NAME', 'That name is too long for a mail folder.');
  const created = await asDeed(mailbox, { accountId }, (client) => client.createFolder(path));
  alsoFetch(mailbox, accountId, created);
  return { created };
}

/** A folder that was made from here is fetched like those that the person chose, and mail can be moved into it at once. */
export function alsoFetch(mailbox: Mailbox, accountId: number, folder: string): void {
  const chosen = syncedFolders(mailbox, accountId);
  if (chosen) setSyncedFolders(mailbox, accountId, [...chosen, folder]);
  changeKnownFolders(mailbox, accountId, (known) => [...known, { name: folder, delimiter: signOf(known) }]);
}

const signOf = (known: FolderPlace[]): string | null => known.find(({ delimiter }) => delimiter)?.delimiter ?? null;

export async function renameFolder(
  mailbox: Mailbox,
  accountId: number,
  from: string,
  to: string,
): Promise<{ renamed: number; folder?: string }> {
  const before = from.trim();
  const wanted = to.trim();
  if (before === '' || wanted === '') throw refused('NO_NAME', 'Give the folder a new name.');
  if (before === wanted) return { renamed: 0 };
  if (isInbox(before)) throw refused('NO_INBOX', 'The inbox cannot be renamed.');
  const { after, delimiter } = await asDeed(mailbox, { accountId }, async (client) => {
    const listed = await client.listAllFolders();
    return {
      after: await client.renameFolder(before, wanted),
      delimiter: listed.find(({ name }) => name === before)?.delimiter ?? '/',
    };
  });
  /** The server takes the folders inside along. */
  const pathNow = (path: string): string =>
    path === before || path.startsWith(before + delimiter) ? after + path.slice(before.length) : path;
  const renamed = mailbox.store.transaction(() => renameHere(mailbox, accountId, pathNow));
  // The page lists the folders as soon as it has this answer. What fails is tried again.
  await mailbox.store.whenFree({ accountId, folder: after }).catch(() => {});
  return { renamed, folder: after };
}

function renameHere(mailbox: Mailbox, accountId: number, pathNow: (path: string) => string): number {
  const { store } = mailbox;
  let renamed = 0;
  for (const path of store.sql(PATHS_HELD).pluck().all({ accountId }) as string[]) {
    const now = pathNow(path);
    if (now === path) continue;
    renamed += heldIn(mailbox, accountId, path);
    store.owe({ kind: 'rename-folder', accountId, from: path, to: now });
  }
  for (const bin of ['trashFolder', 'junkFolder'] as const) {
    const path = accountPref(mailbox, accountId, bin);
    if (path) setAccountPref(mailbox, accountId, bin, pathNow(path));
  }
  followRename(mailbox, accountId, pathNow);
  changeKnownFolders(mailbox, accountId, (known) => known.map((each) => ({ ...each, name: pathNow(each.name) })));
  return renamed;
}

/** What was chosen to be fetched, filed into or looked at goes on being so under its new name. */
export function followRename(mailbox: Mailbox, accountId: number, pathNow: (path: string) => string): void {
  const { store, movedInto } = mailbox;
  const chosen = syncedFolders(mailbox, accountId);
  if (chosen) setSyncedFolders(mailbox, accountId, chosen.map(pathNow));
  movedInto.set(accountId, new Set([...(movedInto.get(accountId) ?? [])].map(pathNow)));
  for (const { id, target } of store.owedRuleActions({ accountId })) {
    if (pathNow(target) !== target) store.redirectRuleAction({ id, target: pathNow(target) });
  }
  renameInRules(mailbox, accountId, pathNow);
}

/** A rule for every mailbox keeps the old name while another mailbox has such a folder. */
function renameInRules(mailbox: Mailbox, accountId: number, pathNow: (path: string) => string): void {
  const others = mailbox.list().filter(({ id }) => id !== accountId);
  const isElsewhere = (path: string) =>
    others.some(({ id }) => knownFolders(mailbox, id)?.some(({ name }) => name === path));
  const before = mailbox.rules();
  const after = before.map((rule) => {
    if (rule.accountId !== null && rule.accountId !== accountId) return rule;
    const renamed = (path: string) => (rule.accountId === null && isElsewhere(path) ? path : pathNow(path));
    return { ...rule, then: rule.then.map((step) => (step.folder ? { ...step, folder: renamed(step.folder) } : step)) };
  });
  if (!isDeepStrictEqual(before, after)) mailbox.setRules(after);
}

/** Inner folders first: a folder may move into the place of one that was inside it. */
const PATHS_HELD = `
  SELECT folder FROM messages WHERE account_id = @accountId
  UNION SELECT folder FROM synced_ranges WHERE account_id = @accountId
  UNION SELECT name FROM folders WHERE account_id = @accountId
  ORDER BY 1 DESC`;

function heldIn({ store }: Mailbox, accountId: number, folder: string): number {
  return store.folders({ accountId }).find(({ name }) => name === folder)?.total ?? 0;
}

function forgetFetched({ store }: Mailbox, accountId: number, folder: string): void {
  store.sql('DELETE FROM synced_ranges WHERE account_id = ? AND folder = ?').run(accountId, folder);
  store.sql('DELETE FROM folders WHERE account_id = ? AND name = ?').run(accountId, folder);
}

/** On the server a deleted folder takes its mail with it, past Trash: only an empty one goes. */
export async function deleteFolder(mailbox: Mailbox, accountId: number, folder: string): Promise<{ deleted: string }> {
  const path = folder.trim();
  if (path === '') throw refused('NO_NAME', 'Which folder?');
  if (isInbox(path)) throw refused('NO_INBOX', 'The inbox cannot be deleted.');
  await asDeed(mailbox, { accountId }, async (client) => {
    const { messages } = await client.folderStatus(path);
    const count = Math.max(messages, heldIn(mailbox, accountId, path));
    if (count > 0) {
      throw refused(
        'NOT_EMPTY',
        `${path} still holds ${count} message${count === 1 ? '' : 's'}. Deleting a folder destroys its mail on the server permanently — there is no Trash to recover it from. Move or delete the messages first.`,
      );
    }
    await client.deleteFolder(path);
  });
  forgetFetched(mailbox, accountId, path);
  changeKnownFolders(mailbox, accountId, (known) => known.filter(({ name }) => name !== path));
  return { deleted: path };
}

/** Everything the server holds in it goes for good, also what was never fetched. */
export async function emptyFolder(
  mailbox: Mailbox,
  accountId: number,
  folder: string,
): Promise<{ deleted: number; folder: string }> {
  const path = folder.trim();
  const uids = await asDeed(mailbox, { accountId }, async (client) => {
    if (!(await binsOf(client)).has(path)) throw refused('NOT_A_BIN', 'Only Trash and Junk can be emptied.');
    const all = await client.allUids(path);
    await client.deleteForever(path, all);
    return all;
  });
  mailbox.store.owe({ kind: 'drop-messages', accountId, folder: path, uids });
  // The page lists the folder as soon as it has this answer.
  await mailbox.store.whenFree({ accountId, folder: path }).catch(() => {});
  return { deleted: uids.length, folder: path };
}

export async function markFolderRead(mailbox: Mailbox, accountId: number, folder: string): Promise<FlagsChanged> {
  const path = folder.trim();
  if (path === '') throw refused('NO_FOLDER', 'Which folder?');
  const changing = markAllRead(mailbox, { accountId, folder: path });
  // It takes its turn now: what is marked unread after this press stays so.
  const telling = tellServer(mailbox, { accountId }, `mark ${path} read`, async (client) => {
    await changing;
    await client.markAllSeen(path);
    await markAllRead(mailbox, { accountId, folder: path, accepted: true });
  });
  // Together: the first can fail while the second still waits for its turn.
  const [changed, server] = await Promise.all([changing, telling]);
  return { changed, server };
}

/** Answers how many messages that changed. */
async function markAllRead({ store }: Mailbox, ask: Omit<ReadPortion, 'after'>): Promise<number> {
  let changed = 0;
  let after: ReadPortion['after'] = null;
  do {
    const done = store.markSomeRead({ ...ask, after });
    changed += done.changed;
    after = done.reached;
    await nextTurn();
  } while (after !== null);
  return changed;
}
