import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttachmentInfo } from '../records.ts';
import { inspectSecured, isCryptoPart } from './secured.ts';

function part(contentType: string, filename = 'attachment-1'): AttachmentInfo {
  return { index: 0, filename, contentType, size: 1, cid: null, inline: false };
}

test('signed and encrypted mail is told by its shape', () => {
  const cases: [contentType: string, parts: AttachmentInfo[], text: string, kind: string, scheme?: string][] = [
    ['multipart/signed', [part('application/pkcs7-signature', 'smime.p7s')], 'a', 'signed', 'S/MIME'],
    ['multipart/signed', [part('application/pgp-signature')], 'a', 'signed', 'OpenPGP'],
    ['text/plain', [], '-----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA256', 'signed', 'OpenPGP'],
    ['multipart/encrypted', [part('application/pgp-encrypted')], '', 'encrypted', 'OpenPGP'],
    ['text/plain', [], 'Hi\n-----BEGIN PGP MESSAGE-----', 'encrypted', 'OpenPGP'],
    ['application/pkcs7-mime', [part('application/pkcs7-mime', 'smime.p7m')], '', 'encrypted', 'S/MIME'],
    ['multipart/mixed', [part('application/pkcs7-mime', 'smime.p7m')], 'A footer', 'encrypted', 'S/MIME'],
    ['multipart/mixed', [part('application/pgp-encrypted')], 'A footer', 'encrypted', 'OpenPGP'],
    ['application/pkcs7-mime', [part('application/pkcs7-mime; smime-type=signed-data')], 'a', 'signed', 'S/MIME'],
    ['multipart/mixed', [part('application/pkcs7-mime', 'invoice.xml.p7m')], 'a PGP message', 'none'],
  ];
  for (const [contentType, attachments, text, kind, scheme] of cases) {
    const secured = inspectSecured({ contentType, attachments, text });
    assert.deepEqual([secured.kind, secured.scheme], [kind, scheme]);
  }
});

test('a document that was signed as a file stays in the list of attachments', () => {
  assert.equal(isCryptoPart(part('application/pkcs7-mime', 'invoice.xml.p7m')), false);
  assert.equal(isCryptoPart(part('application/pkcs7-mime', 'smime.p7m')), true);
  assert.equal(isCryptoPart(part('application/x-pkcs7-signature', 'smime.p7s')), true);
  assert.equal(isCryptoPart(part('application/pgp-keys', 'key.asc')), false);
});
