import assert from 'node:assert/strict';
import { test } from 'node:test';
import { simpleParser } from 'mailparser';
import { LivePage } from '../support/page.ts';
import { fill, type, write } from '../support/writing.ts';

const html = (live: LivePage) => live.run(({ $ }) => $('c-body').innerHTML);

const sentMarkup = (live: LivePage) => live.run(({ bodyAsSent }) => bodyAsSent().innerHTML);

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
    [
      '<ul><li><div>a</div></li><li></li></ul><ol><li>x<ul><li>y</li></ul></li><li>z</li></ol>z',
      '- a\n-\n1. x\n  - y\n2. z\nz',
    ],
    ['<blockquote><div>said</div><blockquote>before</blockquote></blockquote>yes', '> said\n> > before\nyes'],
    ['<ul><li><p>a</p></li></ul><table><tr><td><p>1</p></td><td><p>2</p></td></tr></table>', '- a\n1\t2'],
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

  // Copied in another browser, the words have their spaces at the ends alone.
  await paste(live, { 'text/plain': ' and ', 'text/html': '<b> and </b>' });
  await live.until(({ $ }) => $('c-body').querySelector('b'));
  assert.equal(await html(live), '<div>before <b>and </b></div>');
  await live.press('Control+z');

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
  await type(live, 'after');
  assert.match(await sentMarkup(live), /^<div>before<\/div><table>.+<\/table><div>after<\/div>$/);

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
      const formats = () => $('c-body').querySelectorAll(':not(div, br)').length;
      composerEditor.run(name);
      const before = formats();
      composerEditor.run('removeFormat');
      return [before > 0, formats()];
    }, format);
    assert.deepEqual(cleared, [true, 0], format);
  }
});

test('a link goes where a reader would be taken, and the composer says which are never sent', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  const cases: [typed: string, sent: string][] = [
    [
      'wiki.office.example:8080/plan',
      '<a href="https://wiki.office.example:8080/plan">wiki.office.example:8080/plan</a>',
    ],
    ['bo@x.org', '<a href="mailto:bo@x.org">bo@x.org</a>'],
    ['ftp://x.org/plan', 'ftp://x.org/plan'],
    ['tel:112', 'tel:112'],
  ];
  for (const [typed, sent] of cases) {
    await live.run(({ writeBody }) => writeBody(document.createDocumentFragment()));
    await live.run(({ composerEditor }) => composerEditor.run('link'));
    await live.until(() => document.activeElement?.className === 'inline-field');
    await live.run((_page, words) => void document.execCommand('insertText', false, words), typed);
    await live.press('Enter');
    await live.until(({ $ }) => $('c-body').textContent);
    assert.equal(await sentMarkup(live), `<div>${sent}</div>`);
    const said = await live.run(({ $ }) => $('composer-error').textContent);
    assert.equal(said.includes('not sent'), !sent.startsWith('<a'), typed);
  }

  await live.click('#composer-close');
  await live.read('First sketches for the new brochure');
  await live.until(() => document.querySelector('.read-body a'));
  await live.run(({ $ }) => getSelection()?.selectAllChildren($('reader')));
  await live.press('Control+c');
  await write(live);
  await live.run(({ $ }) => $('c-body').focus());
  await live.press('Control+v');
  await live.until(({ $ }) => $('c-body').querySelector('a'));
  const pasted = await sentMarkup(live);
  assert.match(pasted, /href="https:\/\/studio-nair\.example\/ann\/brochure"/);
  assert.doesNotMatch(pasted, /mailpage|Links? in this message/);
});

