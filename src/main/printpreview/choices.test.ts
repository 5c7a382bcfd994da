/*
 * Checks how the typed printer, copies and pages become either print options and a closing
 * sentence or a refusal with its reason. Accepted choices go through `readChoice` first, and its
 * result feeds both `optionsFor` and `sentWords`, so the two must agree on the same pages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { optionsFor, readChoice, readPages, sentWords } from './choices.ts';
import { WORDS } from './words.ts';

const printers = [{ name: 'Office', label: 'Office', standard: false }];

test('what is typed as pages is printed and said as typed, in order and once', () => {
  // The ranges count from 0 while the typed text and the sentence count from 1. Undefined means
  // that no ranges are passed on, as for "1-5" of 5 pages, which is the whole document.
  const cases: [typed: string, count: number, ranges: number[][] | undefined, said: string][] = [
    ['', 4, undefined, 'Sent to Office: 1 copy.'],
    ['1-5', 5, undefined, 'Sent to Office: 1 copy.'],
    ['2', 5, [[1, 1]], 'Sent to Office: 1 copy of page 2.'],
    ['2-4; 3-5', 6, [[1, 4]], 'Sent to Office: 1 copy of pages 2–5.'],
    [
      '5 – 6, 3,, 01',
      9,
      [
        [0, 0],
        [2, 2],
        [4, 5],
      ],
      'Sent to Office: 1 copy of pages 1, 3 and 5–6.',
    ],
  ];
  for (const [typed, pageCount, ranges, said] of cases) {
    const choice = readChoice({ printer: 'Office', copies: ' 1 ', pages: typed }, { printers, pageCount });
    assert.ok(choice.ok, typed);
    assert.deepEqual(
      optionsFor(choice).pageRanges?.map(({ from, to }) => [from, to]),
      ranges,
      typed,
    );
    assert.equal(sentWords(choice), said);
  }
});

test('pages that cannot be meant are refused with the reason', () => {
  // The last group fails on form: a zero, separators alone, a long dash, a second dash, a sign, or
  // six digits where five are the most.
  const cases: [typed: string, count: number, why: string][] = [
    ['3-1', 5, '3-1 runs backwards. Write the lower page first.'],
    ['7', 5, 'There is no page 7 — this has 5 pages.'],
    ['2', 1, 'There is no page 2 — this has 1 page.'],
    ...['0', ', ;', '1—3', '1--3', '1-3-5', '+2', '100000'].map((typed): [string, number, string] => [
      typed,
      5,
      WORDS.pagesFormat,
    ]),
  ];
  for (const [typed, count, why] of cases) assert.deepEqual(readPages(typed, count), { ok: false, why }, typed);
});

test('only a printer that was offered is printed to, in 1 to 99 copies', () => {
  // Starts from a choice that would be accepted and overrides one part, so the reason returned
  // belongs to that part. Null means accepted.
  const whyNot = (choice: object, offered = printers) => {
    const read = readChoice(
      { printer: 'Office', copies: '1', pages: '', ...choice },
      { printers: offered, pageCount: 1 },
    );
    return read.ok ? null : read.why;
  };
  assert.equal(whyNot({}, []), WORDS.noPrinters);
  assert.equal(whyNot({ printer: '' }), WORDS.noPrinter);
  assert.equal(whyNot({ printer: 'office' }), WORDS.unknownPrinter);
  // "1e1" would be 10 to `Number`, so the digits are checked before the text is converted.
  for (const copies of ['', '0', '1.5', '100', '1e1']) assert.equal(whyNot({ copies }), WORDS.copies, copies);
  assert.equal(whyNot({ copies: '99' }), null);
});
