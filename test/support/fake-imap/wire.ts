/*
 * Buffers what a socket delivers and hands it out as lines or as exact numbers of bytes. Both
 * readers take from one buffer and wait for more when it is short, so only one may run at a time.
 * TLS can replace the socket midway without the callers noticing.
 */
import type { Socket } from 'node:net';
import { TLSSocket } from 'node:tls';
import { SERVER_CERTIFICATE } from '../certificate.ts';

/** One connection, read line by line and by numbers of bytes. */
export class Wire {
  #socket: Socket;
  #bytes = Buffer.alloc(0);

  constructor(socket: Socket) {
    this.#socket = socket;
    socket.setNoDelay(true);
    // An error event without a listener would end the whole process.
    socket.on('error', () => {});
  }

  /** Null when the client has gone. */
  async line(): Promise<string | null> {
    for (;;) {
      const end = this.#bytes.indexOf('\r\n');
      if (end >= 0)
        return this.#take(end + 2)
          .toString()
          .slice(0, -2);
      if (!(await this.#more())) return null;
    }
  }

  async bytes(count: number): Promise<Buffer> {
    // Throws where line() gives null: here the client left in the middle of a command.
    while (this.#bytes.length < count) if (!(await this.#more())) throw new Error('The client has gone.');
    return this.#take(count);
  }

  async write(text: string | Buffer): Promise<void> {
    if (this.#socket.destroyed) throw new Error('The client has gone.');
    // Waits while the socket's buffer is full; "close" ends the wait if the client leaves.
    if (!this.#socket.write(text)) await this.#happened('drain', 'close');
  }

  secure(): void {
    this.#socket = new TLSSocket(this.#socket, { isServer: true, ...SERVER_CERTIFICATE });
    this.#socket.on('error', () => {});
  }

  end(): void {
    this.#socket.end();
  }
  drop(): void {
    this.#socket.destroy();
  }

  #take(count: number): Buffer {
    const taken = this.#bytes.subarray(0, count);
    this.#bytes = this.#bytes.subarray(count);
    return taken;
  }

  async #more(): Promise<boolean> {
    for (;;) {
      const chunk: Buffer | null = this.#socket.read();
      if (chunk) {
        this.#bytes = Buffer.concat([this.#bytes, chunk]);
        return true;
      }
      // Asked only after read() came back empty, so data that arrived before the end still counts.
      if (this.#socket.destroyed || this.#socket.readableEnded) return false;
      await this.#happened('readable', 'end', 'close');
    }
  }

  /** Waits for the first of these. */
  #happened(...events: string[]): Promise<void> {
    // Kept because secure() may replace the field, and the listeners must come off the same
    // socket.
    const socket = this.#socket;
    return new Promise((resolve) => {
      const happened = () => {
        for (const event of events) socket.off(event, happened);
        resolve();
      };
      for (const event of events) socket.on(event, happened);
    });
  }
}