test('lines, lists, quotes, code and tables are written and left by keys and buttons', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  // What stands there, the words that the caret is put behind, and what is pressed (".bold" is a button) and typed.
  const cases: [markup: string, behind: string, deeds: string[], sent: string][] = [
    ['<div>a</div>', 'a', ['  b', 'Enter', ' c '], '<div>a&nbsp; b</div><div>&nbsp;c&nbsp;</div>'],
    ['<p>a</p>', 'a', ['Enter', 'b', 'Shift+Enter', 'c'], '<p>a</p><p>b<br>c</p>'],
    ['<h2>a</h2>', 'a', ['Enter', 'b'], '<h2>a</h2><div>b</div>'],
    ['<div>a</div>', 'a', ['.bold', 'b', 'Enter', 'c', '.bold', 'd'], '<div>a<b>b</b></div><div><b>c</b>d</div>'],
    ['<ul><li>a</li></ul>', 'a', ['Enter', 'b', 'Enter', 'Enter', 'c'], '<ul><li>a</li><li>b</li></ul><div>c</div>'],
    ['<ol><li>a</li></ol><div>b</div>', 'b', ['.insertOrderedList'], '<ol><li>a</li><li>b</li></ol>'],
    [
      '<ul><li>a<ul><li>b</li><li>c</li></ul></li></ul>',
      'b',
      ['.insertUnorderedList'],
      '<ul><li>a</li></ul><div>b</div><ul><li>c</li></ul>',
    ],
    [
      '<blockquote><div>a</div><div>b</div></blockquote>',
      'a',
      ['Enter', 'Enter', 'c'],
      '<blockquote><div>a</div></blockquote><div>c</div><blockquote><div>b</div></blockquote>',
    ],
    [
      '<blockquote>a<blockquote>b</blockquote></blockquote>',
      'b',
      ['.blockquote'],
      '<blockquote><div>a</div></blockquote><div>b</div>',
    ],
    ['<div>a</div>', 'a', ['.code', 'Enter', ' b', 'Enter', '.code', 'c'], '<pre>a\n b</pre><div>c</div>'],
    ['<pre>a</pre>', 'a', ['Enter', 'Enter', 'b', 'Enter', 'Enter', 'Enter', 'c'], '<pre>a\n\nb</pre><div>c</div>'],
    ['<pre>a\nb\nc</pre>', 'b', ['.code'], '<pre>a</pre><div>b</div><pre>c</pre>'],
    [
      '<table><tr><td>a</td><td></td></tr></table>',
      'a',
      ['Enter', 'b'],
      '<div><br></div><table><tbody><tr><td><div>a</div><div>b</div></td><td></td></tr></tbody></table><div><br></div>',
    ],
    [
      '<ul><li>a</li></ul><div>b</div>',
      'a',
      ['Enter', 'Backspace', 'Backspace', 'c'],
      '<ul><li>ac</li></ul><div>b</div>',
    ],
    [
      '<table><tr><td>a</td></tr></table><div>b</div>',
      'b',
      ['Backspace', 'Backspace', 'Backspace', 'c'],
      '<div><br></div><div>c</div>',
    ],
    [
      '<div>a</div><table><tr><td>b</td></tr></table>',
      'a',
      ['Backspace', 'Delete', 'Delete', 'c'],
      '<div><br></div><div>c</div>',
    ],
    ['<ul><li>a</li></ul><div>b</div>', 'a', ['Delete'], '<ul><li>ab</li></ul>'],
    ['<div>a</div><pre>b\nc</pre>', 'a', ['Delete'], '<div>ab<br>c</div>'],
    ['<div>a</div><div>b</div>', 'a', ['Control+a', '.code'], '<pre>a\nb</pre>'],
    ['<div>a</div><hr>', 'a', ['Control+a', 'Enter', 'b'], '<div><br></div><div>b</div>'],
    [
      '<div>a</div><blockquote>b</blockquote>',
      'a',
      ['Enter', 'Delete', 'c'],
      '<div>a</div><blockquote><div>cb</div></blockquote>',
    ],
  ];
  for (const [markup, behind, deeds, sent] of cases) {
    await live.run(
      ({ $, writeBody }, given, words) => {
        writeBody(new DOMParser().parseFromString(given, 'text/html').body);
        $('c-body').focus();
        const texts = document.createTreeWalker($('c-body'), NodeFilter.SHOW_TEXT);
        while (texts.nextNode()) {
          const at = texts.currentNode.textContent?.indexOf(words) ?? -1;
          if (at !== -1) getSelection()?.collapse(texts.currentNode, at + words.length);
        }
        // The editor hears of it a moment later.
        return new Promise((heard) => document.addEventListener('selectionchange', () => heard(true), { once: true }));
      },
      markup,
      behind,
    );
    for (const deed of deeds) {
      if (deed.startsWith('.')) await live.run(({ composerEditor }, name) => composerEditor.run(name), deed.slice(1));
      else if (/Enter|Backspace|Delete|Control/.test(deed)) await live.press(deed);
      else await type(live, deed);
    }
    assert.equal(await sentMarkup(live), sent, `${markup} ${deeds}`);
  }
});

