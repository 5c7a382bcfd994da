import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';

const FOLDER = join(import.meta.dirname, 'certificate');

/** For a process that a test starts: `NODE_EXTRA_CA_CERTS` set to this file makes it trust the test servers. */
export const AUTHORITY_FILE = join(FOLDER, 'authority.pem');

/** What a test server on this computer shows: valid for "localhost", 127.0.0.1 and ::1. */
export const SERVER_CERTIFICATE = {
  key: readFileSync(join(FOLDER, 'server.key')),
  cert: readFileSync(join(FOLDER, 'server.pem')),
};

/** Makes this process trust the test servers, and them alone beside the authorities that everybody trusts. */
export function trustTestServers(): void {
  const authority = readFileSync(AUTHORITY_FILE, 'utf8').trim();
  const trusted = getCACertificates('default');
  if (!trusted.some((one) => one.trim() === authority)) setDefaultCACertificates([...trusted, authority]);
}
