/*
 * Plays the server's side of one IMAP connection. A loop reads a command with its literals, asks
 * the FakeImap which faults to play, runs the handler from a table and writes the tagged answer.
 * Handlers send untagged lines themselves, return the text to follow OK, and throw No to refuse.
 * The session keeps the open folder, its mode and the state of TLS, while folders and messages
 * belong to the FakeImap and are changed in place. Commands run strictly one after another.
 */
import type { Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { FakeFolder, FakeImap, FakeMessage, SignIn } from '../fake-imap.ts';
import { fetched, searched } from './message.ts';
import { Wire } from './wire.ts';
import { inSet, listOf, quoted, textOf, type Word, wordsOf } from './words.ts';

/** An answer other than "OK": its status, code and words. */
class No extends Error {}

/** What it answers with text follows the final OK. */
type Command = (session: Session, words: Word[], byUid: boolean) => unknown;

export async function serve(imap: FakeImap, socket: Socket): Promise<void> {
  const wire = new Wire(socket);
  // With TLS from the first byte, the greeting must already be encrypted.
  if (imap.protection === 'tls') wire.secure();
  const session = new Session(imap, wire);
  await wire.write('* OK ready\r\n');
  while (await session.answerNext()) {
    // until the client has gone
  }
}

class Session {
  readonly imap: FakeImap;
  readonly wire: Wire;
  folder: FakeFolder | null = null;
  mode = 'READ-ONLY';
  /**
   * STARTTLS moves it from "offered" to "agreed", and the tagged OK moves it on to "on". "none"
   * stays as it is.
   */
  protection: 'none' | 'offered' | 'agreed' | 'on';
  ended = false;
  /**
   * How many more lines this command may send, the tagged one included.
   */
  #linesLeft = Number.POSITIVE_INFINITY;

  constructor(imap: FakeImap, wire: Wire) {
    this.imap = imap;
    this.wire = wire;
    this.protection = imap.protection === 'tls' ? 'on' : imap.protection === 'starttls' ? 'offered' : 'none';
  }

  async answerNext(): Promise<boolean> {
    const pieces = await this.#receive();
    if (!pieces) return false;
    const [tag, ...words] = wordsOf(pieces);
    // Literals are put back as quoted strings, so `A1 LOGIN {2}` with the bytes `me` is reported
    // as `LOGIN "me"`, without the tag.
    const text = pieces.map((piece) => (typeof piece === 'string' ? piece : quoted(piece.toString()))).join('');
    const faults = this.imap.received(text.slice(text.indexOf(' ') + 1));
    const answer = await this.#answer(words, faults);
    await this.say(`${textOf(tag)} ${answer}`);
    if (this.ended) this.wire.end();
    // The OK to STARTTLS has to leave in clear text; the client begins its handshake only after
    // reading it.
    if (this.protection === 'agreed') {
      this.wire.secure();
      this.protection = 'on';
    }
    return !this.ended;
  }

  /** An untagged line, or the tagged one at the end. */
  async say(line: string | Buffer): Promise<void> {
    // With dropAfter 2, two lines go out and the third cuts the connection. The error is no No, so
    // it also ends the loop in serve.
    if (this.#linesLeft <= 0) {
      this.wire.drop();
      throw new Error('Dropped, as the test wants it.');
    }
    this.#linesLeft -= 1;
    await this.wire.write(Buffer.concat([Buffer.from(line), Buffer.from('\r\n')]));
  }

  capabilities(): string {
    const offered = this.protection === 'offered' ? ['STARTTLS'] : [];
    return ['IMAP4rev1', 'AUTH=PLAIN', 'AUTH=XOAUTH2', ...offered, ...this.imap.capabilities].join(' ');
  }

  open(): FakeFolder {
    if (!this.folder) throw new No('BAD No folder is open');
    return this.folder;
  }

  async #receive(): Promise<(string | Buffer)[] | null> {
    const pieces: (string | Buffer)[] = [];
    for (;;) {
      const line = await this.wire.line();
      if (line === null) return null;
      // A line ending in {5} announces five bytes, after which the same command goes on with
      // another line. Hence the loop until a line has no such ending.
      const literal = /\{(\d+)(\+?)\}$/.exec(line);
      if (!literal) return [...pieces, line];
      // After {5+} the client sends on without waiting, so only {5} gets an invitation.
      if (literal[2] === '') await this.wire.write('+ go ahead\r\n');
      pieces.push(line.slice(0, literal.index), await this.wire.bytes(Number(literal[1])));
    }
  }

  async #answer(words: Word[], faults: ReturnType<FakeImap['received']>): Promise<string> {
    // A limit holds for one command only.
    this.#linesLeft = Number.POSITIVE_INFINITY;
    for (const fault of faults) {
      // Refused before the handler runs, so nothing has changed in the folders.
      if ('refuse' in fault) return `NO ${fault.refuse}`;
      // A pending delay does not keep the test's process alive.
      if ('delayMs' in fault) await pause(fault.delayMs, undefined, { ref: false });
      else this.#linesLeft = fault.dropAfter;
    }
    // In "UID FETCH 5 FLAGS" the command is FETCH, and byUid tells the handler how to read the 5.
    const byUid = textOf(words[0]).toUpperCase() === 'UID';
    const [name, ...rest] = byUid ? words.slice(1) : words;
    const command = COMMANDS[textOf(name).toUpperCase()];
    if (!command) return 'BAD Unknown command';
    try {
      const said = await command(this, rest, byUid);
      return `OK ${typeof said === 'string' ? said : 'done'}`;
    } catch (failure) {
      // The message of a No already holds the status, as in "NO [NONEXISTENT] …". Other errors go
      // up and end the session.
      if (failure instanceof No) return failure.message;
      throw failure;
    }
  }
}

