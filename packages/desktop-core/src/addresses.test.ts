/*
 * Pins down how address headers are split, written, reduced to a bare address, shown and sorted.
 * Tables pair an input with the result it must give. Some inputs are themselves built by
 * fromHeader and then read by bareAddress or displayName, which ties writing to reading: whatever
 * the name contains, the same address has to come back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  addressList,
  addressOf,
  bareAddress,
  displayName,
  fromHeader,
  lastAddressStart,
  looksLikeAddress,
  senderSortKey,
  splitAddresses,
} from './addresses.ts';

test('only a comma outside quotes, brackets and comments parts two addresses', () => {
  // A quote that is never closed keeps the rest in one piece, comments may nest, and a backslash
  // protects a comma only inside quotes. A stray closing bracket changes nothing, empty pieces are
  // dropped, and the items of an array are split one by one into a single list.
  const cases: [string | string[] | null, string[]][] = [
    ['"Lind, Eva" <eva@a.example>, bo@b.example', ['"Lind, Eva" <eva@a.example>', 'bo@b.example']],
    ['"Eva \\"x, y\\" Lind" <eva@a.example>', ['"Eva \\"x, y\\" Lind" <eva@a.example>']],
    ['eva@a.example (home, not work), bo@b.example', ['eva@a.example (home, not work)', 'bo@b.example']],
    ['(a (b, c), d) x@a.example', ['(a (b, c), d) x@a.example']],
    ['<@relay,@other:eva@a.example>', ['<@relay,@other:eva@a.example>']],
    ['"Eva <eva@a.example>, bo@b.example', ['"Eva <eva@a.example>, bo@b.example']],
    ['a > b, c', ['a > b', 'c']],
    ['a\\, b', ['a\\', 'b']],
    [
      ['a@a.example, b@b.example', 'c@c.example'],
      ['a@a.example', 'b@b.example', 'c@c.example'],
    ],
    [', ,', []],
    [null, []],
  ];
  for (const [value, pieces] of cases) assert.deepEqual(splitAddresses(value), pieces, String(value));
  // The first address fills positions 0 to 26 and the comma is at 27, so the last one starts at
  // 28, with its leading space included. In the next line the only comma is inside an open quote,
  // so the start stays at 0.
  assert.equal(lastAddressStart('"Lind, Eva" <eva@a.example>, bo'), 28);
  assert.equal(lastAddressStart('"Lind, E'), 0);
});

test('a From value quotes a name that needs it and never holds a line break', () => {
  // A comma or quote mark forces quotes, and inner quote marks and backslashes are escaped. A line
  // break becomes one space, since it would otherwise end the header and let "Bcc" begin a new
  // one. A blank name leaves the address alone.
  const cases: [string | null, string][] = [
    ['Eva Lind', 'Eva Lind <eva@a.example>'],
    ['Lind, Eva', '"Lind, Eva" <eva@a.example>'],
    ['Eva "E\\" Lind', '"Eva \\"E\\\\\\" Lind" <eva@a.example>'],
    ['Eva\r\nBcc', 'Eva Bcc <eva@a.example>'],
    [' ', 'eva@a.example'],
    [null, 'eva@a.example'],
  ];
  for (const [name, header] of cases) assert.equal(fromHeader(' eva@a.example ', name), header);
});

test('the bare address is the one mail goes to', () => {
  // Empty brackets are passed over, and an address inside a quoted name does not count. Without a
  // closing bracket the whole value is returned in lower case. A single quote mark, as in 5" disk,
  // must not hide the address after it.
  const cases: [string | null, string][] = [
    ['Eva Lind <Eva@A.example>', 'eva@a.example'],
    [' Eva@A.example ', 'eva@a.example'],
    ['<> <eva@a.example>', 'eva@a.example'],
    ['Eva <eva@a.example', 'eva <eva@a.example'],
    [fromHeader('eva@a.example', 'Your Bank <help@bank.example>'), 'eva@a.example'],
    ['5" disk <eva@a.example>', 'eva@a.example'],
    [null, ''],
  ];
  for (const [value, address] of cases) assert.equal(bareAddress(value), address);
  assert.equal(addressOf('undisclosed-recipients:;'), null);
  assert.deepEqual(addressList('"Lind, Eva" <EVA@a.example>, bo@b.example'), ['eva@a.example', 'bo@b.example']);
});

test('people are shown by name, and nobody under the address of another', () => {
  const cases: [value: string | null, shown: string][] = [
    ['Eva Lind <eva@a.example>', 'Eva Lind'],
    [fromHeader('eva@a.example', 'Lind, "E\\" Eva'), 'Lind, "E\\" Eva'],
    ['"" <Eva@a.example>', 'Eva@a.example'],
    ['<eva@a.example>', 'eva@a.example'],
    ['Eva Lind', 'Eva Lind'],
    [fromHeader('x@evil.example', 'boss@firm.example'), 'x@evil.example'],
    [fromHeader('x@evil.example', 'Your Bank <help@bank.example>'), 'x@evil.example'],
    [fromHeader('x@evil.example', 'boss\uff20firm.example'), 'x@evil.example'],
    [null, ''],
  ];
  for (const [value, shown] of cases) assert.equal(displayName(value), shown);
});

test('an address has two sides, no blank and no mark that parts addresses', () => {
  // Inside a quoted left side even a blank, a comma and a second at sign are allowed.
  for (const yes of ['a@b', 'Eva <a@b.example>', '"a@b, c"@c.example', "o'neil+x@bücher.example"])
    assert.equal(looksLikeAddress(yes), true, yes);
  // Each of these holds a good address with something more around it, which is refused here
  // although other functions can read some of them.
  const joined = ['Bob bob@b.example', 'a@b; c@d', 'Bob <bob@b.example', 'a@b (Bob)'];
  for (const no of ['a', '@b', 'a@', 'a@b@c.example', 'a@.b', 'a@b.', 'a@b..c', ...joined, '', null]) {
    assert.equal(looksLikeAddress(no), false, String(no));
  }
});

test('a sender files under the name without its quotes, else under the address', () => {
  // Compares two keys instead of naming a value, so the test leaves open how a name is turned into
  // its key.
  assert.equal(senderSortKey('"Eva Lind" <e@a.example>'), senderSortKey('Eva Lind <e@a.example>'));
  assert.equal(senderSortKey('"" <E@a.example>'), 'e@a.example');
  assert.equal(senderSortKey('E@a.example'), 'e@a.example');
});
