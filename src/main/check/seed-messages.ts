import type { Store } from '@veltrane/desktop-core';

/** One message as a fetch leaves it in the store: its bytes, its row and its words for the search. */
export interface SampleMail {
  uid: number;
  /** Without one it lies in the inbox. */
  folder?: string;
  /** Without its angle brackets. */
  id: string;
  subject: string;
  from: string;
  to: string;
  date: number;
  body: string;
  html?: string;
  flags?: string[];
  /** The `id` of the message it answers. */
  answers?: string;
  unsubscribe?: string;
  /** Bytes that hold more than the text. */
  raw?: string;
  /** The search does not find it. */
  unindexed?: boolean;
}

export const INBOX = { folder: 'INBOX', uidvalidity: 1 };

export function putSampleMail(store: Store, accountId: number, mail: SampleMail): void {
  const { folder = INBOX.folder, uid, subject, from, to, body, answers = null } = mail;
  const key = { accountId, ...INBOX, folder, uid };
  store.putMessage({
    ...key,
    blobHash: store.putBlob(Buffer.from(mail.raw ?? rawOf(mail))),
    bodyComplete: true,
    subject,
    fromAddr: from,
    to,
    dateUtc: mail.date,
    messageId: `<${mail.id}>`,
    inReplyTo: answers && `<${answers}>`,
    references: answers && [`<${answers}>`],
    listUnsubscribe: mail.unsubscribe ?? null,
    previewText: body,
    html: mail.html ?? null,
    flags: JSON.stringify(mail.flags ?? []),
    hasAttachment: mail.raw !== undefined,
  });
  if (!mail.unindexed) store.indexMessage({ ...key, subject, sender: from, body });
}

const lines = (text: string): string => text.replaceAll('\n', '\r\n');

const headersOf = ({ id, subject, from, to, answers, unsubscribe }: SampleMail): string[] => [
  `Message-ID: <${id}>`,
  `Subject: ${subject}`,
  `From: ${from}`,
  `To: ${to}`,
  ...(answers ? [`In-Reply-To: <${answers}>`, `References: <${answers}>`] : []),
  ...(unsubscribe ? [`List-Unsubscribe: ${unsubscribe}`] : []),
];

const PLAIN = 'Content-Type: text/plain; charset=utf-8';

const rawOf = (mail: SampleMail): string => lines([...headersOf(mail), PLAIN, '', mail.body, ''].join('\n'));

/** A single pixel. */
const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';
const BOUNDARY = 'vtrsmokeboundary';

const base64 = (type: string): string[] => [`Content-Type: ${type}`, 'Content-Transfer-Encoding: base64'];
const attached = (name: string): string => `Content-Disposition: attachment; filename="${name}"`;

/**
 * The same message with one attachment of each kind that a viewer must decide about: a picture, a text, a program and
 * an invitation. Written as servers hand such messages over, not as this program would compose them.
 */
export function multipart(mail: SampleMail, invitation: string, { logo }: { logo?: string } = {}): string {
  const parts: [headers: string[], content: string][] = [
    [[PLAIN], mail.body],
    [[...base64('image/png'), attached('chart.png')], PICTURE],
    [[PLAIN, attached('terms.txt')], 'Payment within 30 days.'],
    // The first bytes of a Windows program.
    [[...base64('application/octet-stream'), attached('setup.exe')], 'TVqQAAMAAAAEAAAA'],
    [['Content-Type: text/calendar; charset=utf-8; method=REQUEST', attached('invite.ics')], invitation],
  ];
  if (logo) {
    const inline = [`Content-ID: <${logo}>`, 'Content-Disposition: inline; filename="logo.png"'];
    parts.splice(2, 0, [[...base64('image/png'), ...inline], PICTURE]);
  }
  return lines(
    [
      ...headersOf(mail),
      `Content-Type: multipart/mixed; boundary="${BOUNDARY}"`,
      '',
      ...parts.flatMap(([headers, content]) => [`--${BOUNDARY}`, ...headers, '', content, '']),
      `--${BOUNDARY}--`,
      '',
    ].join('\n'),
  );
}