const COMMANDS: Record<string, Command> = {
  CAPABILITY: (session) => session.say(`* CAPABILITY ${session.capabilities()}`),
  NOOP: () => {},
  CHECK: () => {},
  ID: (session) => session.say('* ID ("name" "fake")'),
  NAMESPACE: (session) => session.say(`* NAMESPACE ${session.imap.namespaces}`),
  ENABLE: (session) => session.say('* ENABLED'),
  SUBSCRIBE: () => {},
  UNSUBSCRIBE: () => {},

  STARTTLS(session) {
    if (session.protection !== 'offered') throw new No('BAD Not here');
    // Only noted here: answerNext starts TLS once the OK is written.
    session.protection = 'agreed';
  },

  LOGIN: (session, [user, secret]) =>
    signIn(session, { mechanism: 'LOGIN', user: textOf(user), secret: textOf(secret) }),

  async AUTHENTICATE(session, [mechanism, initial]) {
    // Without an initial response the client waits for this line before it sends its credentials.
    if (!initial) await session.wire.write('+ \r\n');
    const given = initial ? textOf(initial) : ((await session.wire.line()) ?? '');
    const response = Buffer.from(given, 'base64').toString();
    if (textOf(mechanism).toUpperCase() === 'XOAUTH2') {
      // The shape is user=me, byte 1, auth=Bearer key, byte 1. If it does not fit, both stay empty
      // and accept decides about them.
      const [, user = '', secret = ''] = /^user=(.*?)\x01auth=Bearer (.*?)\x01/.exec(response) ?? [];
      return signIn(session, { mechanism: 'XOAUTH2', user, secret });
    }
    // PLAIN sends three fields parted by NUL. The first, the identity to act as, is ignored.
    const [, user = '', secret = ''] = response.split('\0');
    return signIn(session, { mechanism: 'PLAIN', user, secret });
  },

  async LOGOUT(session) {
    await session.say('* BYE');
    // The socket is closed by answerNext, after the tagged OK has followed the BYE.
    session.ended = true;
  },

  async LIST(session, words) {
    // The word at index 0 is the reference; in `LIST "" "*"` the pattern is "*".
    const pattern = textOf(words.find((word, index) => index > 0 && !Array.isArray(word)));
    for (const folder of session.imap.folders) {
      if (!/[*%]/.test(pattern) && pattern !== folder.path) continue;
      const flags = [folder.specialUse, folder.selectable === false ? '\\Noselect' : null].filter(Boolean);
      await session.say(`* LIST (${flags.join(' ')}) "/" ${quoted(folder.path)}`);
    }
  },
  async LSUB(session) {
    for (const { path, subscribed } of session.imap.folders) {
      // Not subscribed itself, but for a folder inside it.
      await session.say(`* LSUB (${subscribed === false ? '\\Noselect' : ''}) "/" ${quoted(path)}`);
    }
  },

  SELECT: (session, [path]) => open(session, path, 'READ-WRITE'),
  EXAMINE: (session, [path]) => open(session, path, 'READ-ONLY'),
  CLOSE(session) {
    session.folder = null;
  },
  async STATUS(session, [path]) {
    const { path: name, messages, uidnext } = folderAt(session, path);
    // Counts the messages still without a lasting UID as if they had one: with uidnext 10 and two
    // of them it says 12, the value that SELECT would then set. Nothing is numbered here.
    const next = uidnext + messages.filter(({ unfixed }) => unfixed).length;
    await session.say(`* STATUS ${quoted(name)} (MESSAGES ${messages.length} UIDNEXT ${next})`);
  },
  CREATE(session, [path]) {
    if (session.imap.folders.some((folder) => folder.path === textOf(path)))
      throw new No('NO [ALREADYEXISTS] It exists');
    session.imap.addFolder(textOf(path));
  },
  RENAME(session, [from, to]) {
    folderAt(session, from).path = textOf(to);
  },
  DELETE(session, [path]) {
    // folderAt throws for an unknown path, so indexOf cannot give -1, which would remove the last
    // folder.
    session.imap.folders.splice(session.imap.folders.indexOf(folderAt(session, path)), 1);
  },

  APPEND(session, [path, ...words]) {
    const folder = folderAt(session, path);
    // The message comes last, usually as a literal whose bytes must not pass through text. Flags
    // count only if a list comes right after the path.
    const raw = words.at(-1);
    const flags = new Set(listOf(words[0]));
    const { uid } = session.imap.deliver(folder.path, Buffer.isBuffer(raw) ? raw : textOf(raw), { flags });
    return `[APPENDUID ${folder.uidvalidity} ${uid}] done`;
  },

  async FETCH(session, [set, items], byUid) {
    const asked = Array.isArray(items) ? listOf(items) : [textOf(items)];
    const wantsBody = asked.some((item) => item.startsWith('BODY'));
    const messages = chosen(session, set, byUid);
    for (const { message, number } of messages) {
      // An unmentioned message is passed over in silence and the command still ends in OK. An
      // unreadable one is passed over only when a body is asked for, and makes the command end in
      // NO after the others were sent.
      if ((wantsBody && message.unreadable) || message.unmentioned) continue;
      await session.say(Buffer.concat([Buffer.from(`* ${number} FETCH (`), fetched(message, asked), Buffer.from(')')]));
    }
    if (wantsBody && messages.some(({ message }) => message.unreadable)) throw new No('NO Some could not be read');
  },

  async SEARCH(session, keys) {
    const { messages } = session.open();
    // The UID that "*" stands for, or 0 in an empty folder.
    const highest = messages.at(-1)?.uid ?? 0;
    const matches = searched(keys, (set) => {
      const within = inSet(set, highest);
      return ({ uid }) => within(uid);
    });
    await session.say(
      `* SEARCH ${messages
        .filter(matches)
        .map(({ uid }) => uid)
        .join(' ')}`.trimEnd(),
    );
  },

  async STORE(session, [set, operation, flags], byUid) {
    writable(session);
    for (const { message, number } of chosen(session, set, byUid)) {
      for (const flag of listOf(flags)) {
        if (textOf(operation).startsWith('-')) message.flags.delete(flag);
        else message.flags.add(flag);
      }
      await session.say(`* ${number} FETCH (UID ${message.uid} FLAGS (${[...message.flags].join(' ')}))`);
    }
  },

  async EXPUNGE(session, [set], byUid) {
    writable(session);
    // UID EXPUNGE looks only at the given set, plain EXPUNGE at the whole folder. Either way only
    // messages flagged \Deleted go.
    const within = byUid ? chosen(session, set, true).map(({ message }) => message) : session.open().messages.slice();
    await remove(
      session,
      within.filter(({ flags }) => flags.has('\\Deleted')),
    );
  },

  COPY: (session, words, byUid) => copy(session, words, byUid),
  async MOVE(session, words, byUid) {
    writable(session);
    // Chosen before copying: the target may be the open folder, where new arrivals could change
    // what "*" means.
    const moved = chosen(session, words[0], byUid).map(({ message }) => message);
    const answer = copy(session, words, byUid);
    try {
      // COPYUID goes out untagged ahead of the EXPUNGE lines, so the client knows the new UIDs
      // before the old messages disappear.
      await session.say(`* OK ${answer}`);
    } finally {
      // One step (RFC 6851 section 3.3), also when nobody hears of it.
      await remove(session, moved);
    }
  },
};

