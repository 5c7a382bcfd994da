import { setTimeout as sleep } from 'node:timers/promises';
import type { Message, MessageBus } from '@jellybrick/dbus-next';
import { isHeadless } from './testing.ts';

type Library = typeof import('@jellybrick/dbus-next');

/** What start-up waits for the desktop's services, at most; a slow one is used when it has answered. */
const PATIENCE_MS = 500;

/** An interface of one object of a service. */
export interface Place {
  name: string;
  path: string;
  interface: string;
}

/** The desktop's message bus, or the whole computer's. */
export class Bus {
  readonly library: Library;
  readonly connection: MessageBus;

  constructor(library: Library, connection: MessageBus) {
    this.library = library;
    this.connection = connection;
  }

  async call(place: Place, member: string, signature = '', ...body: unknown[]): Promise<unknown[]> {
    const { name: destination, path, interface: face } = place;
    const question = new this.library.Message({ destination, path, interface: face, member, signature, body });
    return (await this.connection.call(question))?.body ?? [];
  }

  /** Hears a signal from whoever sends it. */
  async hear(face: string, member: string, listener: (...body: unknown[]) => void): Promise<void> {
    this.connection.on('message', (message: Message) => {
      const isSignal = message.type === this.library.MessageType.SIGNAL;
      if (isSignal && message.interface === face && message.member === member) listener(...message.body);
    });
    await this.call(DAEMON, 'AddMatch', 's', `type='signal',interface='${face}',member='${member}'`);
  }

  /** Tells whether somebody serves this name: now, and whenever one comes or goes. */
  async follow(name: string, changed: (served: boolean) => Promise<void>): Promise<void> {
    let isToldAlready = false;
    await this.hear(DAEMON.interface, 'NameOwnerChanged', (whose, _before, owner) => {
      if (whose !== name) return;
      isToldAlready = true;
      changed(owner !== '').catch(logFailure);
    });
    const [served] = await this.call(DAEMON, 'NameHasOwner', 's', name);
    if (!isToldAlready) await changed(served === true);
  }
}

/** The bus itself, which also tells who serves a name. */
const DAEMON: Place = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

const opened: { session?: Promise<Bus | undefined>; system?: Promise<Bus | undefined> } = {};

/** Undefined when this session has no bus, and in a headless run. */
export function openBus(kind: 'session' | 'system'): Promise<Bus | undefined> {
  opened[kind] ??= connect(kind);
  return opened[kind];
}

export const logFailure = (error: unknown): void =>
  console.error('[shell]', error instanceof Error ? error.message : error);

/** Lets start-up go on when a service takes its time or fails: the program runs without it. */
export async function withPatience(work: Promise<void>): Promise<void> {
  await Promise.race([work.catch(logFailure), sleep(PATIENCE_MS, undefined, { ref: false })]);
}

async function connect(kind: 'session' | 'system'): Promise<Bus | undefined> {
  if (isHeadless() || (kind === 'session' && !process.env.DBUS_SESSION_BUS_ADDRESS)) return undefined;
  const library = await import('@jellybrick/dbus-next');
  return new Promise((resolve) => {
    const connection = kind === 'session' ? library.sessionBus() : library.systemBus();
    connection.on('connect', () => resolve(new Bus(library, connection)));
    // Also the end of a bus in the middle of a run, which must not end the program.
    (connection as NodeJS.EventEmitter).on('error', () => resolve(undefined));
  });
}
