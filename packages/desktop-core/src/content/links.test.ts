/*
 * Runs address finding and link judging over tables of cases, each row pairing an input with the
 * exact result. The first table compares only the addresses found in a text. The second compares
 * host and warning codes, and expects a link to be safe exactly when it has no warning.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findLinks, inspectLink } from './links.ts';

test('addresses in plain text end before what closes the sentence', () => {
  // A closing bracket goes only when it has no partner: "y)." loses its dot and then the bracket,
  // while "Foo_(bar)" balances and stays whole.
  const cases: [text: string, links: string[]][] = [
    ['See https://a.example/x, or (http://b.example/y).', ['https://a.example/x', 'http://b.example/y']],
    ['https://a.example/Foo_(bar) <https://b.example/?q=1>', ['https://a.example/Foo_(bar)', 'https://b.example/?q=1']],
    ['[mailto:a@b.example]', ['mailto:a@b.example']],
    ['javascript:x() ftp://a.example a.example https://', []],
  ];
  for (const [text, links] of cases) {
    assert.deepEqual(
      findLinks(text).map((link) => link.href),
      links,
    );
  }
});

test('a link that misleads says where it goes', () => {
  // A label may name a parent of the real host, so "a.example" suits shop.a.example, but
  // bank.example.evil.example does not end in ".bank.example" and warns. Codes are compared in the
  // order they were added: IP_ADDRESS comes before NOT_SECURE.
  const cases: [href: string, label: string, host: string, codes: string[]][] = [
    ['https://shop.a.example/x', 'a.example', 'shop.a.example', []],
    ['https://a.example/x', 'Read the report.pdf', 'a.example', []],
    ['https://a.example/x', 'report.pdf', 'a.example', []],
    ['https://bank.example@evil.example/', 'Sign in', 'evil.example', ['USER_INFO']],
    ['https://evil.example', 'Sign in at https://bank.example/login', 'evil.example', ['OTHER_HOST']],
    ['https://bank.example.evil.example', 'www.bank.example', 'bank.example.evil.example', ['OTHER_HOST']],
    ['https://evil.example', 'Please go to bank.example now.', 'evil.example', ['OTHER_HOST']],
    ['https://evil.example', 'Ask help.desk@bank.example, please', 'evil.example', ['OTHER_HOST']],
    ['https://evil.example', 'evil.example (bank.example/login)', 'evil.example', ['OTHER_HOST']],
    ['https://a.example', 'Now on Booking.com: see a.example, e.g. main.js.Then buy', 'a.example', []],
    ['mailto:x@evil.example', 'help@bank.example', 'evil.example', ['OTHER_HOST']],
    ['https://b\u0430nk.example/', 'bank', 'xn--bnk-6cd.example', ['LOOK_ALIKE']],
    ['https://b\u00fccher.example/', 'b\u00fccher.example', 'xn--bcher-kva.example', []],
    ['http://0x7f.1/', 'x', '127.0.0.1', ['IP_ADDRESS', 'NOT_SECURE']],
    ['https://[::1]/', 'x', '[::1]', ['IP_ADDRESS']],
    ['mailto:?subject=x', 'Share', '', []],
    ['javascript:x()', 'x', '', ['BAD_ADDRESS']],
    ['https://', 'x', '', ['BAD_ADDRESS']],
  ];
  for (const [href, linkText, host, codes] of cases) {
    const verdict = inspectLink(href, { linkText });
    assert.deepEqual([verdict.host, verdict.warnings.map((warning) => warning.code)], [host, codes], href);
    assert.equal(verdict.safe, codes.length === 0);
  }
  // Without link text there are no words to disagree with the host, so the first warning is the
  // one about the @.
  assert.equal(
    inspectLink('https://bank.example@evil.example/', {}).warnings[0]?.message,
    'The part before the @ is ignored: this goes to evil.example.',
  );
});
