import dns from 'node:dns';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import https from 'node:https';
import type { AddressInfo, LookupFunction } from 'node:net';
import type { TestContext } from 'node:test';
import { SERVER_CERTIFICATE } from './certificate.ts';

/**
 * An internet of one server: every name of the table leads there, whatever address it has. The program's own look-up
 * still decides whether a connection is made, and to which address: those that were made are answered.
 */
export async function internet(
  t: TestContext,
  names: Record<string, string[]>,
  answer: (asked: IncomingMessage, response: ServerResponse) => void,
): Promise<string[]> {
  const server = https.createServer(SERVER_CERTIFICATE, answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const connected: string[] = [];
  const connect = https.Agent.prototype.createConnection;
  t.mock.method(dns, 'lookup', ((host, _options, found) => {
    found(
      null,
      (names[host] ?? []).map((address) => ({ address, family: 4 })),
    );
  }) as LookupFunction);
  t.mock.method(https.Agent.prototype, 'createConnection', function (this: https.Agent, options, created) {
    const { lookup, host } = options as { lookup: LookupFunction; host: string };
    lookup(host, {}, (failure, address) => {
      if (failure) return created?.(failure, undefined as never);
      connected.push(String(address));
      const here = { host: '127.0.0.1', port, servername: 'localhost', lookup: undefined };
      created?.(null, connect.call(this, { ...options, ...here }) as never);
    });
    return undefined;
  } as typeof connect);
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return connected;
}
