/*
 * Tests real windows on a virtual display. Each program below is a text that `onScreen` runs in a
 * separate Node process under `xvfb-run`; it prints one JSON value, which the test compares. Some
 * need a window manager, which is started on the same display beforehand. A test is skipped where
 * a tool that it needs is not installed.
 */
import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';

/**
 * The new size reaches the page some time after `setSize`, so it is asked for until the inner
 * width changes. If it never does, the time limit in `onScreen` ends the run.
 */
const SIZES = `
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
/**
 * Waits up to ten seconds for both the state and the focus, then prints whatever holds. A failure
 * thus shows what was wrong instead of running into the time limit.
 */
const MAXIMISED = `
  const { app, BrowserWindow } = await import(process.argv[1]);
  app.setPath('userData', process.argv[2]);
  app.whenReady().then(async () => {
    const window = new BrowserWindow({ show: false });
    await window.loadURL('file://' + process.argv[3]);
    window.maximize();
    const seen = async () => {
      const { bounds } = await window.webContents.page.send('Browser.getWindowForTarget');
      return [bounds.windowState, await window.webContents.executeJavaScript('document.hasFocus()')];
    };
    const end = Date.now() + 10_000;
    while (Date.now() < end && String(await seen()) !== 'maximized,true') await new Promise((done) => setTimeout(done, 50));
    console.log(JSON.stringify(await seen()));
    app.quit();
  });
`;
/**
 * While the first dialog is open, a second request must come back cancelled, and a click on the
 * window at its left edge must not bring it to the front. Killing the dialog's window has to count
 * as a cancel and uncover the page. A new dialog is then opened to see that destroying its window
 * ends it as well.
 */
const ASKED = `
  const { app, BrowserWindow, dialog } = await import(process.argv[1]);
  const { execFileSync } = await import('node:child_process');
  const xdotool = (...words) => execFileSync('xdotool', words, { encoding: 'utf8' }).trim();
  app.setPath('userData', process.argv[2]);
  app.whenReady().then(async () => {
    const window = new BrowserWindow({ width: 1000, height: 900, title: 'Mail', show: false });
    await window.loadURL('file://' + process.argv[3]);
    window.show();
    const ask = () => dialog.showOpenDialog(window, { title: 'Which file?' });
    const inFront = async (title) => {
      for (const end = Date.now() + 10_000; Date.now() < end; ) {
        try {
          if (xdotool('getactivewindow', 'getwindowname') === title) return true;
        } catch {} // There is none just now.
        await new Promise((done) => setTimeout(done, 50));
      }
      return false;
    };
    const isCovered = () => window.webContents.executeJavaScript("document.querySelector('[popover]') !== null");
    const first = ask();
    const seen = [await inFront('Which file?'), await isCovered(), (await ask()).canceled];
    xdotool('mousemove', '3', '500', 'click', '1');
    seen.push(await inFront('Which file?'));
    xdotool('getactivewindow', 'windowkill');
    seen.push((await first).canceled, await isCovered());
    const second = ask();
    seen.push(await inFront('Which file?'));
    window.destroy();
    console.log(JSON.stringify([...seen, (await second).canceled]));
    app.quit();
  });
`;
/**
 * The failure is caught and printed, so that the process ends normally and its output can be read
 * like that of the others.
 */
const UNREACHABLE = `
  const { app } = await import(process.argv[1]);
  app.setPath('userData', process.argv[2]);
  app.whenReady().catch(({ message }) => {
    console.log(JSON.stringify(message));
    app.exit();
  });
`;

/**
 * Gives what `skip` expects: false when all programs are found, otherwise the reason, naming the
 * first one missing. Where `which` itself cannot be run, its status is null and the program counts
 * as missing.
 */
const missing = (...programs: string[]) => {
  const program = programs.find((name) => spawnSync('which', [name]).status !== 0);
  return program !== undefined && `there is no ${program}`;
};

/** Runs the program on a display of its own, which this shell command prepares. */
async function onScreen(t: TestContext, program: string, prepare = ''): Promise<unknown> {
  const folder = mkdtempSync(join(tmpdir(), 'screen-'));
  t.after(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const shell = new URL('./index.ts', import.meta.url).href;
  const node = [process.execPath, '--input-type=module', '-e', program, shell, folder, import.meta.filename];
  // The second `sh` only fills `$0`. The Node command follows as separate arguments, and `"$@"`
  // passes them on intact, so the program's text needs no quoting for the shell.
  const command = ['sh', '-c', `${prepare} "$@"`, 'sh', ...node];
  const { stdout } = await promisify(execFile)('xvfb-run', ['-a', ...command], { timeout: 300_000 });
  // The output must be the JSON value alone: another line printed by the program or by `prepare`
  // would break the parsing.
  return JSON.parse(stdout);
}

test('a real window holds the page and nothing else', { skip: missing('xvfb-run') }, async (t) => {
  // Equal inner and outer sizes mean that no frame or bar of the engine takes room from the page.
  assert.deepEqual(await onScreen(t, SIZES), [
    [900, 650, 900, 650],
    [700, 500, 700, 500],
  ]);
});

test('a window that opens maximised comes onto the screen, its page ready for keys', {
  skip: missing('xvfb-run', 'openbox'),
}, async (t) => {
  // The window manager runs in the background, silenced to keep the output clean, and gets a
  // second to take over the display before the program starts.
  assert.deepEqual(await onScreen(t, MAXIMISED, 'openbox >/dev/null 2>&1 & sleep 1;'), ['maximized', true]);
});

test('a file dialog stays in front of its window, which waits for it and ends it', {
  skip: missing('xvfb-run', 'openbox', 'xdotool', 'zenity'),
}, async (t) => {
  const seen = await onScreen(t, ASKED, 'openbox >/dev/null 2>&1 & sleep 1;');
  // The order is that in which `ASKED` collects its answers. They get names so that a failed
  // comparison tells which step went wrong. `after` holds the last three: the page is uncovered,
  // the new dialog is in front, and it ends cancelled with its window.
  const [isInFront, isCovered, secondIsCancelled, isStillInFront, crashIsCancel, ...after] = seen as boolean[];
  assert.deepEqual(
    { isInFront, isCovered, secondIsCancelled, isStillInFront, crashIsCancel, after },
    {
      isInFront: true,
      isCovered: true,
      secondIsCancelled: true,
      isStillInFront: true,
      crashIsCancel: true,
      after: [false, true, true],
    },
  );
});

test('a start fails with the name of the display that cannot be reached', { skip: missing('xvfb-run') }, async (t) => {
  // `prepare` runs inside `xvfb-run`, so its `DISPLAY` replaces the one that was just set up.
  const said = await onScreen(t, UNREACHABLE, 'export DISPLAY=:987;');
  assert.equal(said, 'The display ":987" cannot be reached, so no window can be shown.');
});
