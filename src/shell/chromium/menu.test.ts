/*
 * Drives a context menu and the menu bar in a real page through made-up mouse and key input. Plain
 * items add a line to a shared list that says whether a key or the menu ran them, and the list is
 * compared as a whole at the end, so the order of the steps matters. Roles add nothing to it;
 * their effect shows in the text field.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Menu } from './menu.ts';
import { openTestbed } from './testbed.ts';
import { testing } from './testing.ts';
import { BrowserWindow } from './window.ts';

testing.begin();
openTestbed({ 'index.html': '<textarea>some words</textarea>' });

test('what is picked from a drawn menu runs, by mouse and by key, and the field keeps the focus', async () => {
  const window = new BrowserWindow({ width: 600, height: 400 });
  await window.loadURL('testpage://bed/index.html');
  const page = (code: string) => window.webContents.executeJavaScript(code);
  /** From the page to the program, back with a menu, and once more with what was picked. */
  const settled = async () => {
    for (let way = 0; way < 3; way++) await page('new Promise(requestAnimationFrame)');
  };
  const press = async (...keys: string[]) => {
    for (const keyCode of keys) {
      window.webContents.sendInputEvent({ type: 'keyDown', keyCode });
      await settled();
    }
  };
  const click = async (x: number, y: number, button: 'left' | 'right' = 'left') => {
    for (const type of ['mouseDown', 'mouseUp'] as const) {
      window.webContents.sendInputEvent({ type, x, y, button, clickCount: 1 });
    }
    await settled();
  };

  const picked: string[] = [];
  const pick = (name: string) => ({
    label: name,
    click: (_item: unknown, _window: unknown, event?: { triggeredByAccelerator?: boolean }) =>
      picked.push(`${name} ${event?.triggeredByAccelerator ? 'by its key' : 'from the menu'}`),
  });
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      { label: '&Mail', submenu: [pick('Write')] },
      {
        label: 'Me&ssage',
        submenu: [
          { ...pick('Star'), enabled: false },
          { ...pick('Done'), accelerator: 'F9' },
        ],
      },
    ]),
  );
  window.webContents.on('context-menu', () =>
    Menu.buildFromTemplate([pick('Search'), { role: 'selectAll' }, { role: 'cut' }]).popup({ window }),
  );

  // Puts the focus in the text field, which the later select-all and cut depend on.
  await click(20, 20);
  await click(20, 20, 'right');
  // A page cannot press what it cannot reach.
  await page(`document.elementFromPoint(60, 40).click()`);
  assert.deepEqual(picked, []);
  // The same point as the scripted click before it, but sent as real input: this one picks Search.
  await click(60, 40);
  await click(20, 20, 'right');
  // The second Down reaches the select-all role; in the next menu, Up goes straight to the last
  // item, cut.
  await press('Down', 'Down', 'Enter');
  await click(20, 20, 'right');
  await press('Up', 'Enter');
  // Empty only if both roles reached the field, so it kept the focus while the menus were open.
  assert.equal(await page('document.activeElement.value'), '');

  // Star is disabled, so a single Down in the second menu lands on Done.
  await press('F10', 'Right', 'Down', 'Enter');
  await press('F10', 'M', 'Enter');
  // Escape closes the bar without a pick, so this step leaves no line in the list.
  await press('F10', 'Escape');
  await press('F9');
  assert.deepEqual(picked, ['Search from the menu', 'Done from the menu', 'Write from the menu', 'Done by its key']);
});
