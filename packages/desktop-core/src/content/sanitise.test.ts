import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RichNode } from '../records.ts';
import { type SanitisedHtml, sanitiseHtml } from './sanitise.ts';

/** The tree in one line: tag{attributes}(children). */
function outline(nodes: RichNode[]): string {
  return nodes
    .map((node) => {
      if (typeof node === 'string') return node;
      const attributes = Object.entries(node.attrs).map(([name, value]) => `${name}=${value}`);
      return `${node.tag}${attributes.length > 0 ? `{${attributes.join(' ')}}` : ''}(${outline(node.children)})`;
    })
    .join('');
}

function levels(nodes: RichNode[]): number {
  let count = 0;
  for (let list = nodes; list.length > 0; count += 1) {
    list = list.flatMap((node) => (typeof node === 'string' ? [] : node.children));
  }
  return count;
}

test('hostile HTML comes out as listed tags and attributes and nothing else', () => {
  const cases: [html: string, nodes: string, blocked: number][] = [
    ['<p onclick="x()" style="x" class=c id=i>a</p>', 'p(a)', 0],
    ['a<script>x("</p>")</script><style>p{}</style>b', 'ab', 2],
    ['<scr<script>ipt>x()</script>a', 'ipt>x()a', 1],
    ['<title>t</title><meta charset=utf-8><p>a', 'p(a)', 2],
    ['<template><p>a</p></template>b', 'b', 1],
    ['<noscript><p title="</noscript><img src=x onerror=x()>">a</p></noscript>', 'p(a)', 1],
    ['<svg><style><img src=x onerror=x()></style></svg>a', 'a', 2],
    ['<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=x()&gt;">', '', 1],
    ['<iframe src="https://a.example">x</iframe><object>y</object><textarea><b>z</textarea>w', 'w', 3],
    ['<form action=//a.example>a<input value=b><button>c</button></form>', 'div(a)', 3],
    ['<div style="color:red; DISPLAY : none!important">a<img src=//a.example></div><b hidden>b</b>c', 'c', 0],
    ['<b style="font-weight:normal;"><p>a <b style="font-weight:bold">b</b></p></b>', 'p(a b(b))', 0],
    ['<div style="white-space: pre">a\n  b<p style="white-space:normal">c\n  d', 'div(abr()\u00a0 bp(c\n  d))', 0],
    ['<div style="white-space: pre"><table>\n<tr>\n<td>a\nb</table>', 'div(table(tbody(tr(td(abr()b)))))', 0],
    ['<del>a <b>b</b></del><s style="text-decoration:line-through">c</s>', 's(a )b(s(b))s(c)', 0],
    [
      '<table style="text-decoration: red line-through"><tr> <td>a<p style="text-decoration:underline">b',
      'table(tbody(tr(td(s(a)p(s(b))))))',
      0,
    ],
    ['<p style="text-decoration:none;x:line-through">a', 'p(a)', 0],
    [
      '<ol start=1985><li>a<li value=-2>b</ol><ol reversed start=x>',
      'ol{start=1985}(li(a)li{value=-2}(b))ol{reversed=reversed}()',
      0,
    ],
    ['<section>a</section><blink>b</blink>', 'div(a)b', 2],
    ['<p title="a"onclick=x()>&lt;script&gt;</p>', 'p(<script>)', 0],
    [
      '<td>a</td><table><tr><td colspan=2 rowspan=99999 width=9>b',
      'atable(tbody(tr(td{colspan=2 rowspan=1000}(b))))',
      0,
    ],
    ['<img-inline cid=x>a</img-inline>', 'a', 1],
    ['<p>a<!-- <script> --><![CDATA[b]]>', 'p(a)', 0],
  ];
  for (const [html, nodes, blocked] of cases) {
    const clean = sanitiseHtml(html);
    assert.deepEqual([outline(clean.nodes), clean.blocked], [nodes, blocked], html);
  }
});

test('a link keeps its address only for the web and for mail, spelled as a browser reads it', () => {
  const cases: [href: string, kept: string | undefined][] = [
    ['https://a.example/x?y=1', 'https://a.example/x?y=1'],
    ['https://a.example', 'https://a.example'],
    ['MAILTO:a@b.example', 'mailto:a@b.example'],
    ['https:\\\\evil.example\\@good.example', 'https://evil.example/@good.example'],
    ['java\nscript:x()', undefined],
    ['\u0001 javascript:x()', undefined],
    ['data:text/html,x', undefined],
    ['file:///etc/passwd', undefined],
    ['/path', undefined],
    ['//a.example', undefined],
  ];
  for (const [href, kept] of cases) {
    const [link] = sanitiseHtml(`<a href="${href}">a</a>`).nodes;
    assert.equal(typeof link === 'object' && link.attrs.href, kept, href);
  }
});

test('pictures are held back by number or named by content id', () => {
  const clean = sanitiseHtml(
    '<img src=https://a.example/1.png alt=one><img src="CID:%3Clogo@a%3E" width=20px height=50%>' +
      '<img src=data:image/png;base64,xx><img src=//a.example/2.png><img src="cid:logo@a">',
  );
  assert.equal(
    outline(clean.nodes),
    'img-placeholder{index=0 alt=one}()img-inline{cid=logo@a alt= width=20}()img-placeholder{index=1 alt=}()img-inline{cid=logo@a alt=}()',
  );
  assert.deepEqual(clean.images, [
    { src: 'https://a.example/1.png', alt: 'one' },
    { src: 'https://a.example/2.png', alt: '' },
  ]);
  assert.deepEqual([clean.inline, clean.blocked], [['logo@a'], 1]);
});

test('cells of a few kilobytes never span a table that no memory holds', () => {
  const { nodes } = sanitiseHtml(`<table>${'<tr><td colspan=1000 rowspan=1000>a'.repeat(2)}<tr><td colspan=2>b`);
  assert.equal(outline(nodes), 'table(tbody(tr(td(a))tr(td(a))tr(td{colspan=2}(b))))');
  assert.match(
    outline(sanitiseHtml(`<table>${'<tr><td colspan=12>a'.repeat(2000)}`).nodes),
    /td\{colspan=12\}\(a\)\)\)\)$/,
  );
});

test('no megabyte of HTML hangs or overflows, and its words are kept', () => {
  const repeated = (part: (index: number) => string, times: number) => Array.from({ length: times }, (_, i) => part(i));
  const cases: [name: string, html: string[]][] = [
    ['nested blocks', repeated(() => '<div>', 200_000)],
    ['nested tables', repeated(() => '<table><tr><td>', 65_000)],
    ['formatting opened again in each paragraph', repeated((i) => `<b a${i}><p>`, 80_000)],
    [
      'formatting closed across blocks',
      [...repeated((i) => `<b a${i}>`, 55_000), ...repeated(() => '<div></b>', 55_000)],
    ],
    ['lines of a style', ['<p style="white-space:pre">', ...repeated(() => '\n', 1_000_000)]],
    ['attributes', ['<p ', ...repeated((i) => `a${i} `, 150_000), '>']],
    ['content ids', repeated((i) => `<img src=cid:${i}>`, 55_000)],
  ];
  for (const [name, html] of cases) {
    const started = process.threadCpuUsage();
    const clean: SanitisedHtml = sanitiseHtml(`${html.join('')}last word`);
    // Far above what any of them takes, far below what a quadratic step would.
    assert.ok(process.threadCpuUsage(started).user < 5_000_000, name);
    assert.ok(levels(clean.nodes) <= 64, name);
    assert.ok(outline(clean.nodes).includes('last word'), name);
  }
});
