import { call } from '../../kit/call.ts';
import { searchedFor } from '../on-screen.ts';
import { accountId, folder, items, localView, setView, unified } from '../state.ts';
import { drawnFolders } from './folders.ts';
import { paintRail } from './rail.ts';

/** Enough to know a folder by. */
const MESSAGES = 5;

/** The folder on screen when it last held anything, and the names beside it. */
let known: { mailbox: number; name: string; beside: string[]; threads: string[] } | null = null;

/**
 * Called before the list is drawn anew, so it asks no mail server. A folder that another program or window renamed stays in
 * hand.
 */
export async function followRenamedFolder(): Promise<boolean> {
  const [mailbox, name] = [accountId, folder];
  if (mailbox === null || name === null || unified() || localView !== null || searchedFor()) return false;
  const threads = items.slice(0, MESSAGES).map(({ threadId }) => threadId);
  if (threads.length > 0) known = { mailbox, name, beside: drawnFolders(), threads };
  if (known?.mailbox !== mailbox || known.name !== name) return false;
  const { beside } = known;
  const held = (await call(vtr.folders(mailbox))).map((each) => each.name);
  const fresh = held.filter((each) => !beside.includes(each));
  if (held.includes(name) || fresh.length === 0) return false;
  // All its mail can have been moved into a folder that was empty: then it is still there.
  if ((await call(vtr.foldersToFileInto(mailbox))).some((each) => each.name === name)) return false;
  const conversations = await Promise.all(known.threads.map((thread) => call(vtr.conversation(mailbox, thread))));
  const now = new Set(conversations.flat().map((message) => message.folder));
  const [renamed, ...others] = fresh.filter((each) => now.has(each));
  if (renamed === undefined || others.length > 0 || accountId !== mailbox || folder !== name) return false;
  setView({ folder: renamed });
  paintRail();
  return true;
}
