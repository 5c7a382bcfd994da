import { mkdirSync, openSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

export interface Launch {
  argv: string[];
  cwd: string;
}

/** Two copies that start together both find the lock taken for a moment: each tries again before it gives up. */
const CONTEST_MS = 100;

/** The holder may have taken the lock a moment ago and not be listening yet. */
const HAND_OVER_LIMIT_MS = 2000;

let lock: { close(): void } | undefined;
let server: Server | undefined;

/**
 * Makes this copy the only one that runs on the folder, and has it hear of later launches. False when another copy is.
 * The system frees the lock with the process, however it ends.
 */
export function takeLock(folder: string, launched: (launch: Launch) => void): boolean {
  lock ??= openLock(folder);
  if (!lock) return false;
  if (!server) listen(socketIn(folder), launched);
  return true;
}

/** Does something with the folder that no running copy would bear. Left out when there is one. */
export function whileUnused(folder: string, work: () => void): void {
  const held = openLock(folder);
  try {
    if (held) work();
  } finally {
    held?.close();
  }
}

/** Undefined when another copy holds it. */
function openLock(folder: string): typeof lock {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const Database: typeof import('better-sqlite3') = createRequire(import.meta.url)('better-sqlite3');
  const file = new Database(join(folder, 'instance.lock'), { timeout: CONTEST_MS });
  try {
    file.exec('BEGIN EXCLUSIVE');
    return file;
  } catch (error) {
    file.close();
    if (error instanceof Error && 'code' in error && error.code === 'SQLITE_BUSY') return undefined;
    throw error;
  }
}

/** The next launch becomes a copy of its own, even while this one still needs a moment to end. */
export function releaseLock(): void {
  server?.close();
  server = undefined;
  lock?.close();
  lock = undefined;
}

export const holdsLock = (): boolean => lock !== undefined;

/** Gives this launch to the copy that holds the lock. Resolves when it was taken, or when nobody took it in time. */
export async function handOver(folder: string, launch: Launch): Promise<void> {
  const socket = socketIn(folder);
  const limit = performance.now() + HAND_OVER_LIMIT_MS;
  while (!(await deliver(socket, launch))) {
    if (performance.now() > limit) return console.error('Another copy is running and does not answer.');
    await sleep(50);
  }
}

function listen(path: string, launched: (launch: Launch) => void): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Listening fails then as well, and says so.
  }
  server = createServer({ allowHalfOpen: true }, (socket) => {
    const pieces: Buffer[] = [];
    socket.on('data', (piece) => pieces.push(piece));
    socket.on('error', () => socket.destroy());
    socket.on('end', () => {
      const launch = readLaunch(Buffer.concat(pieces).toString('utf8'));
      if (!launch || !lock) return socket.destroy();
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

/** The system cuts a socket's path at 108 bytes, so the folder goes by its number. */
const socketIn = (folder: string): string => `/proc/self/fd/${openSync(folder, 'r')}/instance.sock`;
