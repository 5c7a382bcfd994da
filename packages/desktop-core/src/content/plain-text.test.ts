/*
 * Checks how a sanitised tree is turned into plain text and how outgoing mail is prepared. The
 * first table sends HTML through the sanitiser and then compares the lines of text. The second
 * gives HTML and text together and compares the pair that would be sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareOutgoing, toPlainText } from './plain-text.ts';
import { sanitiseHtml } from './sanitise.ts';

test('a tree reads in lines as a browser would lay it out', () => {
  // List numbers follow the markup: a value of 9 makes the next item 10, and a reversed list of
  // two starts at 2. A link's address is added only where its words do not already give it.
  const cases: [html: string, text: string][] = [
    ['<p>a</p>\n <p>b</p>', 'a\n\nb'],
    ['<div>a</div><div><br></div><div>b<br></div><div>c</div>', 'a\n\nb\nc'],
    ['a \n <b>b</b>c&nbsp;&nbsp;d', 'a bc  d'],
    ['<pre>a\n  b</pre>c', 'a\n  b\n\nc'],
    ['<ul><li>a<li><p>b</p></ul>c', '- a\n- b\n\nc'],
    ['<ol start=4><li>a<ul><li>b</ul><li value=9>c<li>d</ol>', '4. a\n- b\n9. c\n10. d'],
    ['<ol reversed><li>a<li>b</ol>', '2. a\n1. b'],
    ['<table><tr><td><p>a</p><td>b<tr><td>c</table>', 'a\tb\nc'],
    ['see <a href="https://a.example/x">the page</a>.', 'see the page <https://a.example/x>.'],
    [
      '<a href="https://a.example">https://a.example</a> <a href="mailto:a@b.example">a@b.example</a>',
      'https://a.example a@b.example',
    ],
    ['<img src="cid:a" alt="Our logo">', 'Our logo'],
  ];
  for (const [html, text] of cases) assert.equal(toPlainText(sanitiseHtml(html).nodes), text, html);
});

test('outgoing HTML is rebuilt from the clean tree, and left out when nothing was formatted', () => {
  // A lone paragraph is no formatting, so its HTML is dropped and its words fill the empty text;
  // text that was given is kept. The cid image leaves only its alternative text, escaped again. In
  // the last row the blocks get dir="auto", even the item in Latin letters, but the inline bold
  // does not.
  const cases: [html: string | null, text: string, sent: { html: string | null; text: string }][] = [
    ['<p onclick="x()">a</p><script>x()</script>', '', { html: null, text: 'a' }],
    [
      '<b>a &lt;b&gt;</b><img src=cid:x alt="&lt;i&gt;">',
      'own',
      { html: '<b>a &#60;b&#62;</b>&#60;i&#62;', text: 'own' },
    ],
    [
      '<a href="https://a.example/?a=%22&b=1" style=x>a</a><hr>',
      'a',
      { html: '<a href="https://a.example/?a=%22&#38;b=1">a</a><hr>', text: 'a' },
    ],
    [null, 'a', { html: null, text: 'a' }],
    [
      '<div>שלום <b>לך</b></div><ul><li>Hi</ul>',
      'own',
      { html: '<div dir="auto">שלום <b>לך</b></div><ul dir="auto"><li dir="auto">Hi</li></ul>', text: 'own' },
    ],
  ];
  for (const [html, text, sent] of cases) assert.deepEqual(prepareOutgoing(html, text), sent);
});
