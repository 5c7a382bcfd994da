// A process of its own that fetches the newest 200 messages of an INBOX: database, host and port are its arguments.
import { Store } from '@veltrane/desktop-core';
import { SyncEngine } from '../../src/sync/engine.ts';
import { ImapClient } from '../../src/sync/imap.ts';

const [database = '', host = '', port] = process.argv.slice(2);
const store = new Store(database);
const client = new ImapClient({ host, port: Number(port), secure: false, user: 'me', pass: 'secret' });
await new SyncEngine({ store, client, accountId: 1 }).syncFolder('INBOX', { limit: 200 });
await client.close();
store.close();
