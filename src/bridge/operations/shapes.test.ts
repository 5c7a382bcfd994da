import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as shapes from './shapes.ts';

test('whatever arrives becomes the argument, and a second time changes nothing more', () => {
  const cases: [shape: shapes.Shape<unknown>, arrived: unknown, argument: unknown][] = [
    [shapes.text, undefined, ''],
    [shapes.text, 0, '0'],
    [shapes.textUpTo(3), 'abcdef', 'abc'],
    [shapes.textOrNull, '', null],
    [shapes.number, '12', 12],
    [shapes.number, 'twelve', Number.NaN],
    [shapes.numberOr(993), '0', 993],
    [shapes.numberOrNull, 0, 0],
    [shapes.numberOrNull, undefined, null],
    [shapes.idOrNull, 0, null],
    [shapes.exactlyTrue, 'true', false],
    [shapes.unlessFalse, undefined, true],
    [shapes.wordOf(['tls', 'starttls'], ''), 'TLS', ''],
    [shapes.listOf(shapes.number, 2), ['1', 2, 3], [1, 2]],
    [shapes.listOf(shapes.number), 'no list', []],
    [
      shapes.messageRef,
      { folder: 'INBOX', uid: '7', path: '/etc' },
      { folder: 'INBOX', uidvalidity: Number.NaN, uid: 7 },
    ],
    [
      shapes.record({ a: shapes.ifSent(shapes.textOrNull), b: shapes.ifSent(shapes.textOrNull) }),
      { a: '' },
      { a: null },
    ],
    [shapes.messageRef, null, { folder: '', uidvalidity: Number.NaN, uid: Number.NaN }],
  ];
  for (const [shape, arrived, argument] of cases) {
    assert.deepEqual(shape(arrived), argument);
    assert.deepEqual(shape(shape(arrived)), argument);
  }
});
