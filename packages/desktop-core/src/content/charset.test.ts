import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeText } from './charset.ts';

test('text comes out readable whatever its label says', () => {
  const cases: [bytes: string, label: string | null, text: string][] = [
    ['Sch\xf6ne Gr\xfc\xdfe', null, 'Schöne Grüße'],
    ['Dzie\xf1 dobry, przesy\xb3am faktur\xea', null, 'Dzień dobry, przesyłam fakturę'],
    ['\xc4\xee\xe1\xf0\xfb\xe9 \xe4\xe5\xed\xfc', null, 'Добрый день'],
    ['\xe4\xcf\xc2\xd2\xd9\xca \xc4\xc5\xce\xd8', 'iso-8859-1', 'Добрый день'],
    ['\xc4\xfa\xba\xc3,\xc7\xeb\xb2\xe9\xca\xd5\xb8\xbd\xbc\xfe', 'utf-8', '您好,请查收附件'],
    ['\xb1z\xa6n,\xbd\xd0\xacd\xa6\xac\xaa\xfe\xa5\xf3', null, '您好,請查收附件'],
    ['\x82\xa0\x82\xe8\x82\xaa\x82\xc6\x82\xa4', 'x-unknown', 'ありがとう'],
    ['\x83e\x83X\x83g\x82\xc5\x82\xb7', null, 'テストです'],
    ['\xbe\xc8\xb3\xe7\xc7\xcf\xbc\xbc\xbf\xe4', null, '안녕하세요'],
    ['\x1b$B$3$s\x1b(B', null, 'こん'],
    [`\x1b$B${'$3$s'.repeat(5000)}\x1b(B`, 'iso-2022-jp', 'こん'.repeat(5000)],
    ['Gr\xc3\xbc\xc3\x9fe: \x1b$B3', 'utf-8', 'Grüße: \x1b$B3'],
    ['Gr\xc3\xbc\xc3\x9fe', 'iso-8859-1', 'Grüße'],
    ['\xe4\xe5\xed\xfc', 'cp1251', 'день'],
    ['Gr\x81\xe1e', 'ibm850', 'Grüße'],
    ['Don\xef\xbf\xbdt wait f\xc3\xbcr me', 'utf-8', 'Don\ufffdt wait für me'],
    ['Gr\xc3\xbc\xc3\x9fe \xff', null, 'Grüße \ufffd'],
    ['Viel Spa\xdf\x85', null, 'Viel Spaß…'],
    ['H\0i\0', 'utf-16le', 'Hi'],
    ['<meta charset="windows-1253"><p>\xe1', null, '<meta charset="windows-1253"><p>α'],
    [`${' '.repeat(20_000)}\xfc`, null, `${' '.repeat(20_000)}ü`],
    [
      'Gr\xc3\xbc\xc3\x9fe aus M\xc3\xbcnchen, K\xc3\xb6ln, D\xc3\xbcren und \xc3\x96lde \xff',
      null,
      'Grüße aus München, Köln, Düren und Ölde \ufffd',
    ],
  ];
  for (const [bytes, label, text] of cases) assert.equal(decodeText(Buffer.from(bytes, 'latin1'), label), text);
});
