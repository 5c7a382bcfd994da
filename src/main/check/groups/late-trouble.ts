import { ImapFlow } from 'imapflow';
import { ImapClient } from '../../../sync/imap.ts';
import type { CheckTools } from '../tools.ts';

/** A connection that nobody holds any more may still announce trouble. Unheard, that would end the program. */
export async function lateTrouble(t: CheckTools): Promise<void> {
  const { client, connection } = watched(() => new ImapClient({ host: 'imap.invalid', user: 'robin', pass: 'x' }));
  let thrown = connection ? '' : 'nobody listens';
  try {
    connection?.emit('error', Object.assign(new Error('Socket timeout'), { code: 'ETIMEOUT' }));
  } catch (failure) {
    thrown = String(failure);
  }
  t.say(
    thrown === '' && client.lastSocketError === 'ETIMEOUT',
    '⛔ trouble on a connection that was left is noted, and ends nothing',
    thrown || client.lastSocketError,
  );
}

/** The client gives its connection to nobody, so it is met where the client begins to listen to it. */
function watched(build: () => ImapClient): { client: ImapClient; connection: ImapFlow | null } {
  const { on } = ImapFlow.prototype;
  let connection: ImapFlow | null = null;
  ImapFlow.prototype.on = function (this: ImapFlow, ...heard: Parameters<typeof on>) {
    if (heard[0] === 'error') connection = this;
    return on.apply(this, heard);
  } as typeof on;
  try {
    return { client: build(), connection };
  } finally {
    ImapFlow.prototype.on = on;
  }
}
