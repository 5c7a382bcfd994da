/** Mail nobody wrote: the same seed gives the same mailbox, with the word frequencies and habits of a real one. */
export interface MadeUpMail {
  folder: string;
  uid: number;
  raw: Buffer;
  messageId: string;
  inReplyTo: string | null;
  references: string[];
  subject: string;
  from: string;
  to: string[];
  date: number;
  text: string;
  html: string | null;
  flags: string[];
  listUnsubscribe: string | null;
  hasAttachment: boolean;
}

export const OWNER = 'ada@example.org';

const DAY = 86_400_000;
/**
 * A fixed moment instead of the clock, so a rerun gives the same dates and the same choice of
 * which mail counts as recent.
 */
const LAST_DATE = Date.UTC(2026, 0, 1);
const SYLLABLES = 'ka lo mi ten ra sol ve nor pi dun ga she ti mar ou bel fi zan co lu per wi ost ha ren'.split(' ');
const COMMON_WORDS = 'the to and you of for in is on we it that with this your have be please thanks meeting'.split(
  ' ',
);
const VOCABULARY = 30_000;
const PEOPLE = 4_000;

interface Conversation {
  ids: string[];
  subject: string;
  partner: string;
  newsletter: boolean;
  folder: string;
}

/**
 * Every choice draws from one random sequence, the vocabulary first, so an added or moved draw
 * changes what follows it. The count matters too: it sets the dates, and mail more than 30 days
 * old is marked seen without a draw, so a shorter run is not simply the beginning of a longer one.
 */
export function* madeUpMail(count: number, seed = 1): Generator<MadeUpMail> {
  const random = mulberry(seed);
  const pick = (below: number) => Math.floor(random() * below);
  // The common words sit at the front, where word() lands most often: a draw of 0 gives 30000 ** 0
  // = 1 and so index 0, "the", while a draw of 0.5 gives 173 and index 172.
  const words = vocabulary(pick);
  // Rank r is chosen about 1/r as often as the first: how words are spread in any language.
  const word = () => words[Math.floor(words.length ** random()) - 1] ?? 'the';
  const sentence = (length: number) => Array.from({ length }, word).join(' ');
  const uids = new Map<string, number>();
  const open: Conversation[] = [];

  for (let index = 0; index < count; index += 1) {
    // Dates climb evenly from five years before LAST_DATE, at index 0, to one step before it. With
    // 100,000 messages a step is about 26 minutes.
    const date = LAST_DATE - Math.floor(((count - index) / count) * 5 * 365 * DAY);
    const going = open.length > 0 && random() < 0.5 ? open[pick(open.length)] : undefined;
    const conversation = going ?? startConversation(word, sentence, pick);
    if (!going) open.push(conversation);
    // The list reaches 301 for a moment and then loses a random member, perhaps the conversation
    // just pushed. The message below still has its own reference to it.
    if (open.length > 300) open.splice(pick(open.length), 1);

    // The owner only ever answers: a conversation opens with a message from its partner, and a
    // newsletter gets no reply.
    const mine = going !== undefined && !conversation.newsletter && random() < 0.45;
    const folder = mine ? 'Sent' : random() < 0.03 ? 'Trash' : conversation.folder;
    const uid = (uids.get(folder) ?? 0) + 1;
    uids.set(folder, uid);
    // The seed is part of the id, so mail made with another seed can join the same mailbox without
    // a clash.
    const messageId = `<${index}.${seed}@mail.example.net>`;
    const text = Array.from({ length: 3 + pick(12) }, () => `${sentence(6 + pick(14))}.`).join('\n');
    const html = random() < 0.7 ? `<html><body><p>${text.replaceAll('\n', '</p>\n<p>')}</p></body></html>` : null;
    const mail = {
      folder,
      uid,
      messageId,
      inReplyTo: conversation.ids.at(-1) ?? null,
      references: conversation.ids.slice(-20),
      subject: going ? `Re: ${conversation.subject}` : conversation.subject,
      from: mine ? `Ada Example <${OWNER}>` : conversation.partner,
      to: [mine ? conversation.partner : OWNER],
      date,
      text,
      html,
      flags: date < LAST_DATE - 30 * DAY || random() < 0.5 ? ['\\Seen'] : [],
      listUnsubscribe: conversation.newsletter ? '<https://lists.example.net/leave>' : null,
      hasAttachment: random() < 0.1,
    };
    // Pushed only now, because the fields above must name the earlier messages of the conversation
    // and not this one.
    conversation.ids.push(messageId);
    yield { ...mail, raw: asBytes(mail) };
  }
}

function startConversation(
  word: () => string,
  sentence: (length: number) => string,
  pick: (below: number) => number,
): Conversation {
  // The fraction serves as an exponent, so low numbers come up far more often: 0 gives person 1,
  // 0.5 gives person 63, and the highest possible is 3999.
  const person = Math.floor(PEOPLE ** (pick(1_000_000) / 1_000_000));
  const newsletter = pick(10) < 4;
  return {
    ids: [],
    subject: sentence(2 + pick(7)),
    partner: `${word()} Person${person} <person${person}@example.com>`,
    newsletter,
    folder: pick(20) === 0 ? 'Junk' : pick(4) === 0 ? 'Archive' : 'INBOX',
  };
}

function vocabulary(pick: (below: number) => number): string[] {
  const words = [...COMMON_WORDS];
  while (words.length < VOCABULARY) {
    words.push(Array.from({ length: 2 + pick(3) }, () => SYLLABLES[pick(SYLLABLES.length)]).join(''));
  }
  return words;
}

/**
 * A message has one body in its bytes: the HTML if there is any, otherwise the plain text, and
 * Content-Type is chosen to match.
 */
function asBytes(mail: Omit<MadeUpMail, 'raw'>): Buffer {
  const fields = [
    `Message-ID: ${mail.messageId}`,
    `Date: ${new Date(mail.date).toUTCString()}`,
    `From: ${mail.from}`,
    `To: ${mail.to.join(', ')}`,
    `Subject: ${mail.subject}`,
    ...(mail.references.length > 0 ? [`References: ${mail.references.join(' ')}`] : []),
    ...(mail.listUnsubscribe ? [`List-Unsubscribe: ${mail.listUnsubscribe}`] : []),
    `Content-Type: ${mail.html ? 'text/html' : 'text/plain'}; charset=utf-8`,
  ];
  return Buffer.from(`${fields.join('\r\n')}\r\n\r\n${mail.html ?? mail.text}`);
}

/** Mulberry32: a small generator of evenly spread numbers that can be seeded. */
function mulberry(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // The unsigned shift and the division by 2 ** 32 keep the result from 0 up to but not
    // including 1. pick needs that to stay below its limit.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}
