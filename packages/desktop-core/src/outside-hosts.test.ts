import assert from 'node:assert/strict';
import { test } from 'node:test';
import { allowedHost } from './outside-hosts.ts';

test('a stranger can send a request anywhere but to this computer and the network around it', () => {
  const inside = [
    ...['', 'localhost', 'localhost.', 'a.localhost', 'printer.local', 'printer.local.', 'intranet'],
    ...['0.0.0.0', '10.0.0.5', '100.64.0.0', '127.0.0.1', '169.254.169.254', '172.16.0.0', '172.31.255.255'],
    ...['192.168.1.1', '224.0.0.1', '255.255.255.255', '[::]', '[::1]', '[fd00::1]', '[fe80::1]', '[febf::1]'],
    ...['[::ffff:a00:1]', '[64:ff9b::10.0.0.1]'],
  ];
  const outside = [
    ...['100.63.0.1', '100.128.0.1', '172.15.0.1', '172.32.0.1', 'example.org', 'local.example'],
    ...['[2001:db8::1]', '[::ffff:102:304]', '[64:ff9b::102:304]'],
  ];
  assert.deepEqual([...inside, ...outside].filter(allowedHost), outside);
});
