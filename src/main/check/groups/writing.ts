import { prepareOutgoing } from '@veltrane/desktop-core';
import type { CheckTools } from '../tools.ts';

/** The writing area: words can be formatted, pictures pasted, and what leaves is clean. */
export async function writing(t: CheckTools): Promise<void> {
  await checkFormatting(t);
  await checkPastedPicture(t);
  await checkRoom(t);
  await checkSendKey(t);
  await checkOutgoing(t);
}

async function checkFormatting(t: CheckTools): Promise<void> {
  await t.page(({ $ }) => {
    $('btn-write').click();
    const body = $('c-body');
    body.focus();
    body.textContent = 'words worth marking';
    getSelection()?.selectAllChildren(body);
  });
  const seen = await t.page(({ $ }) => {
    const body = $('c-body');
    const bar = $('fmt-bar');
    const buttons = [...bar.querySelectorAll('button')];
    const bold = buttons.find(({ ariaLabel }) => ariaLabel === 'Bold');
    bold?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
    return {
      isRich: body.isContentEditable,
      isBold: body.querySelector('b, strong') !== null,
      buttons: buttons.length,
      marked: buttons.filter(
        (button) =>
          button.offsetWidth > 0 && (button.textContent.trim() !== '' || button.querySelector('svg')?.clientWidth),
      ).length,
      gap: Math.abs(body.getBoundingClientRect().top - bar.getBoundingClientRect().bottom),
    };
  });
  await t.photograph('composer.png');
  t.say(seen.isRich, 'the writing area takes formatting');
  t.say(seen.buttons >= 10, 'the formatting bar is complete', seen.buttons);
  t.say(seen.marked === seen.buttons, 'each of its buttons can be seen', `${seen.marked} of ${seen.buttons}`);
  t.say(seen.isBold, 'Bold makes the words bold, not only the button');
  t.say(seen.gap <= 2, 'the bar rests on the writing area', `${seen.gap}px apart`);
}

/** The clipboard's way with a screenshot: a file called "image.png" and no text. */
async function checkPastedPicture(t: CheckTools): Promise<void> {
  const before = await t.page(({ $ }) => {
    const clipboardData = new DataTransfer();
    const signature = new Uint8Array([137, 80, 78, 71, 13, 10, 26, 10]);
    clipboardData.items.add(new File([signature], 'image.png', { type: 'image/png' }));
    const text = $('c-body').innerHTML;
    $('c-body').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    return text;
  });
  await t.until(({ $ }) => $('attach-list').querySelector('.attach-chip') && $('composer-error').offsetHeight > 0);
  const seen = await t.page(({ $ }) => ({
    chips: [...$('attach-list').querySelectorAll('.attach-name')].map(({ textContent }) => textContent),
    said: $('composer-error').offsetHeight > 0 ? $('composer-error').textContent : '',
    text: $('c-body').innerHTML,
  }));
  t.say(seen.chips.length === 1, 'a pasted picture is attached', seen.chips.join(', '));
  t.say(/attached/i.test(seen.said), 'the page says so, since it does not appear in the text', seen.said);
  t.say(seen.text === before, 'the text stays as it was');
  t.say(!seen.chips.includes('image.png'), 'it gets a name that tells it from the next one', seen.chips.join(', '));

  await t.press('#attach-list .attach-drop');
  t.say(await t.until(({ $ }) => !$('attach-list').querySelector('.attach-chip')), 'it can be taken off again');
}

async function checkRoom(t: CheckTools): Promise<void> {
  const seen = await t.page(({ $ }) => {
    const card = $('composer').querySelector('.card');
    const line = document.createElement('div');
    line.textContent = 'One line.';
    $('c-body').replaceChildren(...Array.from({ length: 100 }, () => line.cloneNode(true)));
    return {
      body: $('c-body').offsetHeight,
      card: card?.clientHeight ?? 0,
      window: innerHeight,
      isWithin: $('c-body').scrollHeight > $('c-body').clientHeight,
      isScrolling: card === null || card.scrollHeight > card.clientHeight + 1,
    };
  });
  t.say(
    seen.body > 0.35 * seen.window,
    'the writing area takes the room there is',
    `${seen.body}px of a ${seen.card}px card, window ${seen.window}px`,
  );
  t.say(seen.isWithin && !seen.isScrolling, 'a long message moves in one place only');
}

async function checkSendKey(t: CheckTools): Promise<void> {
  await t.page(({ $ }) => {
    $('c-to', HTMLTextAreaElement).value = 'keys@elsewhere.example';
    $('c-subject', HTMLInputElement).value = 'Sent by a key';
    $('c-body').textContent = 'One line.';
    $('c-subject').dispatchEvent(new Event('input', { bubbles: true }));
    $('c-subject').focus();
  });
  t.key('Control+Enter');
  t.say(await t.soon(() => t.senders('Sent by a key').length === 1), 'Ctrl+Enter sends from the subject as well');
}

async function checkOutgoing(t: CheckTools): Promise<void> {
  await t.until(({ $ }) => $('composer').offsetHeight === 0);
  await t.press('#btn-write');
  const written = await t.page(({ $ }) => {
    const bold = document.createElement('b');
    bold.textContent = 'plain';
    $('c-body').replaceChildren(bold);
    return $('c-body').innerHTML;
  });
  const sent = prepareOutgoing(written, 'plain');
  t.say(/<(b|strong)>plain<\/\1>/.test(sent.html ?? ''), 'formatted words leave as HTML', sent.html);
  t.say(sent.text === 'plain', 'and always as plain text too', sent.text);
  const hostile = prepareOutgoing('<b onclick="steal()">Hello</b><script>steal()</script>', '');
  t.say(hostile.html === '<b>Hello</b>', '⛔ no script reaches outgoing mail', hostile.html);
  await t.press('#composer-close');
}
