import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { until } from '../support/program.ts';

const row = (cell: string) => `<tr>${`<td>${cell}</td>`.repeat(14)}</tr>`;
const FIGURES = `<table>${row('1234567.00')}</table>`;
const LETTER = `<p id="before">Dear Ann,</p>${FIGURES}<table><tr><td><p>The same again:</p>${FIGURES}</td></tr></table>`;

test('a wide table fits the paper whole, the letter around it keeps its size, and it all stays unread', async () => {
  await using live = await LivePage.withMail();
  const head = 'From: Eve <eve@example.org>\r\nSubject: Figures\r\nMessage-ID: <figures@x>\r\nContent-Type: text/html';
  live.imap.deliver('INBOX', `${head}\r\n\r\n${LETTER}`);
  await live.getAllMail();
  await live.until(({ items }) => items.some(({ subject }) => subject === 'Figures'));
  const index = await live.run(({ items }) => items.findIndex(({ subject }) => subject === 'Figures'));
  await live.program.run(({ frame }, pointed) => {
    const hint = { kind: 'message', index: pointed };
    frame.mainWindow?.webContents.send('vtr:context-action', { action: 'msg:print', hint });
  }, index);
  await live.until(({ $ }) => $('sync-line').textContent === 'Drawing the pages…');
  await until(() =>
    live.program.run(({ shell }) =>
      shell.BrowserWindow.getAllWindows().some((window) => window.getTitle() === 'Print — Figures'),
    ),
  );
  const sizes = await live.program.run(({ shell }) => {
    const drawn = shell.BrowserWindow.getAllWindows().find(({ webContents }) => /paper=1$/.test(webContents.getURL()));
    return drawn?.webContents.executeJavaScript(`(() => {
      document.documentElement.style.width = '190mm';
      const letter = document.querySelector('.rich').getBoundingClientRect();
      const cells = [...document.querySelectorAll('.rich td:last-child')];
      return {
        cells: cells.length,
        outside: cells.filter((cell) => cell.getBoundingClientRect().right > letter.right + 1).length,
        letters: new Set([...document.querySelectorAll('.rich p')].map((words) => words.currentCSSZoom)).size,
      };
    })()`);
  });
  assert.deepEqual(sizes, { cells: 3, outside: 0, letters: 1 });
  await live.until(({ $ }) => $('sync-line').textContent === '');
  const flags = await live.program.run(({ frame }) =>
    frame.store?.sql("SELECT flags FROM messages WHERE subject = 'Figures'").get(),
  );
  assert.deepEqual(flags, { flags: '[]' });
});
