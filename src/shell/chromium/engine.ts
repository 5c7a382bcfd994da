import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants, mkdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Channel, Connection } from './connection.ts';
import type { Reports, TargetInfo } from './devtools.ts';
import { getPath } from './paths.ts';
import { renewProfile } from './profile.ts';
import { refuseEverything } from './refusals.ts';
import { isHeadless } from './testing.ts';

/** Names under which distributions ship the engine. */
const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];

/** Every new window opens on such an address, by which it is recognised when it arrives. */
const FIRST_ADDRESS = 'data:text/html,w';

const LOCK = 'SingletonLock';

/** What the engine complains of when the display does not let it in. */
const NO_DISPLAY = /Missing X server|Failed to connect to Wayland display/;

/** How long a window may take to arrive on a busy machine before its opening counts as failed. */
const OPENING_LIMIT_MS = 30_000;

/** How long an engine that was asked to end may take before it is killed. */
const ENDING_LIMIT_MS = 2_000;

/** Flags that the program adds before ready, as `--name=value`. */
export const switches: string[] = [];

export interface OpenedPage {
  channel: Channel;
  /** Also the name of the page's main frame. */
  targetId: string;
  /** How the desktop tells the window from others. */
  desktopName: string;
}

interface Running {
  child: ChildProcess;
  connection: Connection;
  flags: string[];
  environment: NodeJS.ProcessEnv;
  ended: Promise<void>;
}

let early: Promise<Running> | undefined;
let running: Promise<Running> | undefined;
let started: Running | undefined;
let ending = false;
let lastWindow = 0;
const expected = new Map<string, (page: OpenedPage) => void>();
const whenLost: ((why: unknown) => void)[] = [];

/** The conversation with the browser itself, which starts when it is not running. */
export const findBrowser = async (): Promise<Channel> => (await start()).connection.browser;

/**
 * Runs when the engine ends without having been asked, crashed or killed by the system, and when it could not be started:
 * then with the reason. The next window starts it anew.
 */
export const onEngineLost = (listener: (why: unknown) => void): void => void whenLost.push(listener);

function lost(why: unknown): void {
  running = undefined;
  started = undefined;
  for (const listener of whenLost) listener(why);
}

/** The engine's program. */
export function findProgram(): string {
  for (const name of PROGRAMS) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const file = join(folder, name);
      try {
        accessSync(file, constants.X_OK);
        return file;
      } catch {
        // Not in this folder.
      }
    }
  }
  throw new Error('Chromium draws the windows and is not installed. Install the package "chromium".');
}

/** Opens a window whose page waits: nothing in it runs before `Runtime.runIfWaitingForDebugger`. */
export async function openPage(): Promise<OpenedPage> {
  const { connection, flags, environment } = await start();
  const address = `${FIRST_ADDRESS}${++lastWindow}`;
  const arrival = new Promise<OpenedPage>((resolve, reject) => {
    const limit = setTimeout(() => {
      expected.delete(address);
      reject(new Error('The window did not open in time.'));
    }, OPENING_LIMIT_MS);
    expected.set(address, (page) => {
      clearTimeout(limit);
      resolve(page);
    });
  });
  if (isHeadless()) {
    connection.browser.tell('Target.createTarget', { url: address, newWindow: true, background: true });
  } else {
    // Only a second start opens a window without tabs and address bar: it hands the wish to the running one and ends.
    spawn(findProgram(), [...flags, `--app=${address}`], { env: environment, stdio: 'ignore' }).on(
      'error',
      console.error,
    );
  }
  return arrival;
}

/** Ends the engine and waits until it has let go of its files. */
export async function stopEngine(): Promise<void> {
  ending = true;
  if (!started) return killEngine();
  started.connection.browser.tell('Browser.close');
  await Promise.race([started.ended, sleep(ENDING_LIMIT_MS, undefined, { ref: false })]);
  killEngine();
}

/** What the engine wrote down goes with the program. */
export const forgetEngine = (): void => renewProfile(engineFolder());

const engineFolder = (): string => join(getPath('userData'), 'engine');

export function killEngine(): void {
  ending = true;
  started?.child.kill('SIGKILL');
}

/** Ahead of the first window, whose opening hears of a failure, and only after a second attempt. */
export function startEngine(): void {
  early = launch();
  early.catch(() => {});
}

function start(): Promise<Running> {
  // An engine whose program was killed just as it started holds no lock yet: the first attempt may be handed to it.
  running ??= (early ?? launch()).catch(launch).catch((failure) => {
    if (!ending) lost(failure);
    throw failure;
  });
  early = undefined;
  return running;
}

