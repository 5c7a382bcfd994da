import { built } from '../../frame.ts';
import { LONG_THREAD_UID, seedLongThread } from '../seed.ts';
import type { CheckTools } from '../tools.ts';

/** A long conversation is folded in the middle, and unfolds where it was folded. */
export async function longConversation(t: CheckTools): Promise<void> {
  const store = built('store');
  const { accountId } = t;
  seedLongThread(store, accountId);
  await t.page(({ refreshList }) => refreshList());
  const isListed = await t.open('The long one');
  await t.until(({ $ }) => $('reader').querySelectorAll('.read-msg').length === 3);
  const bar = await t.page(({ $ }) => {
    const fold = $('reader').querySelector('.thread-fold');
    return { words: fold?.textContent.replace(/\s+/g, ' ') ?? '', isButton: fold instanceof HTMLButtonElement };
  });
  t.say(
    bar.words.includes('5 earlier messages'),
    'the middle of a long conversation is folded away',
    isListed ? bar.words : 'it is not in the list',
  );
  t.say(/maya|tomas|robin/i.test(bar.words), 'the fold says whose words are behind it', bar.words);
  t.say(bar.isButton, 'the keyboard reaches it');

  const drawn = () =>
    t.page(({ $ }) => {
      const messages = [...$('reader').querySelectorAll<HTMLElement>('.read-msg')];
      return {
        height: messages.reduce((sum, { offsetHeight }) => sum + offsetHeight, 0),
        numbers: messages.map(({ textContent }) => Number(/Reply number (\d)/.exec(textContent)?.[1])).join(''),
        isFolded: $('reader').querySelector('.thread-fold') !== null,
      };
    });
  const folded = await drawn();
  await t.press('#reader .thread-fold');
  await t.until(({ $ }) => $('reader').querySelectorAll('.read-msg').length === 8);
  const open = await drawn();
  t.say(open.height > folded.height, 'unfolded, the others are really drawn', `${folded.height}, ${open.height}px`);
  t.say(open.numbers === '12345678', '⛔ every message stands in its place', open.numbers);
  t.say(!open.isFolded, 'the fold is gone');

  store.db.prepare('DELETE FROM messages WHERE account_id = ? AND uid >= ?').run(accountId, LONG_THREAD_UID);
  await t.page(({ refreshList }) => refreshList());
  const left = await t.page(({ $ }) => $('list').textContent.includes('The long one'));
  t.say(!left, 'a conversation without messages leaves the list');
  await t.open('Lunch on Thursday');
}
