import { splitAddresses } from '@veltrane/desktop-core/reading';
import type { MailtoDraft } from '../../bridge/operations/pushes.ts';

const SCHEME = /^mailto:/i;
const MOST = { addresses: 50, subject: 500, body: 20_000 };

export function parseMailto(link: string | null | undefined): MailtoDraft | null {
  const text = (link ?? '').trim();
  if (!SCHEME.test(text)) return null;
  const [head = '', ...rest] = text.slice('mailto:'.length).split('?');
  const fields = queryFields(rest.join('?'));
  return {
    to: addresses(head || fields.get('to')),
    cc: addresses(fields.get('cc')),
    bcc: addresses(fields.get('bcc')),
    subject: decoded(fields.get('subject')).slice(0, MOST.subject),
    // RFC 6068 section 5: lines end with CRLF. Here a line that held a CR would not be an empty one.
    body: decoded(fields.get('body')).replace(/\r\n?/g, '\n').slice(0, MOST.body),
  };
}

export const mailtoFromArgv = (argv: readonly string[]): string | null =>
  argv.find((argument) => SCHEME.test(argument)) ?? null;

/** The first field of a name wins, so that nothing later in a link can override what comes before it. */
function queryFields(query: string): Map<string, string> {
  const fields = new Map<string, string>();
  for (const piece of query.split('&')) {
    const end = piece.indexOf('=');
    const name = (end === -1 ? piece : piece.slice(0, end)).toLowerCase();
    if (piece !== '' && !fields.has(name)) fields.set(name, end === -1 ? '' : piece.slice(end + 1));
  }
  return fields;
}

/** Many pages write "+" for a blank, as forms do. In an address it is a letter like any other. */
function decoded(value = '', plus: '+' | '%20' = '%20'): string {
  try {
    return decodeURIComponent(value.replaceAll('+', plus));
  } catch {
    return value;
  }
}

const addresses = (value?: string): string[] =>
  splitAddresses(decoded(value, '+'))
    .filter((piece) => piece.includes('@'))
    .slice(0, MOST.addresses);
