/// <reference path="./x11.d.ts" />
import { setTimeout as sleep } from 'node:timers/promises';
import type { Client } from 'x11';

// Which window lies over which. Only an X server lets a program say so about another one's windows.

const LOOK_AGAIN_MS = 50;

interface Listed {
  id: number;
  process: number;
  /** As the program names it for the desktop; a person does not see it. */
  name: string;
}

/**
 * Makes the first window of another process a dialog of one of ours, as soon as it is there: the desktop then keeps it
 * in front of ours, and hides and shows the two together.
 */
export async function keepOver(owner: string, process: number, given: AbortSignal): Promise<void> {
  await onDesktop(async (desktop) => {
    const over = (await desktop.windows()).find(({ name }) => name === owner);
    while (over && !given.aborted) {
      const dialog = (await desktop.windows()).find((each) => each.process === process);
      if (dialog) return desktop.makeDialog(dialog.id, over.id);
      await sleep(LOOK_AGAIN_MS);
    }
  });
}

/** Brings the latest window of another process to the front. False where that cannot be done. */
export async function bringToFront(process: number): Promise<boolean> {
  const raised = await onDesktop(async (desktop) => {
    const window = (await desktop.windows()).findLast((each) => each.process === process);
    if (window) await desktop.activate(window.id);
    return window !== undefined;
  });
  return raised ?? false;
}

/** Undefined where no X server answers. */
async function onDesktop<Answer>(work: (desktop: Desktop) => Promise<Answer>): Promise<Answer | undefined> {
  const { default: x11 } = await import('x11');
  const opening = Promise.withResolvers<Desktop | undefined>();
  const client = x11.createClient({ shm: false }, (failure, display) => {
    const root = display?.screen[0]?.root;
    opening.resolve(failure || root === undefined ? undefined : new Desktop(display.client, root));
  });
  // A window that closes meanwhile is no failure.
  client.on('error', () => {});
  const desktop = await opening.promise;
  if (!desktop) return undefined;
  try {
    return await work(desktop);
  } finally {
    client.terminate();
  }
}

/** The part of the window managers' common rules (EWMH) that concerns a dialog. */
class Desktop {
  readonly #client: Client;
  readonly #root: number;

  constructor(client: Client, root: number) {
    this.#client = client;
    this.#root = root;
  }

  /** All that the desktop manages, the oldest first. */
  async windows(): Promise<Listed[]> {
    const { CARDINAL, STRING, WINDOW, WM_CLASS } = this.#client.atoms;
    const ids = numbersIn(await this.#read(this.#root, await this.#atom('_NET_CLIENT_LIST'), WINDOW));
    const processName = await this.#atom('_NET_WM_PID');
    return Promise.all(
      ids.map(async (id) => {
        const [process = 0] = numbersIn(await this.#read(id, processName, CARDINAL));
        const [name = ''] = (await this.#read(id, WM_CLASS, STRING)).toString('latin1').split('\0');
        return { id, process, name };
      }),
    );
  }

  makeDialog(window: number, owner: number): void {
    const { WINDOW, WM_TRANSIENT_FOR } = this.#client.atoms;
    this.#client.ChangeProperty(0, window, WM_TRANSIENT_FOR, WINDOW, 32, [owner]);
  }

  async activate(window: number): Promise<void> {
    const message = await this.#atom('_NET_ACTIVE_WINDOW');
    this.#client.SendClientMessage(this.#root, window, message, 32, [BY_THE_PERSON]);
  }

  #atom(name: string): Promise<number> {
    return new Promise((resolve, reject) => {
      this.#client.InternAtom(false, name, (failure, atom) => (failure ? reject(failure) : resolve(atom)));
    });
  }

  /** Empty when the window has no such property, or has closed. */
  #read(window: number, name: number, type: number): Promise<Buffer> {
    return new Promise((resolve) => {
      const answered = (failure: unknown, answer: { data: Buffer }) => resolve(failure ? Buffer.alloc(0) : answer.data);
      this.#client.GetProperty(0, window, name, type, 0, LONGEST, answered);
    });
  }
}

/** Desktops refuse a program that pushes itself forward, but not a person's own wish. */
const BY_THE_PERSON = 2;

/** Of a property, in units of four bytes. */
const LONGEST = 10_000;

const numbersIn = (data: Buffer): number[] =>
  Array.from({ length: data.length / 4 }, (_each, index) => data.readUInt32LE(index * 4));
