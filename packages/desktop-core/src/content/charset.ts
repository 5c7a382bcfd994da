import { isAscii, isUtf8 } from 'node:buffer';
import { TextDecoder } from 'node:util';
import iconv from 'iconv-lite';

/** How words look in bytes: whole ones beyond ASCII, letters beyond ASCII among others, or, with two bytes a letter, any. */
type Words = 'whole' | 'mixed' | 'any';

const RUSSIAN = 'оеаинтсрвлкмдпуяыьгзй';
const JAPANESE = 'のにはをたがでてとしれさあいうおかきくけこすせそちつなまもやよらりるん、。ー日本会議件書送';

/**
 * Charsets that mail without a usable label is written in, each with the letters most common in its languages and the
 * share of the letters beyond ASCII that these make up in ordinary text. See `Words`.
 */
const HABITS: { charset: string; words: Words; share: number; common: Set<string> }[] = [
  habit('windows-1252', 'mixed', 0.95, 'äöüßéèàùáíóúñçâêîôûãõåøæëïÄÖÜÉ’“”–«»€§°\u00a0'),
  habit('windows-1250', 'mixed', 0.95, 'ąćęłńóśźżŁŚŻáčďéěíňřšťúůýžČŘŠŽőűöüä’“”„–\u00a0'),
  habit('iso-8859-2', 'mixed', 0.95, 'ąćęłńóśźżŁŚŻáčďéěíňřšťúůýžČŘŠŽőűöüä\u00a0'),
  habit('windows-1254', 'mixed', 0.95, 'ığşİĞŞçöüÇÖÜâî’“”–\u00a0'),
  habit('windows-1251', 'whole', 0.9, RUSSIAN),
  habit('koi8-r', 'whole', 0.9, RUSSIAN),
  habit('iso-8859-5', 'whole', 0.9, RUSSIAN),
  habit('windows-1253', 'whole', 0.93, 'αοιετσνηυρπκςλμγδάόέίήύ'),
  habit('windows-1255', 'whole', 0.75, 'יוהלארתמבשנד'),
  habit('windows-1256', 'whole', 0.93, 'ايلنموتربةعدسكقحفشجأهى'),
  habit('windows-874', 'whole', 0.95, 'านรอกเงมยลวดทสตขคบปพหจใไแะุูึื์่้ัิี'),
  habit('shift_jis', 'any', 0.5, JAPANESE),
  habit('euc-jp', 'any', 0.5, JAPANESE),
  habit('euc-kr', 'any', 0.45, '이다는에의하고을가지로기리사대도한나자인은시어서를니습일정안내회의합감'),
  habit(
    'gb18030',
    'any',
    0.35,
    '的一是不了在人有我他这个们中来上大为和国地到以说时要就出会可也你对生能而子那得于下自之年过发后作里用行所家事成方多学如都同现当没动面看定天分还进好小部其些主样您请通知议件问题谢，。、',
  ),
  habit(
    'big5',
    'any',
    0.35,
    '的一是不了在人有我他這個們中來上大為和國地到以說時要就出會可也你對生能而子那得於下自之年過發後作裡用行所家事成方多學如都同現當沒動面看定天分還進好小部其些主樣您請通知議件問題謝，。、',
  ),
];

function habit(charset: string, words: Words, share: number, common: string) {
  return { charset, words, share, common: new Set(common) };
}

/** Bytes that are looked at to guess a charset: a page of text, so that a long message costs no more than a short one. */
const SAMPLE = 16_384;

type Decode = (bytes: Buffer) => string;

/** Text from bytes whose label may be missing or wrong. What the bytes themselves show counts for more than the label. */
export function decodeText(bytes: Buffer, label: string | null): string {
  // Both pass for ASCII: Japanese until its escapes are looked at, and text in two bytes a letter, of which some are empty.
  if (isSevenBitJapanese(bytes, label)) return sevenBitJapanese(bytes);
  const mayBeUtf8 = !(label !== null && /^utf-?(?:16|32)/i.test(label) && bytes.includes(0));
  if (mayBeUtf8 && isUtf8(bytes)) {
    return isLatinAfterAll(bytes, label) ? decodeAs('windows-1252', bytes) : bytes.toString();
  }

  // With the letter before it, which tells whether it stands in a word.
  const start = Math.max(bytes.findIndex((byte) => byte > 0x7f) - 1, 0);
  const sample = bytes.subarray(start, start + SAMPLE);
  const solid = isSolid(sample);
  if (mayBeUtf8 && isMostlyUtf8(sample)) return bytes.toString();
  for (const charset of [label, charsetInHtml(bytes)]) {
    const decode = charset === null ? null : decoderFor(charset, solid);
    if (decode && isReadable(decode(sample), sample)) return decode(bytes);
  }
  return decodeAs(guess(sample, solid), bytes);
}

