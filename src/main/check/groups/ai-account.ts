/*
 * Walks the AI view through one whole connection: the view before any account, handbacks that must
 * be refused, one that is accepted, and the disconnect. Page state is read through t.page, while
 * the handbacks are applied directly in the main process, where the shared attachment and secret
 * store show what they left behind. The order matters, since openAttach must come before the
 * handback that is to succeed, and the free view is checked while nothing is connected.
 */
import { secureStorageBackend } from '@veltrane/desktop-core';
import { safeStorage } from '../../../shell/index.ts';
import { applyAttachUrl, openAttach } from '../../ai/account.ts';
import { ACCOUNT_SERVICE } from '../../config.ts';
import { built } from '../../frame.ts';
import type { CheckTools } from '../tools.ts';

const handback = (token: string, kind: string, server = ACCOUNT_SERVICE): string =>
  `vtr://attach?${new URLSearchParams({ token, kind, server })}`;

/**
 * Differs from the real server by one hyphen. If ACCOUNT_SERVICE did not contain that word,
 * replace would return it unchanged and the refusal below would be tested with the real server.
 */
const LOOKS_ALIKE = ACCOUNT_SERVICE.replace('veltrane', 'vel-trane');

/** What AI would do, what it takes to connect it, and that nobody else can. */
export async function aiAccount(t: CheckTools): Promise<void> {
  await t.press('[data-view="ai"]');
  await t.until(({ $ }) => $('ai-cta').querySelector('button'));
  await checkFreeView(t);

  const { ok } = await t.page(() => vtr.beginAttach('https://evil.example/'));
  t.say(!ok, '⛔ a page cannot name an address to connect to');

  const { attachment } = built('store');
  const secrets = built('store').secrets(secureStorageBackend(safeStorage));
  // A function and not a value, because it is asked again after each refusal and once more after
  // the disconnect.
  const isNothing = () => attachment.state === null && !secrets.has('attach', 'token');
  t.say(
    applyAttachUrl(handback('x', 'tandrel')) === null && isNothing(),
    '⛔ a handback that nobody asked for connects nothing',
  );
  // With a request of the same kind open, the server is what sets this handback apart from the one
  // accepted further down.
  openAttach('tandrel');
  t.say(
    applyAttachUrl(handback('x', 'tandrel', LOOKS_ALIKE)) === null && isNothing(),
    '⛔ nor does one from a server that looks alike',
    LOOKS_ALIKE,
  );
  // Asked for anew, so that the accepted handback does not depend on whether the refused one used
  // up the earlier request.
  openAttach('tandrel');
  const state = applyAttachUrl(handback('kqz_rb_drill', 'tandrel'));
  t.say(state?.kind === 'tandrel' && attachment.capabilities.ai, '⭐ the one that was asked for does', state?.kind);
  // No openAttach has run since the accepted handback, so this one answers no request and has to
  // give null.
  t.say(applyAttachUrl(handback('kqz_rb_rewind', 'brask')) === null, '⛔ and a second one behind it does not');
  t.say(secrets.has('attach', 'token'), 'its key is sealed by the system');

  t.say(await t.until(() => document.getElementById('ai-disconnect')), 'the view offers the way out by itself');
  await t.press('#ai-disconnect');
  const isFree = await t.until(
    ({ $ }) => $('ai-cta').querySelectorAll('[data-product]').length === 2 && !document.getElementById('ai-disconnect'),
  );
  t.say(isFree, 'disconnected, it offers to connect again');
  t.say(isNothing() && !attachment.capabilities.ai, '⛔ and the key went with the connection');
}

async function checkFreeView(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    // The instanceof test also narrows the type: children holds plain Elements, which have no
    // dataset.
    const cards = [...$('ai-examples').children].filter((card) => card instanceof HTMLElement);
    return {
      isAlone: $('ai').offsetHeight > 0 && $('mail').offsetHeight === 0,
      cards: cards.length,
      isMarked: cards.every(
        (card) => card.dataset.example === 'true' && /example/i.test(card.querySelector('.ai-flag')?.textContent ?? ''),
      ),
      isGoverned: cards.every((card) =>
        /«[A-Z0-9_]+»|your own machine/.test(card.querySelector('.ai-sent')?.textContent ?? ''),
      ),
      state: $('ai-state').textContent,
      words: $('ai-cta').textContent,
      products: [...$('ai-cta').querySelectorAll<HTMLElement>('[data-product]')].map(({ dataset }) => dataset.product),
    };
  });
  t.say(seen.isAlone, 'AI is a view of its own');
  // every is true of an empty list, so the count is what stops a view without cards from passing
  // as marked.
  t.say(seen.cards >= 4 && seen.isMarked, 'it shows what AI does, each example marked as one', seen.cards);
  t.say(seen.isGoverned, 'each says what a model would see');
  t.say(/not switched on/i.test(seen.state), '⛔ it says that none of it runs', seen.state);
  t.say(seen.words.includes('never typed into this app'), 'connecting asks for no password here');
  // join puts a comma between the names, so this fixes the order of the two products as well as
  // their presence.
  t.say(seen.products.join() === 'tandrel,brask', 'both kinds of account are offered', seen.products.join());
  await t.photograph('ai-view.png');
}
