/*
 * Plays whole runs of the program against a loopback website: a run checks and fetches, and the
 * version goes in at the next start, at the quit or on a press. Runs within a test share the data
 * folder, the preferences and the frame, while a fake installer start records its switches. The
 * last test calls the real startInstaller instead, with a shell script in PowerShell's place.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { loopbackServer } from '../../../packages/desktop-core/src/test-support/loopback-server.ts';
import { installer, notice, publicKey } from '../../../packages/desktop-core/src/test-support/release.ts';
import { app } from '../../shell/index.ts';
import { frame } from '../frame.ts';
import { Updater } from './check.ts';
import { type InstallOutcome, QUIET_SWITCHES, SWITCHES, startInstaller, WORDS } from './install.ts';
import { UpdateMoments } from './moments.ts';
import { PENDING_FILE } from './waiting.ts';

/** A Windows computer for which 1.6.0 is published. `answer` is what Windows' question brings. */
async function computer(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'veltrane-moments-'));
  t.after(() => rmSync(home, { recursive: true }));
  app.setPath('userData', home);
  // The handler may name site because no request comes before the await has filled it.
  const site = await loopbackServer(t, (request, response) => {
    response.end(
      request.url === '/setup' ? installer : JSON.stringify(notice({ version: '1.6.0', url: `${site}/setup` })),
    );
  });
  // Made outside start(), so a No remembered in one run is still there in the next.
  const preferences = new Map<string, string>();
  const mailbox = {
    pref: (name: string) => preferences.get(name) ?? null,
    setPref: (name: string, value: string) => preferences.set(name, value),
  };
  const started: (readonly string[])[] = [];
  const windows = { answer: 'started' as InstallOutcome };
  const quits = t.mock.method(app, 'quit', () => {}).mock;
  t.mock.method(console, 'log', () => {});
  /** A start of the program, up to where its page is loaded. */
  const start = async (currentVersion = '1.5.0') => {
    const updater = new Updater({ currentVersion, publicKey, manifestUrl: () => site, tempDir: home });
    const moments = new UpdateMoments({
      platform: 'win32',
      async startInstaller(file, switches) {
        assert.deepEqual(readFileSync(file), installer);
        started.push(switches);
        return windows.answer;
      },
    });
    // The frame belongs to its module, so each start resets the flags as a new process would. The
    // updater goes in first because waitingAtStart() verifies against it.
    Object.assign(frame, { updater, mailbox, updating: false, installerStarted: false });
    frame.waitingAtStart = moments.waitingAtStart();
    return { updater, moments };
  };
  t.after(() => Object.assign(frame, { updater: null, mailbox: null, updating: false, installerStarted: false }));
  return { home, start, started, windows, quits, preferences, isKept: () => existsSync(join(home, PENDING_FILE)) };
}

const settled = () => new Promise((resolve) => setTimeout(resolve, 0));

async function fetched({ start, isKept }: Awaited<ReturnType<typeof computer>>) {
  const run = await start();
  await run.updater.check();
  run.moments.fetchQuietly();
  // fetchQuietly() hands back no promise. The pending file is written after the download was
  // verified, so its appearance marks the end.
  while (!isKept()) await settled();
  return run;
}

test('a version fetched in one run goes in at the next start, and only if nobody has touched it', async (t) => {
  const pc = await computer(t);
  await fetched(pc);

  const next = await pc.start();
  assert.equal(frame.waitingAtStart?.version, '1.6.0');
  await next.moments.putInWaiting();
  assert.deepEqual(pc.started, [SWITCHES]);
  assert.equal(pc.isKept(), false);
  // The quit comes from a timer set once the installer runs, and putInWaiting() returns without
  // waiting for it.
  while (pc.quits.callCount() === 0) await settled();

  await fetched(pc);
  await pc.start('1.6.0');
  assert.equal(frame.waitingAtStart, null, 'it has gone in');

  await fetched(pc);
  const late = await pc.start();
  const { file = '' } = frame.waitingAtStart ?? {};
  // The start has verified the file by now. putInWaiting() verifies it again, so this change stops
  // the install and drops the pending update.
  writeFileSync(file, 'changed while the page loaded');
  await late.moments.putInWaiting();
  assert.equal(pc.started.length, 1);
  assert.equal(pc.isKept(), false);
});