test('every tag that a message may have comes back out of Drafts as it was', async () => {
  await using live = await LivePage.withMail();
  const markup =
    '<h1>1</h1><h6>6</h6><p>a <b>b</b><i>i</i><u>u</u><strike>s</strike><small>m</small><sub>1</sub><sup>2</sup>' +
    '<code>c</code><a href="https://a.example/">l</a><br>x</p><div>d&nbsp; e</div><hr><blockquote><div>q</div></blockquote>' +
    '<pre><br>p\n  q\n<br></pre><ul><li>u<ol><li>o</li></ol></li></ul><table><caption>c</caption><colgroup><col></colgroup>' +
    '<thead><tr><th>h</th></tr></thead><tbody><tr><td colspan="2" rowspan="3">d</td></tr></tbody><tfoot><tr><td>f</td></tr></tfoot></table>' +
    '<figure><div>f</div><figcaption><div>g</div></figcaption></figure><center><div>c</div></center><address><div>a</div></address>';
  await write(live);
  await paste(live, { 'text/html': markup, 'text/plain': '-' });
  await live.until(({ $ }) => $('c-body').querySelector('address'));
  assert.equal(await sentMarkup(live), markup);
  await live.click('#composer-close');
  await live.until(({ $ }) => $('n-drafts').textContent === '1');
  await live.run(async ({ call, openDraft }) => openDraft((await call(vtr.drafts(1)))[0]?.id ?? 0, 1));
  assert.equal(await sentMarkup(live), markup);
});

test('Undo and Redo go through letters, commands, pastes and cuts one by one, and what is then seen is sent', async () => {
  await using live = await LivePage.withMail();
  await write(live);
  await fill(live, { 'c-to': 'bo@x.org', 'c-subject': 'Plan' });
  await type(live, 'Dear Bo,');
  await live.press('Enter');
  const seen = [await sentMarkup(live)];
  const then = async (deed: () => Promise<unknown>) => {
    await deed();
    seen.push(await sentMarkup(live));
  };
  const run = (name: string) => () => live.run(({ composerEditor }, command) => composerEditor.run(command), name);
  await then(async () => {
    await paste(live, { 'text/html': '<b>npm</b> start', 'text/plain': 'npm start' });
    await live.until(({ $ }) => $('c-body').querySelector('b'));
  });
  await then(run('code'));
  await live.press('Enter');
  await then(run('code'));
  await then(() => type(live, 'Yours, Ann'));
  await then(run('blockquote'));
  await live.press('Shift+Home');
  await then(() => live.press('Control+x'));
  await then(() => type(live, 'Ann'));

  // Letters typed within half a second go together, so a slow machine takes more steps than a quick one.
  const all = seen.at(-1) ?? '';
  const walk = async (keys: string, end: string) => {
    const passed = [await sentMarkup(live)];
    while (passed.at(-1) !== end && passed.length < 40) {
      await live.press(keys);
      passed.push(await sentMarkup(live));
    }
    return passed.filter((markup) => seen.includes(markup));
  };
  assert.deepEqual(await walk('Control+z', '<div><br></div>'), seen.toReversed());
  assert.deepEqual(await walk('Control+Shift+z', all), seen);
  await live.run(({ $ }) => $('c-subject').focus());
  for (let times = 0; times < 3; times += 1) await live.press('Control+z');
  assert.equal(await live.run(({ $ }) => $('c-subject', HTMLInputElement).value), '');
  assert.equal(await sentMarkup(live), all);
  await live.press('Control+Shift+z');

  await live.press('Control+Enter');
  await live.until(({ $ }) => $('composer').hidden);
  await live.program.run(({ frame }) => frame.mailbox?.flushOutbox(1, { now: Date.now() + 20_000 }));
  const { html, text } = await simpleParser(live.smtp.messages[0]?.raw ?? '');
  assert.equal(html, all);
  assert.equal(text?.trim(), 'Dear Bo,\nnpm start\n> Ann');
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
