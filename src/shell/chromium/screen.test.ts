import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';

const PROGRAM = `
  const { app, BrowserWindow } = await import(process.argv[1]);
  app.setPath('userData', process.argv[2]);
  app.whenReady().then(async () => {
    const window = new BrowserWindow({ width: 900, height: 650, show: false });
    await window.loadURL('file://' + process.argv[3]);
    window.show();
    const size = () => window.webContents.executeJavaScript('[innerWidth, innerHeight, outerWidth, outerHeight]');
    const first = await size();
    window.setSize(700, 500);
    let second = first;
    while (second[0] === first[0]) second = await size();
    console.log(JSON.stringify([first, second]));
    app.quit();
  });
`;
const skip = spawnSync('which', ['xvfb-run']).status !== 0 && 'there is no xvfb-run';

test('a real window holds the page and nothing else', { skip }, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'screen-'));
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const shell = new URL('./index.ts', import.meta.url).href;
  const program = [process.execPath, '--input-type=module', '-e', PROGRAM, shell, folder, import.meta.filename];
  const { stdout } = await promisify(execFile)('xvfb-run', ['-a', ...program], { timeout: 30_000 });
  assert.deepEqual(JSON.parse(stdout), [
    [900, 650, 900, 650],
    [700, 500, 700, 500],
  ]);
});
