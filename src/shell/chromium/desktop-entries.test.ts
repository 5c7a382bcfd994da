/*
 * Points the desktop entries at temporary folders through the environment, then checks their
 * answers and the files they leave. Each test sets its variables before the first call and removes
 * its folder afterwards.
 */
import assert from 'node:assert/strict';
import { appendFileSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { desktopEntries } from './desktop-entries.ts';

test('the program starts at login until the person switches that off, here or in the desktop', (t) => {
  const settings = mkdtempSync(join(tmpdir(), 'settings-'));
  t.after(() => rmSync(settings, { recursive: true }));
  Object.assign(process.env, { DISPLAY: ':0', XDG_CONFIG_HOME: settings });
  const entry = join(settings, 'autostart/veltrane-mail.desktop');
  const starts = () => desktopEntries.getLoginItemSettings().openAtLogin;

  assert.equal(starts(), false);
  desktopEntries.setLoginItemSettings({ openAtLogin: true, args: ['--hidden', 'a "b" 100%'] });
  assert.equal(starts(), true);
  // `--hidden` is a plain word and stays bare. In the other argument each quote gets a backslash,
  // which is then doubled for the file, and `100%` becomes `100%%`.
  assert.match(readFileSync(entry, 'utf8'), / --hidden "a \\\\"b\\\\" 100%%"$/m);
  // Stands for the desktop's own switch. The next call with `openAtLogin: true` writes the whole
  // file anew, which drops this mark.
  appendFileSync(entry, 'Hidden=true\n');
  assert.equal(starts(), false);
  desktopEntries.setLoginItemSettings({ openAtLogin: true });
  assert.equal(starts(), true);
  desktopEntries.setLoginItemSettings({ openAtLogin: false });
  assert.equal(starts(), false);
});

test('a copy that is not installed opens only the links for which it says how it is started', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'links-'));
  t.after(() => rmSync(home, { recursive: true }));
  Object.assign(process.env, { DISPLAY: ':0', XDG_CONFIG_HOME: home, XDG_DATA_HOME: home, XDG_DATA_DIRS: home });
  // No folder searched holds the package's entry and no path is given, so this is refused before
  // anything is written.
  assert.equal(desktopEntries.setAsDefaultProtocolClient('mailto'), false);
  desktopEntries.setAsDefaultProtocolClient('vtr', '/usr/bin/node', ['/a b/entry.ts']);
  assert.deepEqual(readdirSync(join(home, 'applications')), ['veltrane-mail-vtr.desktop']);
  const entry = readFileSync(join(home, 'applications/veltrane-mail-vtr.desktop'), 'utf8');
  // `.*` leaves room for the options Node itself was started with. `%u` is added after quoting, so
  // its percent sign stays single.
  assert.match(entry, /^Exec=\/usr\/bin\/node .*"\/a b\/entry\.ts" %u\nMimeType=x-scheme-handler\/vtr;$/m);
});