const TO_JAPANESE = ['\x1b$B', '\x1b$@'];

/** Text of any charset can quote such a mark. Beside letters beyond ASCII only the label tells what it is. */
const isSevenBitJapanese = (bytes: Buffer, label: string | null): boolean =>
  TO_JAPANESE.some((mark) => bytes.includes(mark)) && (/2022-?jp/i.test(label ?? '') || isAscii(bytes));

/** Encoded words end in ASCII: joined, they leave an escape without letters, which the decoder takes for damage. */
function sevenBitJapanese(bytes: Buffer): string {
  const joined = bytes.toString('latin1').replace(/\x1b(?:\([BIJ]|\$[@B])(?=\x1b)/g, '');
  return decodeAs('iso-2022-jp', Buffer.from(joined, 'latin1'));
}

/**
 * Text in a Latin charset whose only letter beyond ASCII is a capital or an "ß" with a mark right behind it ("Spaß…",
 * "CAFÉ’S"): the two bytes would also make one letter of a language far away.
 */
function isLatinAfterAll(bytes: Buffer, label: string | null): boolean {
  if (bytes.length > SAMPLE || isAscii(bytes) || /^utf-?8$/i.test(label ?? '')) return false;
  const text = bytes.toString('latin1');
  const rest = text.replace(/(?:(?<=[A-Z])[ÈÉÒÓÖÙÚÜ]|(?<=[a-z])ß)[\x85\x92-\x97\xa0»]/g, '');
  return rest !== text && !/[\x80-\xff]/.test(rest);
}

/** UTF-8 with damaged bytes in it, or with some lines of another charset. Other text makes hardly any letters this way. */
function isMostlyUtf8(sample: Buffer): boolean {
  const text = sample.toString();
  // A "\ufffd" that the writer's own program left behind is a letter like any other.
  const written = sample.toString('latin1').match(/ï¿½/g)?.length ?? 0;
  const unreadable = (text.match(/\ufffd/g)?.length ?? 0) - written;
  const letters = text.replace(/[\x00-\x7f\ufffd]+/g, '').length + written;
  return unreadable < letters;
}

function decodeAs(charset: string, bytes: Buffer): string {
  return new TextDecoder(charset).decode(bytes);
}

function charsetInHtml(bytes: Buffer): string | null {
  const head = bytes.toString('latin1', 0, SAMPLE);
  return /<meta[^>]{0,500}?charset\s*=\s*["']?([\w.:-]+)/i.exec(head)?.[1] ?? null;
}

/** Null for a name that no decoder knows, and for one that cannot be meant: whole words beyond ASCII are not Latin. */
function decoderFor(label: string, solid: boolean): Decode | null {
  try {
    const { encoding } = new TextDecoder(label.replace(/^(?:cp|win)-?(?=125\d)/i, 'windows-'));
    return solid && encoding === 'windows-1252' ? null : (bytes) => decodeAs(encoding, bytes);
  } catch {
    // The code pages of DOS, which only old mail is written in.
    const page = /^(?:cp|ibm)-?(\d{3,4})$/i.exec(label)?.[1];
    return page !== undefined && iconv.encodingExists(`cp${page}`) ? (bytes) => iconv.decode(bytes, `cp${page}`) : null;
  }
}

/** A wrong charset cannot read most of what is beyond ASCII; a right one stumbles over a damaged byte at most. */
function isReadable(text: string, sample: Buffer): boolean {
  const unreadable = text.match(/\ufffd/g)?.length ?? 0;
  return unreadable === 0 || unreadable * 10 < sample.filter((byte) => byte > 0x7f).length;
}

/** Whether the bytes beyond ASCII make whole words, as in Russian or Chinese, not letters among others as in French. */
function isSolid(sample: Buffer): boolean {
  const text = sample.toString('latin1');
  const words = text.match(/[\x80-\xff]{3,}|(?<![a-z])[\x80-\xff]{2}(?![a-z])/gi) ?? [];
  return words.length > 0 && words.join('').length >= text.replace(/[\x00-\x7f]+/g, '').length * 0.7;
}

function guess(sample: Buffer, solid: boolean): string {
  let best = { charset: 'windows-1252', score: 0.5 };
  for (const { charset, words, share, common } of HABITS) {
    if (words === (solid ? 'mixed' : 'whole')) continue;
    const letters = [...decodeAs(charset, sample)].filter((letter) => letter > '\x7f');
    const score = letters.filter((letter) => common.has(letter)).length / letters.length / share;
    if (score > best.score) best = { charset, score };
  }
  return best.charset;
}
