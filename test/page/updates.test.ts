import assert from 'node:assert/strict';
import { test } from 'node:test';
import { loopbackServer } from '../../packages/desktop-core/src/test-support/loopback-server.ts';
import { notice, publicKey } from '../../packages/desktop-core/src/test-support/release.ts';
import { LivePage } from '../support/page.ts';

test('a new version is offered above the list until "Later", and says where it comes from on Linux', async (t) => {
  let version = '9.1.0';
  const site = await loopbackServer(t, (_, response) => response.end(JSON.stringify(notice({ version }))));
  await using live = await LivePage.withMail();
  await live.program.run(
    ({ frame }, key, address) =>
      Object.assign(frame.updater ?? {}, { publicKey: key, manifestUrl: () => address }) && 0,
    publicKey,
    site,
  );
  const offered = () => live.run(({ $ }) => ($('update-ask').hidden ? null : $('update-ask-text').textContent));
  const check = () => live.run(async () => (await vtr.checkForUpdate()).state);

  assert.equal(await offered(), null);
  assert.equal(await check(), 'update-available');
  await live.until(({ $ }) => !$('update-ask').hidden);
  assert.equal(await offered(), 'Version 9.1.0 is ready.');
  await live.click('#update-install');
  await live.until(({ $ }) => !$('update-install', HTMLButtonElement).disabled);
  assert.match((await offered()) ?? '', /^Here a new version comes from the website\./);

  await live.click('#update-later');
  await live.run(({ offerUpdate }) => offerUpdate('9.1.0'));
  assert.equal(await offered(), null);
  version = '9.2.0';
  await check();
  await live.until(({ $ }) => !$('update-ask').hidden);
  assert.equal(await offered(), 'Version 9.2.0 is ready.');
});
