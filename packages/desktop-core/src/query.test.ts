import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDate, parseQuery, QUERY_HELP, tokenise } from './query.ts';

test('tokens end at white space, except inside quotes', () => {
  const tokens = tokenise('a\tfrom:ann "two  words" in:"My folder" "" "not closed x');
  assert.deepEqual(
    tokens.map(({ value, quoted }) => [value, quoted]),
    [
      ['a', false],
      ['from:ann', false],
      ['two  words', true],
      ['in:My folder', false],
      ['not closed x', true],
    ],
  );
});

test('operators are read in any case, the later of two holds, and what is none is looked for', () => {
  const word = (value: string, quoted: boolean) => ({ value, quoted });
  const cases: [text: string, filters: object, words: object[]][] = [
    ['FROM:ann sender:"Bo Li"', { from: 'Bo Li' }, []],
    ['has:Files is:READ older:2026-03-01', { attachment: true, unread: false, before: parseDate('2026-03-01') }, []],
    ['from: "to:x"', {}, [word('from:', false), word('to:x', true)]],
    ['https://x.org/a after:2026-02-31', {}, [word('https://x.org/a', true), word('after:2026-02-31', true)]],
  ];
  for (const [text, filters, words] of cases) assert.deepEqual(parseQuery(text), { filters, words }, text);
});

test('a date is its local midnight, or so many days ago', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 10 * 86_400_000 });
  assert.equal(parseDate('7d'), 3 * 86_400_000);
  assert.equal(parseDate('2026-07-01'), new Date(2026, 6, 1).getTime());
  assert.equal(parseDate('yesterday'), null);
});

test('the help lists nothing that search would take for a plain word', () => {
  for (const { syntax } of QUERY_HELP) {
    const { words, filters } = parseQuery(syntax);
    assert.equal(Object.keys(filters).length + words.filter((word) => !word.value.includes(':')).length, 1, syntax);
  }
});
