import { WORDS } from '../../updates/install.ts';
import { send } from '../../windows/push.ts';
import type { CheckTools } from '../tools.ts';

const VERSION = '9.9.11';

/** A version that goes in as the program opens is announced, and offered again when Windows was not let. */
export async function goingIn(t: CheckTools): Promise<void> {
  await t.press('[data-view="mail"]');
  // Nothing is installed in a check, so the page hears what the start would have told it.
  send('vtr:update-note', { version: VERSION, going: true });
  await t.until(({ $ }) => $('update-ask').offsetHeight > 0);
  const look = () =>
    t.page(({ $ }) => ({
      words: $('update-ask').offsetHeight > 0 ? $('update-ask-text').firstChild?.textContent?.trim() : 'nothing',
      buttons: ['update-install', 'update-later'].filter((id) => $(id).offsetHeight > 0).length,
    }));
  const going = await look();
  t.say(going.words === `Putting in version ${VERSION}.`, 'a version that goes in is announced', going.words);
  t.say(going.buttons === 0, 'with nothing to press meanwhile');
  await t.photograph('batch11-going-in.png');

  send('vtr:update-note', { version: VERSION, going: false, why: WORDS.declined });
  await t.until(({ $ }) => $('update-install').offsetHeight > 0);
  const declined = await look();
  t.say(
    declined.words === 'Windows was not given permission, so nothing was installed.' && declined.buttons === 2,
    'one that Windows did not let in is offered again',
    declined.words,
  );
  await t.page(({ offerUpdate }) => offerUpdate(null));
}
