import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { newComputer, Program, until } from './support/program.ts';

const RAW = [
  'From: bob@example.net',
  'Subject: Papers',
  'Content-Type: multipart/mixed; boundary=b',
  '',
  ...['notes.txt', 'scan.pdf', 'invoice.exe'].flatMap((name) => [
    '--b',
    `Content-Type: ${name.endsWith('exe') ? 'image/png' : 'application/octet-stream'}`,
    `Content-Disposition: attachment; filename=${name}`,
    '',
    `%PDF-1.4 ${name}`,
  ]),
  '--b',
  'Content-Type: message/rfc822',
  '',
  'From: Eva <eva@example.net>',
  'Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=',
  'Content-Transfer-Encoding: base64',
  '',
  btoa('The old offer'),
  '--b--',
  '',
].join('\r\n');

const MESSAGE = '{ folder: "INBOX", uidvalidity: 1, uid: 1, subject: "Papers: a/b" }';

async function programWithMail(computer: ReturnType<typeof newComputer>): Promise<Program> {
  const program = await new Program(computer).loaded();
  await program.run(({ frame }, raw) => {
    const accountId = frame.store?.addAccount('ann@example.org') ?? 0;
    const blobHash = frame.store?.putBlob(Buffer.from(raw));
    frame.store?.putMessage({ accountId, folder: 'INBOX', uidvalidity: 1, uid: 1, blobHash, bodyComplete: true });
  }, RAW);
  return program;
}

test("a stranger's PDF opens where nothing can be asked, and its file goes with the window", async () => {
  using computer = newComputer();
  await using program = await programWithMail(computer);
  const preview = (index: number) => program.page(`vtr.previewAttachment(1, ${MESSAGE}, ${index})`);
  const shown = () => readdirSync(join(computer.data, 'attachment-preview'));

  assert.partialDeepStrictEqual(await preview(0), { data: { kind: 'text', text: '%PDF-1.4 notes.txt' } });
  assert.partialDeepStrictEqual(await preview(2), { data: { kind: 'none' } });
  assert.partialDeepStrictEqual(await preview(3), {
    data: { kind: 'text', text: 'From: Eva <eva@example.net>\nSubject: Grüße\n\nThe old offer' },
  });
  assert.partialDeepStrictEqual(await preview(4), { data: { reason: 'That attachment is not on this computer.' } });
  assert.equal(existsSync(join(computer.data, 'attachment-preview')), false);

  assert.deepEqual(await preview(1), { ok: true, data: { kind: 'pdf', size: 17, opened: true } });
  assert.equal(shown().length, 1);
  const window = await program.run(async ({ shell }) => {
    const viewer = shell.BrowserWindow.getAllWindows().at(-1);
    const bridges = await viewer?.webContents.executeJavaScript('[typeof vtr, typeof printPreview]');
    const title = viewer?.getTitle();
    viewer?.close();
    return { title, bridges };
  });
  assert.deepEqual(window, { title: 'scan.pdf', bridges: ['undefined', 'undefined'] });
  await until(() => shown().length === 0);
  await program.quit();
  assert.equal(existsSync(join(computer.data, 'attachment-preview')), false);
});

test('files go where the person says and nowhere without their word', async () => {
  using computer = newComputer();
  await using program = await programWithMail(computer);
  const place = join(computer.data, 'saved');
  const asked = async (call: string, answer: 'cancel' | { filePath: string }) => {
    await program.run(({ shell }, given) => shell.testing?.answerDialog(given), answer);
    return program.page(`vtr.${call}`);
  };
  const saveScan = `saveAttachment(1, ${MESSAGE}, 1)`;

  assert.deepEqual(await asked(saveScan, 'cancel'), { ok: true, data: { saved: false, cancelled: true } });
  assert.deepEqual(await asked(saveScan, { filePath: place }), { ok: true, data: { saved: true, path: place } });
  assert.equal(readFileSync(place, 'utf8'), '%PDF-1.4 scan.pdf');
  const exported = await asked(`exportMessage(1, ${MESSAGE})`, { filePath: place });
  assert.deepEqual(exported, { ok: true, data: { saved: true, written: place, bytes: RAW.length } });
  assert.equal(readFileSync(place, 'utf8'), RAW);
  assert.partialDeepStrictEqual(await asked('exportFolder(1, "INBOX")', { filePath: place }), {
    data: { saved: true, exported: 1, total: 1 },
  });
  assert.deepEqual(await asked('importMail(1, "INBOX")', 'cancel'), {
    ok: true,
    data: { imported: 0, cancelled: true },
  });

  const offered = await program.run(({ shell }) =>
    shell.testing?.log.filter(({ kind }) => kind === 'dialog').map(({ defaultPath }) => defaultPath ?? null),
  );
  const today = new Date().toISOString().slice(0, 10);
  assert.deepEqual(offered, ['scan.pdf', 'scan.pdf', 'Papers- a-b.eml', `INBOX ${today}.mbox`, null]);
});

test('a conversation opens in a window of its own, which hears what every window is told', async () => {
  using computer = newComputer();
  await using program = await programWithMail(computer);
  const own = () => program.run(({ frame }) => [...frame.messageWindows].map((window) => window.getTitle()));
  await program.page(`vtr.openMessageWindow(1, "t", "${'x'.repeat(200)}")`);
  assert.deepEqual(await own(), ['x'.repeat(120)]);
  const heard = await program.run(async ({ frame }) => {
    const windows = [frame.mainWindow, ...frame.messageWindows];
    const inEach = (code: string) =>
      Promise.all(windows.map((window) => window?.webContents.executeJavaScript(code, true)));
    await inEach('void (globalThis.told = new Promise((hear) => vtr.onDraftTrouble(hear)))');
    frame.drafts?.notify({ saving: false, message: 'The disk is full.' });
    return inEach('told');
  });
  assert.deepEqual(heard, Array(2).fill({ saving: false, message: 'The disk is full.' }));
  await program.run(({ frame }) => [...frame.messageWindows][0]?.close());
  await until(async () => (await own()).length === 0);
});