function signIn(session: Session, given: SignIn): string {
  const accepted = session.imap.accept(given);
  // Anything but true is the wording of the refusal.
  if (accepted !== true) throw new No(`NO ${accepted}`);
  return `[CAPABILITY ${session.capabilities()}] signed in`;
}

function folderAt(session: Session, path: Word | undefined): FakeFolder {
  const found = session.imap.folders.find((folder) => folder.path === textOf(path));
  if (!found) throw new No('NO [NONEXISTENT] There is no such folder');
  return found;
}

async function open(session: Session, path: Word | undefined, mode: string): Promise<string> {
  // A failed SELECT leaves no folder open, not the one from before.
  session.folder = null;
  const folder = folderAt(session, path);
  if (folder.selectable === false) throw new No('NO It holds no mail');
  // Must come before the lines below, as it may raise uidnext.
  number(folder, mode === 'READ-WRITE');
  await session.say('* FLAGS (\\Answered \\Flagged \\Deleted \\Seen \\Draft)');
  await session.say(`* ${folder.messages.length} EXISTS`);
  await session.say(`* OK [UIDVALIDITY ${folder.uidvalidity}]`);
  if (!session.imap.numbersAtSelect) await session.say(`* OK [UIDNEXT ${folder.uidnext}]`);
  session.folder = folder;
  session.mode = mode;
  return `[${mode}] open`;
}