test('as the program closes the version goes in, the quit is held once, and a No is final for it', async (t) => {
  const pc = await computer(t);
  const { moments } = await fetched(pc);
  pc.windows.answer = 'declined';
  const quit = { preventDefault: t.mock.fn() };
  assert.equal(moments.holdsQuit(quit), true);
  // One turn is enough: this quit follows the installer's answer directly, without the timer that
  // #install() sets.
  await settled();
  assert.deepEqual(pc.started, [QUIET_SWITCHES]);
  assert.deepEqual([quit.preventDefault.mock.callCount(), pc.quits.callCount()], [1, 1]);
  // The updating flag stays true after the first hold, so the second call answers false although
  // the installer was declined.
  assert.equal(moments.holdsQuit(quit), false, 'the quit that it let go');

  // The No left the pending file in place; this start finds the version declined and throws it
  // away.
  await pc.start();
  assert.equal(frame.waitingAtStart, null);
  assert.equal(pc.isKept(), false);
});

test('"Install it" fetches once, starts what was verified, and says in words why it cannot', async (t) => {
  const pc = await computer(t);
  const { updater, moments } = await pc.start();
  assert.deepEqual(await moments.get(), { ok: false, why: WORDS.nothing });
  await updater.check();
  assert.deepEqual(await moments.run(), { ok: false, why: WORDS.download });
  // The first get() sets the updating flag before it awaits anything, so the second, called in the
  // same turn, is already busy.
  const [first, second] = await Promise.all([moments.get(), moments.get()]);
  assert.deepEqual(
    [first, second],
    [
      { ok: true, version: '1.6.0' },
      { ok: false, why: WORDS.busy },
    ],
  );

  pc.windows.answer = 'declined';
  assert.deepEqual(await moments.run(), { ok: false, why: WORDS.declined });
  assert.deepEqual([...pc.preferences], [], 'that No was to one press');
  pc.windows.answer = 'started';
  assert.deepEqual(await moments.run(), { ok: true, version: '1.6.0' });
  assert.deepEqual(await moments.run(), { ok: false, why: WORDS.busy }, 'until the program has ended');
  // Waiting out the timer keeps its quit inside this test, while app.quit is still mocked.
  while (pc.quits.callCount() === 0) await settled();

  // The updating flag is still true here, but whyNot() looks at the platform first.
  const elsewhere = new UpdateMoments({ platform: 'linux' });
  assert.deepEqual(await elsewhere.get(), { ok: false, why: WORDS.notWindows });
});

test('the installer gets known switches only, and its path is no part of the command that starts it', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-powershell-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const { SystemRoot } = process.env;
  t.after(() => {
    if (SystemRoot === undefined) delete process.env.SystemRoot;
    else process.env.SystemRoot = SystemRoot;
  });
  process.env.SystemRoot = join(folder, 'Windows');
  assert.equal(await startInstaller('setup.exe', SWITCHES), 'failed', 'there is no PowerShell');

  // Away from Windows a backslash is an ordinary character in a file name, so everything after the
  // folder names one file and no directories are needed.
  const powershell = `${process.env.SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`;
  writeFileSync(powershell, `#!/bin/sh\nprintf '%s\\n' "$VTR_UPDATE_INSTALLER" "$@" > '${folder}/asked'\n`);
  chmodSync(powershell, 0o755);
  // scriptFor() throws inside the promise's executor, which rejects the promise, and
  // startInstaller() answers that with "failed". In the second list /S is known, but one unknown
  // switch refuses the whole list.
  for (const switches of [[], ['/S', '/D=C:\\Elsewhere']]) {
    assert.equal(await startInstaller('setup.exe', switches), 'failed', switches.join());
  }
  assert.ok(!existsSync(join(folder, 'asked')), 'unknown switches start nothing');
  const path = "C:\\Users\\O'Neil; calc\\setup.exe";
  assert.equal(await startInstaller(path, SWITCHES), 'started');
  // The shell script wrote the variable first, then the arguments. The command itself has several
  // lines and is split as well, so its $switches line can be found whole.
  const [installerPath, ...command] = readFileSync(join(folder, 'asked'), 'utf8').split('\n');
  assert.equal(installerPath, path);
  assert.ok(!command.join().includes('setup.exe'));
  assert.ok(command.includes("$switches = @('--updated', '/S', '--force-run')"));
});
