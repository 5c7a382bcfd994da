/*
 * Runs a real Updater against a loopback server that hands out both the notice and the installer.
 * A test changes what is published, calls check(), then reads the status or asks for a download.
 * The updater keeps its state between steps, so their order is part of what is tested.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { loopbackServer } from '../../../packages/desktop-core/src/test-support/loopback-server.ts';
import { installer, notice, publicKey } from '../../../packages/desktop-core/src/test-support/release.ts';
import { DOWNLOAD_PREFIX, Updater } from './check.ts';

/** The maker's website: `published` is the notice that it has now, or a status. */
async function website(t: TestContext) {
  const tempDir = mkdtempSync(join(tmpdir(), 'veltrane-updates-'));
  t.after(() => rmSync(tempDir, { recursive: true }));
  const site = { published: 404 as object | number, fetched: 0, onFetch() {} };
  const address = await loopbackServer(t, (request, response) => {
    if (request.url === '/setup') {
      site.fetched += 1;
      // Called before the bytes go out, so whatever it does happens while download() is still
      // waiting for them.
      site.onFetch();
      response.end(installer);
    } else if (typeof site.published === 'number') response.writeHead(site.published).end();
    else response.end(JSON.stringify(site.published));
  });
  const told: string[] = [];
  const updater = new Updater({
    currentVersion: '1.5.0',
    publicKey,
    manifestUrl: () => address,
    tempDir,
    onFound: (version) => told.push(version),
  });
  const release = (version: string) => notice({ version, url: `${address}/setup` });
  return { site, updater, told, release, left: () => readdirSync(tempDir), tempDir };
}

test('only what is signed, newer and still published is offered, and each version once', async (t) => {
  const { site, updater, told, release } = await website(t);
  const good = release('1.6.0');
  // The version found outlives a refused notice and a 503. The 1.4.0, older than the running
  // 1.5.0, and the 410 both clear it through withdraw().
  const steps: [published: object | number, state: string, found: string | null][] = [
    [404, 'none-published', null],
    [{ ...good, version: '1.7.0' }, 'refused', null],
    [good, 'update-available', '1.6.0'],
    [good, 'update-available', '1.6.0'],
    [503, 'check-failed', '1.6.0'],
    [{ ...good, size: 1 }, 'refused', '1.6.0'],
    [release('1.4.0'), 'up-to-date', null],
    [good, 'update-available', '1.6.0'],
    [410, 'none-published', null],
  ];
  for (const [published, state, found] of steps) {
    site.published = published;
    await updater.check();
    const status = updater.status();
    assert.deepEqual([status.state, status.found], [state, found]);
  }
  // Nine checks tell twice: withdraw() at 1.4.0 forgets which version was told, so the 1.6.0 after
  // it counts as news.
  assert.deepEqual(told, ['1.6.0', '1.6.0'], 'again only after it had been taken back');

  // check() reads publicKey afresh, so the notice accepted above is refused under another key.
  updater.publicKey = generateKeyPairSync('ed25519').publicKey.export({ type: 'spki', format: 'pem' }).toString();
  site.published = good;
  assert.equal((await updater.check()).state, 'refused');
});

test('an installer is fetched once, verified where it lies, and gone with its release', async (t) => {
  const { site, updater, release, left, tempDir } = await website(t);
  await assert.rejects(updater.download(), { code: 'NOTHING_FOUND' });
  site.published = release('1.6.0');
  await updater.check();

  const first = await updater.download();
  assert.deepEqual(readFileSync(first.file), installer);
  assert.equal(await updater.download(), first);
  assert.equal(site.fetched, 1);
  // Changed bytes fail stillGood(), so the next call fetches into a new folder and then removes
  // the old one.
  writeFileSync(first.file, 'something else');
  const second = await updater.download();
  assert.notEqual(second.dir, first.dir);
  assert.equal(left().length, 1);

  site.published = release('1.7.0');
  await updater.check();
  // The version found turns null during the fetch, so download() throws before it makes a folder;
  // withdraw() itself removes the one of 1.6.0.
  site.onFetch = () => updater.withdraw();
  await assert.rejects(updater.download(), { code: 'WITHDRAWN' });
  assert.deepEqual(left(), []);

  const folders = ['old', 'wanted'].map((name) => join(tempDir, DOWNLOAD_PREFIX + name));
  for (const folder of folders) mkdirSync(folder);
  // The directory entry of a link does not count as a directory, so sweep() passes it by although
  // its name fits. Of the three, "old" alone goes.
  symlinkSync(tmpdir(), join(tempDir, `${DOWNLOAD_PREFIX}link`));
  assert.equal(updater.sweep({ keep: folders[1] ?? null }), 1);
  assert.deepEqual(left().sort(), [`${DOWNLOAD_PREFIX}link`, `${DOWNLOAD_PREFIX}wanted`]);
});