/**
 * Gives UIDs to messages that have no lasting one. With uidnext 10 and A, B, C waiting, opening
 * for writing gives 10, 11, 12 and moves uidnext to 13. Opening for reading gives them in reverse,
 * C 10, B 11, A 12, and keeps nothing, so a later SELECT gives A and C other UIDs.
 */
function number(folder: FakeFolder, forGood: boolean): void {
  const unfixed = folder.messages.filter((message) => message.unfixed);
  const order = forGood ? unfixed : unfixed.toReversed();
  for (const [index, message] of order.entries()) message.uid = folder.uidnext + index;
  if (!forGood) return;
  folder.uidnext += unfixed.length;
  for (const message of unfixed) message.unfixed = false;
}

function writable(session: Session): void {
  if (session.mode !== 'READ-WRITE') throw new No('NO [READ-ONLY] The folder is open for reading');
}

function chosen(session: Session, set: Word | undefined, byUid: boolean): { message: FakeMessage; number: number }[] {
  const { messages } = session.open();
  // "*" is the last message's UID or the count of messages, depending on how the set is read. In a
  // folder of three, "2:*" by number gives 2 and 3.
  const within = inSet(textOf(set), byUid ? (messages.at(-1)?.uid ?? 0) : messages.length);
  return messages
    .map((message, index) => ({ message, number: index + 1 }))
    .filter(({ message, number }) => within(byUid ? message.uid : number));
}

function copy(session: Session, [set, target]: Word[], byUid: boolean): string {
  // A missing target refuses the command before anything is copied.
  const folder = folderAt(session, target);
  const copied = chosen(session, set, byUid).map(({ message }) => message);
  if (copied.length === 0) return 'nothing to do';
  // Each copy gets a Set of its own, so flagging it leaves the original alone.
  const uids = copied.map(
    ({ raw, flags, date }) => session.imap.deliver(folder.path, raw, { flags: new Set(flags), date }).uid,
  );
  // Both lists run in the same order: "3,5 10,11" says that 3 became 10 and 5 became 11.
  return `[COPYUID ${folder.uidvalidity} ${copied.map(({ uid }) => uid).join(',')} ${uids.join(',')}] done`;
}

async function remove(session: Session, gone: FakeMessage[]): Promise<void> {
  const { messages } = session.open();
  for (const message of gone) {
    // Looked up anew each time, since every removal moves the later ones up. Removing the second
    // and third of three sends "2 EXPUNGE" twice.
    const index = messages.indexOf(message);
    messages.splice(index, 1);
    await session.say(`* ${index + 1} EXPUNGE`);
  }
}
