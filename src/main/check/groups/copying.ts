/*
 * Checks one open message for what it draws and what it holds back, and then what copying puts on
 * the clipboard. The pictures and the table belong to the opened statement, while the fields are
 * copied from the first row of the list, which is another message. The table goes the whole way:
 * it is selected in the page, copied by the window, and read back from the system's clipboard as
 * HTML and as plain text.
 */
import { clipboard } from '../../../shell/index.ts';
import { COLLEAGUE } from '../seed.ts';
import { arriving, type CheckTools, withClipboard } from '../tools.ts';

/** What a message carries itself is shown, what lies elsewhere is not, and copying takes whole things. */
export async function copying(t: CheckTools): Promise<void> {
  await t.open('March statement');
  await checkPictures(t);
  await checkFields(t);
  await withClipboard(() => checkTable(t));
}

async function checkPictures(t: CheckTools): Promise<void> {
  // naturalWidth is 0 until the picture has been decoded, so this waits for a picture that can be
  // drawn and not just for its element.
  await t.until(({ $ }) => $('reader').querySelector<HTMLImageElement>('.img-inline img')?.naturalWidth);
  const seen = await t.page(({ $ }) => {
    const picture = $('reader').querySelector<HTMLImageElement>('.img-inline img');
    return {
      width: picture?.naturalWidth ?? 0,
      source: picture?.src.slice(0, 20) ?? '',
      held: $('reader').querySelectorAll('.img-blocked').length,
      files: [...$('reader').querySelectorAll('.attach-row .attach-name')].map(({ textContent }) => textContent).join(),
    };
  });
  t.say(seen.width > 0, 'a picture that came with the message is drawn', seen.source);
  t.say(seen.source.startsWith('data:image/png'), '⛔ from its own bytes, as what they are', seen.source);
  t.say(seen.held === 1, '⛔ the one that lies with the sender is still held back', seen.held);
  t.say(!seen.files.includes('logo.png'), 'what is drawn is not listed again', seen.files);
  t.say(seen.files.includes('chart.png'), 'what is not drawn is listed');
}

async function checkFields(t: CheckTools): Promise<void> {
  /** What the right-click menu does with the first row. */
  const copied = (what: string) => t.copied(`msg:${what}`, { kind: 'message', index: 0 });
  const address = await copied('copy-address');
  t.say(address === COLLEAGUE.address, 'copying a sender takes the address alone', address);
  const subject = await copied('copy-subject');
  t.say(subject === 'Lunch on Thursday?', 'copying a subject takes all of it', subject);
  const message = await copied('copy-message');
  // "book it" comes from the body, so a copy of the heading alone would not pass.
  t.say(
    message.startsWith('From: ') && message.includes('Subject: ') && message.includes('book it'),
    'copying a message takes its heading and its words',
    message.length,
  );
}

async function checkTable(t: CheckTools): Promise<void> {
  await t.page(({ $ }) => {
    const table = $('reader').querySelector('.read-body table');
    const range = document.createRange();
    if (!table) return;
    // selectNode takes in the table element itself; selecting only its contents could lose the
    // surrounding tag that the check looks for.
    range.selectNode(table);
    getSelection()?.removeAllRanges();
    getSelection()?.addRange(range);
  });
  // Copies whatever is selected in the page, so the range has to be set first. It reports no end,
  // which is why the clipboard is then asked until something arrives.
  t.window.webContents.copy();
  const html = await arriving(async () => {
    const [item] = await clipboard.read();
    // An empty text stands for "not there yet" while the clipboard holds no HTML.
    return item?.types.includes('text/html') ? (await item.getType('text/html')).text() : '';
  });
  t.say(/<table/i.test(html) && /<t[dh]/i.test(html), 'a table is copied as a table', html.length);
  // Read after the HTML has arrived, since both forms are written by the same copy.
  const text = await clipboard.readText();
  t.say(text.includes('12.40'), 'and as plain text', text);
}
