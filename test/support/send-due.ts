// Started by a test to be killed: sends what is due in the store of the first argument to the port of the second.
import { Store } from '@veltrane/desktop-core';
import { OutboxRunner } from '../../src/send/outbox.ts';
import { SmtpClient } from '../../src/send/smtp.ts';

const [path = '', port] = process.argv.slice(2);
const details = { host: '127.0.0.1', port: Number(port), secure: false, user: 'ann', pass: 'secret' };
await new OutboxRunner({ store: new Store(path), openSmtp: async () => new SmtpClient(details) }).run(1);
