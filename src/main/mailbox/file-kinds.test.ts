import assert from 'node:assert/strict';
import { test } from 'node:test';
import { damage, keep } from '../../../test/support/kept-mail.ts';
import { testMailbox } from '../../../test/support/mailbox.ts';
import { imageKind, safeFilename } from './file-kinds.ts';

test('a file keeps its name as far as the name is safe and says what the file is', () => {
  const cases: [string | null, string][] = [
    ['..\\..\\etc/report.pdf', 'report.pdf'],
    ['...', 'attachment-3'],
    ['  ', 'attachment-3'],
    [null, 'attachment-3'],
    ['..hidden', 'hidden'],
    [' .hidden', '.hidden'],
    ['a:b*?"<>|\u0007.txt', 'ab.txt'],
    ['invoice\u202efdp.exe', 'invoicefdp.exe'],
    ['letter.exe. ', 'letter.exe'],
    ['NUL.txt', '_NUL.txt'],
    ['n'.repeat(300), 'n'.repeat(120)],
    [`${'n'.repeat(300)}.pdf`, `${'n'.repeat(116)}.pdf`],
    [`${'長'.repeat(200)}.pdf`, `${'長'.repeat(78)}.pdf`],
    [`a${' '.repeat(100_000)}b.pdf`, `a${' '.repeat(115)}.pdf`],
  ];
  const started = process.threadCpuUsage();
  for (const [name, safe] of cases) assert.equal(safeFilename(name, 2), safe);
  assert.equal(safeFilename(null, 2, 'message/rfc822'), 'attachment-3.eml');
  assert.ok(process.threadCpuUsage(started).user < 1_000_000);
});

test('a picture is what its bytes say', () => {
  const cases: [string, string | null][] = [
    ['\xff\xd8\xff', 'image/jpeg'],
    ['\x89PNG', 'image/png'],
    ['GIF87a', 'image/gif'],
    ['RIFF\n\n\n\nWEBP', 'image/webp'],
    ['BM', 'image/bmp'],
    ['\0\0\0\x1cftypavis', 'image/avif'],
    ['\0\0\0\x1cftypmif1', 'image/heic'],
    ['<svg xmlns=', null],
  ];
  for (const [beginning, type] of cases) {
    assert.equal(imageKind(Buffer.from(beginning.padEnd(12), 'latin1')), type, beginning);
  }
  assert.equal(imageKind(Buffer.from('\x89PNG', 'latin1')), null);
});

const carrying = (content: string, reference = '') => [
  `Message-ID: <${content.length}@a>`,
  `References: <root@a>`,
  `Date: Mon, ${content.length} Jan 2024 10:00:00 +0000`,
  'Content-Type: multipart/related; boundary=r',
  '',
  '--r',
  'Content-Type: text/html',
  '',
  `<img src="cid:logo">${reference}`,
  '--r',
  'Content-Type: image/svg+xml; name=logo.svg',
  'Content-ID: <logo>',
  '',
  content,
  '--r--',
];

test('a picture of a conversation comes from its newest sound message, and an impostor is no picture', async (t) => {
  const { mailbox } = testMailbox(t);
  await keep(mailbox, { lines: carrying('GIF89a older') });
  const newest = await keep(mailbox, { lines: carrying('GIF89a the newest') });
  await keep(mailbox, { lines: ['References: <root@a>', 'Date: Mon, 30 Jan 2024 10:00:00 +0000', '', 'No picture'] });
  const shown = async (cid: string) => {
    const picture = await mailbox.inlineImage(1, '<root@a>', cid);
    return picture && Buffer.from(picture.dataUri.replace('data:image/gif;base64,', ''), 'base64').toString();
  };

  assert.equal(await shown('<logo>'), 'GIF89a the newest');
  damage(mailbox, newest);
  assert.equal(await shown('logo'), 'GIF89a older');
  assert.equal(await shown('LOGO'), null);
  await keep(mailbox, { lines: carrying('<svg onload="steal()"/>') });
  assert.equal(await shown('logo'), null);
});

test('an attachment is handed out by its place, and never from damaged bytes', async (t) => {
  const { mailbox } = testMailbox(t);
  const key = await keep(mailbox, { lines: carrying('GIF89a picture') });
  const file = await mailbox.attachment(1, key, 0);
  assert.deepEqual(
    [file?.filename, file?.contentType, String(file?.bytes)],
    ['logo.svg', 'image/svg+xml', 'GIF89a picture'],
  );
  for (const index of [1, -1, 0.5, Number.NaN]) assert.equal(await mailbox.attachment(1, key, index), null);
  damage(mailbox, key);
  await assert.rejects(mailbox.attachment(1, key, 0), { code: 'CORRUPT' });
});

test('a remote picture is fetched by its place in the message alone', async (t) => {
  const { mailbox } = testMailbox(t);
  const key = await keep(mailbox, { lines: carrying('x', '<img src="https://127.0.0.1/spy.png">') });
  const plain = await keep(mailbox, { lines: ['', 'text'] });
  await assert.rejects(mailbox.image(1, { ...plain, index: 0 }), { message: 'That message has no images.' });
  await assert.rejects(mailbox.image(1, { ...key, index: 1 }), { message: 'That image is not part of this message.' });
  await assert.rejects(mailbox.image(1, { ...key, index: 0 }), /private address/);
});
