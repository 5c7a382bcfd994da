import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { testing } from '../../shell/index.ts';
import { saveAllAttachments } from './saved-attachments.ts';

const message = { folder: 'INBOX', uidvalidity: 1, uid: 1 };

test('every attachment lands beside what is there, and nothing is replaced', async (t) => {
  testing?.begin();
  const folder = mkdtempSync(join(tmpdir(), 'veltrane-save-all-'));
  t.after(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, 'scan.pdf'), 'mine');
  mkdirSync(join(folder, 'report.pdf'));
  const names = ['scan.pdf', 'scan.pdf', 'report.pdf', 'README', 'README', null, '../up.txt'];
  const opened = { attachments: names.map((_, index) => ({ index })) };
  const mailbox = {
    open: async () => opened,
    attachment: async (_account: number, _message: object, index: number) => {
      const filename = names[index];
      return filename ? { filename, bytes: Buffer.from(String(index)) } : null;
    },
  };

  assert.deepEqual(await saveAllAttachments(mailbox, 1, message), { saved: 0, cancelled: true });
  testing?.answerDialog({ filePaths: [folder] });
  assert.deepEqual(await saveAllAttachments(mailbox, 1, message), { saved: 6, into: folder });
  const written = 'README,README (2),report (2).pdf,report.pdf,scan (2).pdf,scan (3).pdf,scan.pdf,up.txt'.split(',');
  assert.deepEqual(readdirSync(folder).sort(), written.sort());
  assert.equal(readFileSync(join(folder, 'scan.pdf'), 'utf8'), 'mine');

  opened.attachments = [];
  const nothing = { saved: 0, reason: 'There is nothing attached to this message.' };
  assert.deepEqual(await saveAllAttachments(mailbox, 1, message), nothing);
});
