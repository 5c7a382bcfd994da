/*
 * Runs a real Dovecot server for tests, in a temporary folder of its own and on a free loopback
 * port. A test first asks whether Dovecot can run here, which may install it, and then starts it.
 * Starting writes the settings, launches the process and tries the port until it answers.
 * Disposing stops the process and then removes the folder with all its mail.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, chownSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

const CERTIFICATES = join(import.meta.dirname, 'certificate');
const PATIENCE_MS = 10_000;
/** Who the mail on disk belongs to: the server refuses to work for root. */
const NOBODY = 65_534;

/** Null when the server is there, installed just now if need be; else the reason why it cannot be. */
export function whyNoDovecot(): string | null {
  if (process.platform !== 'linux' || process.getuid?.() !== 0) return 'Dovecot starts for root only';
  if (!version()) {
    // The package would start a mail server for the whole machine.
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', SYSTEMD_OFFLINE: '1' };
    // The results are not looked at, because the version asked for afterwards decides: it is still
    // empty if either step failed to bring the program.
    for (const args of [['update'], ['install', '-y', '--no-install-recommends', 'dovecot-imapd']]) {
      spawnSync('apt-get', ['-qq', ...args], { env });
    }
  }
  const found = version();
  if (!found) return 'Dovecot is not installed, and the package "dovecot-imapd" could not be';
  // "2.3.21" passes, while "2.4.0" gives the reason why not.
  return found.startsWith('2.3.') ? null : `Dovecot ${found} wants its settings written another way than 2.3`;
}

/**
 * Empty when there is no such program, since stdout is then null.
 */
const version = (): string => spawnSync('dovecot', ['--version'], { encoding: 'utf8' }).stdout ?? '';

/** A real IMAP server on loopback with an empty mailbox for anybody who knows the password "secret". */
export class Dovecot implements AsyncDisposable {
  readonly port: number;
  readonly #folder: string;
  readonly #process: ChildProcess;

  private constructor(port: number, folder: string) {
    this.port = port;
    this.#folder = folder;
    // With -F the server stays in the foreground, so the process held here is the server itself
    // and can be stopped through it.
    this.#process = spawn('dovecot', ['-F', '-c', join(folder, 'dovecot.conf')], { stdio: 'ignore' });
  }

  static async start(): Promise<Dovecot> {
    const port = await freePort();
    const folder = mkdtempSync(join(tmpdir(), 'veltrane-dovecot-'));
    // mkdtemp makes a folder that its owner alone can enter, but the mail is read and written
    // under another user id.
    chmodSync(folder, 0o755);
    mkdirSync(join(folder, 'home'));
    chownSync(join(folder, 'home'), NOBODY, NOBODY);
    writeFileSync(join(folder, 'dovecot.conf'), settings(port, folder));
    const dovecot = new Dovecot(port, folder);
    // Tries at once and then every 50 ms. When the time is up, the process and the folder are
    // cleared away before the error is thrown, as the caller gets no object to dispose.
    for (const deadline = Date.now() + PATIENCE_MS; !(await answers(port)); await pause(50)) {
      if (Date.now() < deadline) continue;
      await dovecot[Symbol.asyncDispose]();
      throw new Error('Dovecot did not start.');
    }
    return dovecot;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // After an exit with a code the event is already past, and waiting for it would never end.
    if (this.#process.exitCode === null) {
      this.#process.kill();
      await once(this.#process, 'exit');
    }
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const settings = (port: number, folder: string): string => `
base_dir = ${folder}/run
state_dir = ${folder}/state
log_path = ${folder}/log
protocols = imap
listen = 127.0.0.1
ssl = required
ssl_cert = <${CERTIFICATES}/server.pem
ssl_key = <${CERTIFICATES}/server.key
passdb {
  driver = static
  args = password=secret
}
userdb {
  driver = static
  args = uid=${NOBODY} gid=${NOBODY} home=${folder}/home
}
mail_location = maildir:~/mail
namespace inbox {
  inbox = yes
  separator = /
  mailbox Sent {
    auto = create
    special_use = \\Sent
  }
  mailbox Trash {
    auto = create
    special_use = \\Trash
  }
}
# Nobody waits for having given a wrong password.
auth_failure_delay = 0
service anvil {
  unix_listener anvil-auth-penalty {
    mode = 0
  }
}
service imap-login {
  inet_listener imap {
    port = ${port}
  }
  inet_listener imaps {
    port = 0
  }
}
`;

/**
 * Port 0 lets the system choose. The number is read before closing, as a closed server has no
 * address, and the port is given up because Dovecot has to listen on it.
 */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

/**
 * A refused connection makes the waiting throw, which counts as no answer. The socket is destroyed
 * either way, so repeated tries leave none open.
 */
async function answers(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
