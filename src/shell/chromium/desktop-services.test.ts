/*
 * Runs the tray icon and the notifications against a private `dbus-daemon`, on which the test
 * itself plays the desktop. One connection takes and releases the names of the panel's watcher and
 * of the notification service, and answers method calls from a table. The environment must point
 * to that bus before the shell's modules are imported, and their `beforeReady` hooks run before
 * the first `Tray` is made. After that each step changes an owner or sends a signal, then polls
 * until the shell has noticed.
 */
import assert from 'node:assert/strict';
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import * as dbus from '@jellybrick/dbus-next';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const NOTIFICATIONS = 'org.freedesktop.Notifications';

/** Starts no service by itself, as the person's own bus would. */
const configuration = (address: string): string => `<busconfig>
  <type>session</type>
  <listen>${address}</listen>
  <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy>
</busconfig>`;

/** A session with a message bus and nothing else on it. Answers whoever is asked by the member's name. */
async function emptySession(t: TestContext, answers: Record<string, (body: unknown[]) => [string, unknown[]]>) {
  const folder = mkdtempSync(join(tmpdir(), 'bus-'));
  const address = `unix:path=${join(folder, 'bus')}`;
  const file = join(folder, 'bus.conf');
  writeFileSync(file, configuration(address));
  const daemon = spawn('dbus-daemon', ['--nofork', '--print-address', `--config-file=${file}`]);
  // The daemon prints its address once it listens. Connecting before that could find no socket.
  await once(daemon.stdout, 'data');
  Object.assign(process.env, { DISPLAY: ':0', DBUS_SESSION_BUS_ADDRESS: address });
  const desktop = dbus.sessionBus();
  await once(desktop, 'connect');
  desktop.addMethodHandler((message: dbus.Message) => {
    // A message without a member looks up the empty string, finds no answer and is reported as not
    // handled.
    const answer = answers[message.member ?? ''];
    if (answer) desktop.send(dbus.Message.newMethodReturn(message, ...answer(message.body)));
    return answer !== undefined;
  });
  t.after(() => {
    daemon.kill();
    rmSync(folder, { recursive: true });
  });
  return desktop;
}

/**
 * Has no limit of its own: a condition that stays false ends with the timeout of the test.
 */
async function until(holds: () => boolean): Promise<void> {
  while (!holds()) await pause(10);
}

test('icon and notifications find the desktop whenever it comes, and again after it went', {
  skip: spawnSync('dbus-daemon', ['--version']).error && 'there is no dbus-daemon',
  timeout: 300_000,
}, async (t) => {
  const registered: unknown[] = [];
  // Read anew at each `Get`, so a later change alters the next answer.
  let hasPanel = true;
  const told: unknown[][] = [];
  const desktop = await emptySession(t, {
    Get: () => ['v', [new dbus.Variant('b', hasPanel)]],
    RegisterStatusNotifierItem: ([name]) => {
      registered.push(name);
      return ['', []];
    },
    GetCapabilities: () => ['as', [['body', 'body-markup']]],
    // `push` returns the new length, so the first notification gets the id 1, which the
    // `ActionInvoked` signal below refers to.
    Notify: (body) => ['u', [told.push(body)]],
  });
  // Not earlier: these look for the session as soon as they are made ready.
  const { Tray } = await import('./tray.ts');
  const { Notification } = await import('./notify.ts');
  const { beforeReady } = await import('./hooks.ts');
  await Promise.all(beforeReady.map((prepare) => prepare()));
  const tray = new Tray('/icons/app-32.png');
  assert.deepEqual([tray.isShown, Notification.isSupported()], [false, false]);

  // The second round proves that a watcher which went and came back is registered with again: the
  // list grows to 1, then to 2.
  for (const times of [1, 2]) {
    await desktop.requestName(WATCHER, 0);
    await until(() => tray.isShown && registered.length === times);
    await desktop.releaseName(WATCHER);
    await until(() => !tray.isShown);
  }
  // A watcher without a panel still gets the third registration, but the icon must not count as
  // shown.
  hasPanel = false;
  await desktop.requestName(WATCHER, 0);
  await until(() => registered.length === 3);
  assert.equal(tray.isShown, false);
  hasPanel = true;
  desktop.send(dbus.Message.newSignal('/StatusNotifierWatcher', WATCHER, 'StatusNotifierHostRegistered'));
  await until(() => tray.isShown);
  // The signal alone made the icon visible, without a fourth registration.
  assert.equal(registered.length, 3);
  assert.match(String(registered[1]), /^org\.kde\.StatusNotifierItem-\d+-1$/);

  await desktop.requestName(NOTIFICATIONS, 0);
  await until(() => Notification.isSupported());
  const note = new Notification({ title: 'Ann & Co', body: '<b>Lunch?</b>' });
  const heard: string[] = [];
  for (const event of ['click', 'close']) note.on(event, () => heard.push(event));
  note.show();
  await until(() => told.length === 1);
  // Places 3 and 4 of a `Notify` call are summary and body. The service announced `body-markup`,
  // so the body is escaped while the title keeps its plain ampersand.
  assert.deepEqual(told[0]?.slice(3, 5), ['Ann & Co', '&lt;b&gt;Lunch?&lt;/b&gt;']);
  const path = '/org/freedesktop/Notifications';
  desktop.send(dbus.Message.newSignal(path, NOTIFICATIONS, 'ActionInvoked', 'us', [1, 'default']));
  await until(() => heard.length === 1);
  // No closing signal is sent: the loss of the service alone has to raise "close".
  await desktop.releaseName(NOTIFICATIONS);
  await until(() => heard.length === 2);
  assert.deepEqual(heard, ['click', 'close']);
});
