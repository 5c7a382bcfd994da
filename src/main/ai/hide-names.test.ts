import assert from 'node:assert/strict';
import { test } from 'node:test';
import { beginningOf, Hider, partsOf, peopleIn } from './hide-names.ts';

const hiderFor = (names: string[] = [], addresses: string[] = []) => new Hider({ names, addresses });

test('names go out as marks and come back as the words that stood there', () => {
  const hider = hiderFor(['Bram Tolley', 'Dora Quill', 'Billing Team', 'will']);
  const sent = 'Hi {{N3}}, {{N1}} said {{N4}} and the {{N2}} will call. { {N1} } is a template.';
  assert.equal(hider.hide('Hi Dora, DORA QUILL said Bram and the Billing team will call. {{N1}} is a template.'), sent);
  assert.equal(hider.hide('dora\n quill'), '{{N1}}');
  assert.equal(hider.hidden, 4);
  assert.equal(
    hider.putBack('{{N3}} and {{N4}} agree; {{N2}} calls {{N1}}. {{N9}} stays. { {N1} } stays.'),
    'Dora and Bram agree; Billing team calls DORA QUILL. {{N9}} stays. { {N1} } stays.',
  );
});

test('what is hidden, and what is only like a name', () => {
  const cases: [names: string[], text: string, sent: string][] = [
    [['Mira Jo', 'Mira Jo Vance'], 'Mira Jo Vance met Mira Jo', '{{N1}} met {{N2}}'],
    [['Mira Jo'], 'Jo said Joanna and Jo2 and Jo_x, Jo’s', '{{N1}} said Joanna and Jo2 and Jo_x, {{N1}}’s'],
    [['Quill, Dora'], 'Dora Quill, QUILL,  DORA', '{{N2}} {{N3}}, {{N1}}'],
    [['José Núñez'], 'Josélito, Jose\u0301 and NÚÑEZ', 'Josélito, {{N1}} and {{N2}}'],
    [['Dora QUILL', 'Will'], 'Mrs Quill will', 'Mrs {{N1}} will'],
    [["Anne-Marie O'Neil"], 'Anne‑Marie, O’Neil', '{{N1}}, {{N2}}'],
    [['Weber(Sales)', 'IT/Quill'], 'Weber met Quill', '{{N1}} met {{N2}}'],
    [['N1', 'A1'], 'N1 wrote to a@b.example and {{N1}}', '{{N1}} wrote to {{A1}} and { {{{N1}}} }'],
    [['O(ops', 'a.*b c'], 'O(ops axxb c a.*B  C', '{{N2}} axxb c {{N1}}'],
    [[], 'jörg@example.org, Joe+News@MAIL.example.org. x@y', '{{A1}}, {{A2}}. x@y'],
    [[], 'https://x.example/?to=dora%40quill.example&id=1', 'https://x.example/?to={{A1}}&id=1'],
    [[], 'пётр@пример.рф and info@xn--e1afmkfd.xn--p1ai', '{{A1}} and {{A2}}'],
  ];
  for (const [names, text, sent] of cases) {
    const hider = hiderFor(names);
    assert.equal(hider.hide(text), sent);
    if (!text.includes('{{')) assert.equal(hider.putBack(sent), text.normalize());
  }
  assert.equal(hiderFor([], ['Root@localhost', 'a']).hide('ROOT@LOCALHOST has a cat'), '{{A1}} has a cat');
});

