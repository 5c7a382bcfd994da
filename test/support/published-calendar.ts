import { once } from 'node:events';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { SERVER_CERTIFICATE } from './certificate.ts';

/** Somebody else's calendar on a web server of this computer. */
export class PublishedCalendar implements AsyncDisposable {
  /** What the server answers: the file, or nothing but a status or a place to go to. */
  answer: string | { status: number; location?: string } = '';
  /** The paths that were asked for, with their headers. */
  readonly asked: { path: string; headers: NodeJS.Dict<string | string[]> }[] = [];
  readonly #server: https.Server;

  private constructor() {
    this.#server = https.createServer(SERVER_CERTIFICATE, ({ url = '', headers }, response) => {
      this.asked.push({ path: url, headers });
      const { answer } = this;
      if (typeof answer === 'string') response.end(answer);
      else response.writeHead(answer.status, answer.location ? { location: answer.location } : {}).end();
    });
  }

  static async start(): Promise<PublishedCalendar> {
    const calendar = new PublishedCalendar();
    await once(calendar.#server.listen(0, '127.0.0.1'), 'listening');
    return calendar;
  }

  get host(): string {
    return `localhost:${(this.#server.address() as AddressInfo).port}`;
  }

  get address(): string {
    return `https://${this.host}/private/team.ics`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.closeAllConnections();
    this.#server.close();
  }
}

export const published = (...lines: string[]): string =>
  ['BEGIN:VCALENDAR', 'VERSION:2.0', 'X-WR-CALNAME:<b>Team</b>', ...lines, 'END:VCALENDAR', ''].join('\r\n');

export const publishedEvent = (uid: string, summary: string, ...lines: string[]): string =>
  [
    'BEGIN:VEVENT',
    `UID:${uid}`,
    'DTSTART;TZID=Europe/London:20260810T090000',
    `SUMMARY:${summary}`,
    ...lines,
    'END:VEVENT',
  ].join('\r\n');
