import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LivePage } from '../support/page.ts';
import { fill, type, write } from '../support/writing.ts';

const html = (live: LivePage) => live.run(({ $ }) => $('c-body').innerHTML);

/** A paste as a browser delivers it. */
const paste = (live: LivePage, data: Record<string, string>) =>
  live.run(({ $ }, given) => {
    const clipboardData = new DataTransfer();
    for (const [kind, text] of Object.entries(given)) clipboardData.setData(kind, text);
    $('c-body').dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, data);

test('the text beside the formatted message says the same in lines', async () => {
  await using live = await LivePage.open();
  const cases: [markup: string, text: string][] = [
    ['first<div>second</div><div><br></div><div>third</div>', 'first\nsecond\n\nthird'],
    ['<div>a<br>b<br></div>c', 'a\nb\nc'],
    ['<div>--&nbsp;</div><div>Ann  \n Larsen</div>', '-- \nAnn Larsen'],
    ['<p>one</p><p>two <b>bold</b></p>three', 'one\n\ntwo bold\n\nthree'],
    ['<ul><li><div>a</div></li><li></li></ul><ol><li>x</li><li>y</li></ol>z', '- a\n-\n1. x\n2. y\nz'],
    ['<blockquote><div>said</div><blockquote>before</blockquote></blockquote>yes', '> said\n> > before\nyes'],
    ['<pre>if (a)\n  b</pre><table><tr><td>1</td><td>2</td></tr></table>', 'if (a)\n  b\n1\t2'],
  ];
  const texts = (markup: string) =>
    live.run(({ writtenText }, given) => writtenText(new DOMParser().parseFromString(given, 'text/html').body), markup);
  for (const [markup, text] of cases) assert.equal(await texts(markup), text);

  const answer = '\n\n-- \nAnn\n\nOn Monday, Bo wrote:\n> a    b\n>\n> > c\nplain\n';
  assert.equal(
    await live.run(({ writtenText, VtrEditor }, text) => writtenText(VtrEditor.fromPrefill(text)), answer),
    answer,
  );
});

test('what is pasted is made harmless and goes into the message, wherever the keyboard is by then', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await type(live, 'before');
  await paste(live, {
    'text/plain': 'no',
    'text/html':
      '<p onclick="x()">a <b style="color:red">b</b><script>alert(1)</script><a href="https://x.org/">c</a></p><img src="https://x.org/p.png" alt="Map"><img src="https://x.org/q.png">',
  });
  await live.run(({ $ }) => $('c-subject').focus());
  await live.until(({ $ }) => !$('composer-error').hidden);
  const pasted = '<div>beforea <b>b</b><a href="https://x.org/">c</a></div><div>Map</div>';
  assert.equal(await html(live), pasted);
  assert.match(String(await live.run(({ $ }) => $('composer-error').textContent)), /2 images were left out/);
  assert.equal(await live.run(() => document.activeElement?.id), 'c-subject');
  await live.run(({ $ }) => $('c-body').focus());
  await live.press('Control+z');
  assert.equal(await html(live), '<div>before</div>');

  // Cells of a spreadsheet come with a picture of themselves.
  await live.run(({ $ }) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'cell');
    clipboardData.setData('text/html', '<table><tr><td>cell</table>');
    clipboardData.items.add(new File(['x'], 'image.png', { type: 'image/png' }));
    $('c-body').dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  });
  await live.until(({ $ }) => $('c-body').querySelector('td'));
  assert.equal(await live.run(({ $ }) => $('attach-list').textContent), '');

  // Undo stays within one message.
  await live.run(() => {
    document.execCommand('selectAll');
    document.execCommand('insertText', false, 'a secret');
    document.execCommand('selectAll');
    document.execCommand('delete');
  });
  await write(live);
  await live.run(({ $ }) => $('c-body').focus());
  for (let times = 0; times < 5; times += 1) await live.press('Control+z');
  assert.equal(await live.run(({ $ }) => $('c-body').textContent), '');
});

test('a link typed without its scheme is one when it arrives; clearing takes lists and quotes away', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await type(live, 'See ');
  await live.press('Control+k');
  await live.until(() => document.activeElement?.className === 'inline-field');
  await live.run(() => document.execCommand('insertText', false, 'x.org/plan'));
  await live.press('Enter');
  await live.until(({ $ }) => $('c-body').querySelector('a'));
  assert.equal(await html(live), '<div>See <a href="https://x.org/plan">x.org/plan</a></div>');

  for (const format of ['insertUnorderedList', 'blockquote', 'code', 'bold']) {
    await live.run(({ $ }) => {
      $('c-body').replaceChildren('words');
      $('c-body').focus();
      document.execCommand('selectAll');
    });
    const cleared = await live.run(({ $, composerEditor }, name) => {
      composerEditor.run(name);
      const formatted = $('c-body').innerHTML;
      composerEditor.run('removeFormat');
      return [formatted !== 'words', $('c-body').querySelectorAll(':not(div, br, span)').length];
    }, format);
    assert.deepEqual(cleared, [true, 0], format);
  }
});

test('a list made of the line being typed leaves the caret behind its last word', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await type(live, 'soup');
  for (const list of ['insertUnorderedList', 'insertOrderedList', 'insertOrderedList']) {
    await live.run(({ composerEditor }, name) => composerEditor.run(name), list);
    await live.run(() => document.execCommand('insertText', false, '!'));
  }
  assert.equal(await live.run(({ $ }) => $('c-body').textContent), 'soup!!!');
});

test('people are suggested for the address being typed, and saved replies go in where the caret was', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await fill(live, { 'c-to': '"Weber, Jonas" <j@x.org>, emma' });
  await live.until(() => document.querySelector('.to-field .ac-item'));
  await live.press('ArrowDown');
  await live.press('Enter');
  await live.until(() => !document.querySelector('.to-field .ac-item'));
  assert.equal(
    await live.run(({ $ }) => $('c-to', HTMLTextAreaElement).value),
    '"Weber, Jonas" <j@x.org>, emma.torres@northwind.example, ',
  );
  await fill(live, { 'c-to': 'emma' });
  await live.until(() => document.querySelector('.to-field .ac-item'));
  await live.press('Escape');
  assert.equal(await live.run(({ $ }) => $('composer').hidden), false);

  const items = async () => {
    await live.click('#saved-slot');
    await live.run(({ $ }) => $('saved-slot').querySelector('button')?.click());
    await live.until(({ $ }) => $('saved-slot').querySelector('[data-action=save-reply]'));
  };
  const choose = (words: string) =>
    live.run(({ $ }, wanted) => {
      [...$('saved-slot').querySelectorAll<HTMLElement>('.more-item')]
        .find(({ textContent }) => textContent === wanted)
        ?.click();
    }, words);
  await type(live, 'Second floor');
  await items();
  await choose('Save this message as a reply');
  await live.until(({ $ }) => $('composer-error').textContent === 'Saved as a reply: “Second floor”.');
  await items();
  await choose('Second floor');
  assert.equal(await html(live), '<div>Second floorSecond floor</div>');

  // A failed read must not pass for an empty list, or the next save would replace all there is.
  await live.program.run(({ frame }) => {
    const { mailbox } = frame;
    if (mailbox)
      mailbox.pref = () => {
        throw new Error('The disk is busy.');
      };
  });
  await items();
  await choose('Save this message as a reply');
  await live.until(({ $ }) => $('composer-error').textContent === 'The disk is busy.');
});
