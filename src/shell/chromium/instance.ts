import { createHash } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Launch {
  argv: string[];
  cwd: string;
}

/** The system cuts a socket's path at 108 bytes. */
const LONGEST_SOCKET_PATH = 100;

/** The holder may have taken the lock a moment ago and not be listening yet. */
const HAND_OVER_LIMIT_MS = 2000;

let lock: { close(): void } | undefined;

/**
 * Makes this copy the only one that runs on the folder, and has it hear of later launches. False when another copy is.
 * The system frees the lock with the process, however it ends.
 */
export function takeLock(folder: string, launched: (launch: Launch) => void): boolean {
  if (lock) return true;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const Database: typeof import('better-sqlite3') = createRequire(import.meta.url)('better-sqlite3');
  const file = new Database(join(folder, 'instance.lock'), { timeout: 0 });
  try {
    file.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE');
  } catch (error) {
    file.close();
    if (error instanceof Error && 'code' in error && error.code === 'SQLITE_BUSY') return false;
    throw error;
  }
  lock = file;
  listen(socketPath(folder), launched);
  return true;
}

export const holdsLock = (): boolean => lock !== undefined;

/** Gives this launch to the copy that holds the lock. Resolves when it was taken, or when nobody took it in time. */
export async function handOver(folder: string, launch: Launch): Promise<void> {
  const limit = Date.now() + HAND_OVER_LIMIT_MS;
  while (!(await deliver(socketPath(folder), launch)) && Date.now() < limit) await sleep(50);
}

function listen(path: string, launched: (launch: Launch) => void): void {
  rmSync(path, { force: true });
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    const pieces: Buffer[] = [];
    socket.on('data', (piece) => pieces.push(piece));
    socket.on('error', () => socket.destroy());
    socket.on('end', () => {
      const launch = readLaunch(Buffer.concat(pieces).toString('utf8'));
      if (!launch) return socket.destroy();
      socket.end('taken');
      launched(launch);
    });
  });
  server.on('error', (error) => console.error('[shell] Later launches cannot reach this copy:', error.message));
  // Only this person's programs may speak to us; the socket is made within the call.
  const before = process.umask(0o177);
  server.listen(path);
  process.umask(before);
  server.unref();
}

function readLaunch(line: string): Launch | undefined {
  try {
    const { argv, cwd }: Record<string, unknown> = JSON.parse(line);
    if (Array.isArray(argv) && typeof cwd === 'string') return { argv: argv.map(String), cwd };
  } catch {
    // Cut short: the other copy ended while it spoke.
  }
  return undefined;
}

function deliver(path: string, launch: Launch): Promise<boolean> {
  return new Promise((resolve) => {
    let taken = false;
    const socket = connect(path);
    socket.setTimeout(HAND_OVER_LIMIT_MS, () => socket.destroy());
    socket.on('error', () => {});
    socket.on('data', () => {
      taken = true;
    });
    socket.on('close', () => resolve(taken));
    socket.end(`${JSON.stringify(launch)}\n`);
  });
}

function socketPath(folder: string): string {
  const path = join(folder, 'instance.sock');
  if (Buffer.byteLength(path) <= LONGEST_SOCKET_PATH) return path;
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), `${name}.sock`);
}
