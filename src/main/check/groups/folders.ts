/*
 * Checks three ways in which mail goes beyond the main list: exported to a file, sorted into
 * folders, and opened in a window of its own. The export is compared with the store's own copies,
 * the folder pane by its words and buttons, and the second window by running a function inside it.
 * What is added for the test, a message row and a window, is taken away again before its step
 * ends.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { parseMbox } from '@veltrane/desktop-core';
import { BrowserWindow } from '../../../shell/index.ts';
import { built } from '../../frame.ts';
import { inPage } from '../page.ts';
import { INBOX } from '../seed-messages.ts';
import { closeCard, openPane } from '../settings-card.ts';
import type { CheckTools } from '../tools.ts';

/** Mail leaves the program whole, folders are changed where they are, and a conversation has a window of its own. */
export async function folders(t: CheckTools): Promise<void> {
  await checkExport(t);

  await openPane(t, 'folders');
  const pane = await t.page(({ $ }) => ({
    buttons: [...$('pane-folders').querySelectorAll('button')].map(({ textContent }) => textContent.trim()),
    line: $('pane-folders').querySelector('.fine')?.firstChild?.textContent?.trim() ?? '',
    words: $('pane-folders').textContent.replace(/\s+/g, ' '),
  }));
  t.say(
    pane.buttons.includes('Create') && !pane.buttons.some((words) => words.startsWith('Save')),
    'folders can be made, and their ticks save themselves',
  );
  t.say(
    pane.line === 'Changes here change your folders everywhere.' && pane.words.includes('live on your mail server'),
    '⛔ it says that they are the same everywhere',
    pane.line,
  );
  await closeCard(t);
  await checkWindow(t);
}

/** Not in the samples. */
const HEADING_ALONE = 4244;

async function checkExport(t: CheckTools): Promise<void> {
  const store = built('store');
  const folder = { accountId: t.accountId, ...INBOX };
  // This row is stored without a body, so the query below passes over it and the export has
  // exactly one message that it must leave out and count.
  store.putMessage({ ...folder, uid: HEADING_ALONE, subject: 'Only the heading came', dateUtc: Date.now() });
  const held = store.sql(
    'SELECT blob_hash FROM messages WHERE account_id = ? AND folder = ? AND blob_hash IS NOT NULL',
  );
  // Latin-1 maps each byte to one character, so comparing strings compares bytes. Endings are
  // trimmed on both sides, because the mbox format puts blank space between messages.
  const wanted = (held.pluck().all(folder.accountId, folder.folder) as string[]).map((hash) =>
    store.getBlob(hash)?.toString('latin1').trimEnd(),
  );
  const file = join(t.scratch, 'export-check.mbox');
  const { exported, missing } = await built('mailbox').exportFolder(folder.accountId, folder.folder, file);
  const messages = parseMbox(readFileSync(file, 'latin1')).map(({ raw }) => raw.trimEnd());
  t.say(exported > 0 && messages.length === exported, 'a folder goes into one file', `${exported} messages`);
  // Both lists are sorted first, so the order in the file is not judged, but a lost, doubled or
  // altered message is.
  t.say(messages.sort().join('|') === wanted.sort().join('|'), 'each is still a whole message');
  t.say(missing === 1, 'what was left out is counted', missing);
  store.sql('DELETE FROM messages WHERE account_id = ? AND uid = ?').run(folder.accountId, HEADING_ALONE);
}

/**
 * Windows already destroyed are left out, so this can serve both to find the new window and to see
 * that it has gone.
 */
const others = (t: CheckTools): BrowserWindow[] =>
  BrowserWindow.getAllWindows().filter((each) => each !== t.window && !each.isDestroyed());

async function checkWindow(t: CheckTools): Promise<void> {
  // With no row in the list nothing is dispatched, no window opens, and the check after the wait
  // fails.
  await t.page(({ $ }) =>
    $('list')
      .querySelector('.msg')
      ?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true })),
  );
  await t.soon(() => others(t).length > 0);
  const [window, ...more] = others(t);
  t.say(window !== undefined && more.length === 0, 'a double click opens one more window');
  if (!window) return;
  // This look is made to be run in the second window. The widths of folder list and message list
  // are added, so the sum is 0 only when neither takes up room.
  const look = inPage(({ $ }) => {
    const { offsetWidth: width, offsetHeight: height } = $('reader');
    return {
      isDrawn: width > 200 && height > 200 && $('reader').querySelector('.read-body') !== null,
      isAlone: document.body.classList.contains('solo') && $('folder-list').offsetWidth + $('list').offsetWidth === 0,
      subject: $('reader').querySelector('.read-subj')?.textContent ?? '',
    };
  });
  let seen = { isDrawn: false, isAlone: false, subject: '' };
  // A new window may not be ready to answer. A failed look keeps the last result, and up to forty
  // looks with 100ms between them allow about four seconds or more.
  for (let looks = 0; looks < 40 && !seen.isDrawn; looks++) {
    seen = await window.webContents.executeJavaScript(look, true).catch(() => seen);
    await pause(100);
  }
  t.say(seen.isDrawn && seen.subject !== '', 'with the conversation in it', seen.subject);
  t.say(seen.isAlone, 'and nothing else');
  let isClosed = false;
  // The listener goes on before `destroy`, so the event cannot slip by unheard.
  window.once('closed', () => {
    isClosed = true;
  });
  window.destroy();
  await t.soon(() => isClosed);
  t.say(isClosed && others(t).length === 0 && t.window.isVisible(), 'closed, it leaves the first one');
}
