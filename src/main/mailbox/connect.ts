import { type ConnectDetails, ImapClient, type ImapSession } from '../../sync/imap.ts';
import type { Mailbox } from './index.ts';

const TLS_PORT = 993;

/** About six seconds over all tries. */
export const msPause = (attempt: number): Promise<void> => new Promise((done) => setTimeout(done, 600 * attempt));

export async function connectReal(details: ConnectDetails): Promise<ImapSession> {
  const client = new ImapClient({ ...details, secure: details.secure ?? details.port === TLS_PORT });
  await client.connect();
  return client;
}

export async function openImap(_mailbox: Mailbox, _accountId: number): Promise<ImapSession> {
  throw new Error('not built yet');
}
