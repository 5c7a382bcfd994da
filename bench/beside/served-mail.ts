/*
 * Gives the benchmarks an IMAP server filled with mail, and a client connected to it. The file
 * plays both parts: `withServer` forks it again with the wanted folders as JSON, and the child
 * fills a `FakeImap` and sends back its address. That message is also the sign that the mail is in
 * place, since it is sent last.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { ImapClient } from '../../src/sync/imap.ts';
import { trustTestServers } from '../../test/support/certificate.ts';
import { FakeImap } from '../../test/support/fake-imap.ts';
import { madeUpMail } from '../made-up-mail.ts';

export interface Address {
  host: string;
  port: number;
  secure: boolean;
}

export interface Served {
  folder: string;
  messages: number;
  /** As with photos attached; without it mail of ordinary size. */
  bytes?: number;
}

/** The server works in a process of its own, so that it neither slows nor counts. */
export async function withServer(served: Served[], work: (address: Address) => Promise<void>): Promise<void> {
  trustTestServers();
  const server = fork(import.meta.filename, [JSON.stringify(served)]);
  const [address] = (await once(server, 'message')) as [Address];
  try {
    await work(address);
  } finally {
    server.kill();
  }
}

export async function connected<Answer>(
  address: Address,
  work: (client: ImapClient) => Promise<Answer>,
): Promise<Answer> {
  const client = new ImapClient({ ...address, user: 'me', pass: 'secret' });
  await client.connect();
  try {
    // Awaited here, so that the client is not closed while the work still uses it.
    return await work(client);
  } finally {
    await client.close();
  }
}

function withPhoto(bytes: number): Buffer {
  // 76 characters and a line end make 78 bytes. `repeat` drops the fraction: 8 MiB gives 107,546
  // lines, 20 bytes short of the full size.
  const photo = `${'QUJD'.repeat(19)}\r\n`.repeat(bytes / 78);
  const headers = 'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Type: image/jpeg; name=a.jpg';
  return Buffer.from(`Subject: photo\r\n${headers}\r\nContent-Transfer-Encoding: base64\r\n\r\n${photo}--b--\r\n`);
}

// True only when this file is the program itself, as in the fork; a benchmark that imports it
// starts no server.
if (process.argv[1] === import.meta.filename) {
  const imap = await FakeImap.start({ protection: 'tls' });
  for (const { folder, messages, bytes } of JSON.parse(process.argv[2] ?? '[]') as Served[]) {
    if (folder !== 'INBOX') imap.addFolder(folder);
    // Without `bytes` this is undefined, and the folder gets ordinary made-up mail instead.
    const heavy = bytes && withPhoto(bytes);
    if (heavy) for (let count = 0; count < messages; count += 1) imap.deliver(folder, heavy);
    else for (const { raw } of madeUpMail(messages, folder.length)) imap.deliver(folder, raw);
  }
  process.send?.(imap.address);
}