async function launch(): Promise<Running> {
  const folder = engineFolder();
  // Waits only where it must: else all the modules of the program would be loaded before this goes on.
  if (isHeldByEngine(folder)) await itsEnd(folder);
  takeOver(folder);
  renewProfile(folder);
  const flags = flagsFor(folder);
  const environment = {
    ...process.env,
    PATH: `${silentOpener(folder)}${delimiter}${process.env.PATH}`,
    // A dump holds the page's memory. It would stay where a browser of the person's keeps its own.
    BREAKPAD_DUMP_LOCATION: join(folder, 'crashes'),
  };
  const child = spawn(findProgram(), ['--remote-debugging-pipe', '--no-startup-window', ...flags], {
    env: environment,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  });
  const [, , complaints, output, input] = child.stdio;
  if (!complaints || !output || !input || !('write' in output) || !('read' in input) || !('read' in complaints)) {
    throw new Error('Chromium was started without its pipe.');
  }
  let lastWords = '';
  complaints.on('data', (chunk: Buffer) => {
    lastWords = (lastWords + chunk).slice(-2000);
  });
  const ended = new Promise<void>((resolve) => {
    child.on('exit', () => resolve());
    child.on('error', () => resolve());
  });
  const connection = new Connection(input, output, () => {
    if (!ending && started?.connection === connection) lost(null);
  });
  connection.browser.on('Target.attachedToTarget', (report) => attached(connection, report));
  try {
    await connection.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
  } catch {
    await ended;
    if (!isHeadless() && NO_DISPLAY.test(lastWords)) {
      const { WAYLAND_DISPLAY, DISPLAY } = process.env;
      throw new Error(`The display "${DISPLAY || WAYLAND_DISPLAY}" cannot be reached, so no window can be shown.`);
    }
    throw new Error(`Chromium, which draws the windows, did not start.\n${lastWords.trim()}`);
  }
  refuseEverything(connection.browser);
  started = { child, connection, flags, environment, ended };
  return started;
}

function flagsFor(folder: string): string[] {
  const flags = [
    `--user-data-dir=${folder}`,
    `--disk-cache-dir=${join(folder, 'cache')}`,
    '--class=veltrane',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--password-store=basic',
    '--disable-sync',
    '--disable-component-update',
    '--disable-background-networking',
    '--dns-prefetch-disable',
    // Nothing listens there: a page stays off the network even if a request should slip past us.
    '--proxy-server=127.0.0.1:9',
    '--proxy-bypass-list=<-loopback>',
    // Calls between browsers would go round it.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    ...switches,
  ];
  if (isHeadless()) flags.push('--headless=new');
  if (process.getuid?.() === 0) {
    // The engine's sandbox cannot be built by root.
    flags.push('--no-sandbox', '--test-type');
    if (!isHeadless()) console.error('Running as root: pages are shown without the sandbox that shuts them in.');
  }
  return flags;
}

function attached(connection: Connection, report: Reports['Target.attachedToTarget']): void {
  const channel = connection.channel(report.sessionId);
  const { targetId, url } = report.targetInfo;
  const arrival = expected.get(url);
  if (arrival) {
    expected.delete(url);
    arrival({ channel, targetId, desktopName: url.replace('data:', '').replace('/', '_') });
    return;
  }
  if (isStray(report.targetInfo)) {
    connection.browser.tell('Target.closeTarget', { targetId });
  }
  channel.tell('Runtime.runIfWaitingForDebugger');
}

/** A window that nobody here opened: a page's own wish for a new window, or one of the engine's. */
const isStray = ({ type, url }: TargetInfo): boolean => type === 'page' && !url.startsWith('devtools:');

/**
 * An engine whose program was killed needs a moment to end, and a new one would hand itself over to it and end as well.
 * Its lock names the machine too, and a laptop may have another name since: what is left of it goes.
 */
function takeOver(folder: string): void {
  mkdirSync(folder, { recursive: true });
  for (const name of [LOCK, 'SingletonCookie', 'SingletonSocket']) rmSync(join(folder, name), { force: true });
}

async function itsEnd(folder: string): Promise<void> {
  const limit = performance.now() + ENDING_LIMIT_MS;
  while (isHeldByEngine(folder) && performance.now() < limit) await sleep(20);
}

function isHeldByEngine(folder: string): boolean {
  try {
    const process = readlinkSync(join(folder, LOCK)).split('-').at(-1);
    return readFileSync(`/proc/${process}/cmdline`, 'utf8').includes(folder);
  } catch {
    return false;
  }
}

/** For mail links the engine starts `xdg-open` by itself, and the address would be handed over twice. */
function silentOpener(folder: string): string {
  const tools = join(folder, 'tools');
  mkdirSync(tools, { recursive: true });
  const opener = join(tools, 'xdg-open');
  rmSync(opener, { force: true });
  symlinkSync('/bin/true', opener);
  return tools;
}
