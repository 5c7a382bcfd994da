import { $, onPress } from '../kit/elements.ts';
import { sayShort } from '../kit/notices.ts';
import { readPref, savePref } from '../kit/preferences.ts';

/** What happened to the person's data while the program was closed. It stays until somebody has read it. */
export async function showStoreNote(): Promise<void> {
  const text = await readPref('store_note');
  sayShort($('store-note-text'), text);
  $('store-note').hidden = text === '';
}

onPress($('store-note-read'), () => {
  $('store-note').hidden = true;
  savePref('store_note', '');
});