test('names in scripts without capitals are hidden, and not cut out of other words', () => {
  const cases: [script: string, name: string, text: string, sent: string][] = [
    ['Chinese', '王小明', '请问王小明在吗？', '请问{{N1}}在吗？'],
    ['Chinese, known in two words', '王 芳', '王芳和王 芳', '{{N1}}和{{N2}}'],
    ['Japanese', '山田 太郎', '山田さん、山田太郎です', '{{N2}}さん、{{N1}}です'],
    ['Japanese, from elsewhere', 'メアリー・スミス', 'メアリーさんとスミス氏', '{{N1}}さんと{{N2}}氏'],
    ['Japanese, with a department', '山田太郎（営業部）', '山田太郎です', '{{N1}}です'],
    ['Korean, with a title', '[영업팀]홍길동/책임연구원', '홍길동입니다', '{{N1}}입니다'],
    ['Korean', '김 민수', '민수에게 김민수님이', '{{N2}}에게 {{N1}}님이'],
    ['Thai', 'มาน ใจดี', 'คุณมานกับมานี', 'คุณ{{N1}}กับมานี'],
    ['Lao', 'ສົມພອນ', 'ທ່ານສົມພອນມາ', 'ທ່ານ{{N1}}ມາ'],
    ['Khmer', 'សុខា', 'លោកសុខាមក', 'លោក{{N1}}មក'],
    ['Burmese', 'အောင်', 'ကိုအောင်က', 'ကို{{N1}}က'],
    ['Hindi', 'राम शर्मा', 'राम ने रामायण पढ़ी, राम।', '{{N1}} ने रामायण पढ़ी, {{N1}}।'],
    ['Georgian', 'ნინო', 'ნინო და ნინომარი', '{{N1}} და ნინომარი'],
    ['Arabic', 'علي حسن', 'السلام عليكم يا علي، ولعلي وفعلي حسن', 'السلام عليكم يا {{N2}}، ول{{N2}} وف{{N1}}'],
    ['Arabic, inside a word', 'علي', 'تعليم معلي', 'تعليم معلي'],
    ['Hebrew', 'דוד לוי', 'שלום לדוד ושדוד, דודה וגדוד', 'שלום ל{{N1}} וש{{N1}}, דודה וגדוד'],
    ['Latin among them', 'Bram Tolley', 'BramさんとBramble', '{{N1}}さんとBramble'],
  ];
  for (const [script, name, text, sent] of cases) {
    const hider = hiderFor([name]);
    assert.equal(hider.hide(text), sent.normalize(), script);
    assert.equal(hider.putBack(sent), text.normalize(), script);
  }
});

test('people are read from header lines, and titles are no names', () => {
  assert.deepEqual(peopleIn('"Quill, Dora" <dora@a.example>, bram@b.example; Mira Jo'), {
    names: ['Quill, Dora', 'Mira Jo'],
    addresses: ['dora@a.example', 'bram@b.example'],
  });
  const parts = ['Dr Dora Quill', 'IT Desk', "O'Neil", 'will smith', 'J.'].map((name) => partsOf(name).parts);
  assert.deepEqual(parts, [['Dora', 'Quill'], [], ["O'Neil"], [], []]);
});

test('a text is never cut inside an address, a name or a character', () => {
  const cases: [text: string, most: number, beginning: string][] = [
    ['Ask dora@quill.example', 13, 'Ask '],
    ['Ask Dora Quill', 11, 'Ask Dora '],
    ['Ask Dora, then', 8, 'Ask Dora'],
    ['Fine 👍👍', 6, 'Fine '],
    ['x'.repeat(9000), 6000, 'x'.repeat(6000)],
    ['short', 5, 'short'],
  ];
  for (const [text, most, beginning] of cases) assert.equal(beginningOf(text, most), beginning);
});

test('a long conversation is searched for a full address book in a moment, whatever people call themselves', () => {
  const letters = 'abcdefghijklmnop';
  const nameOf = (number: number) =>
    number
      .toString(16)
      .replace(/./g, (digit) => letters[Number.parseInt(digit, 16)] ?? '')
      .replace(/^./, (first) => first.toUpperCase());
  const names = Array.from({ length: 5000 }, (_, index) => [
    `${nameOf(index + 5000)} ${nameOf(index + 90_000)}`,
    nameOf(index + 5000),
  ]).flat();
  const addresses = names.map((name) => `${name.replace(' ', '.')}@example.org`);
  const text = `A 가 山 ${names.slice(0, 300).join(' met ')} wrote @ `.repeat(3).slice(0, 6000);
  const odd = ['가 ', '-A', '山A ', 'A('].map((piece) => piece.repeat(5000));
  const before = process.cpuUsage();
  const hider = hiderFor([...names, ...odd], addresses);
  for (let message = 0; message < 50; message += 1) hider.hide(text);
  const { user, system } = process.cpuUsage(before);
  assert.ok(user + system < 2_000_000, `${user + system} µs`);
});
