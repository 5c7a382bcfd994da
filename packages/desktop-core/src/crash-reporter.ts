import { randomUUID } from 'node:crypto';
import type { Ms } from './records.ts';

export interface CrashReport {
  id: string;
  at: Ms;
  app: string;
  version: string;
  platform: string;
  where: string;
  fatal: boolean;
  name: string;
  message: string;
  stack: string;
}

export interface CrashReporterOptions {
  appName: string;
  appVersion: string;
  writer: (report: CrashReport) => void;
  clear: () => void;
  /** What earlier runs left: the report of a crash can be read only after it. */
  kept?: CrashReport[];
  sender?: unknown;
}

/** What fails again with every tick would fill the disk, and the first reports tell why. A crash is always kept. */
const MOST_REPORTS = 200;

/** Keeps what went wrong on this computer. Nothing is ever sent. */
export class CrashReporter {
  readonly #options: CrashReporterOptions;
  #held: CrashReport[];

  constructor(options: CrashReporterOptions) {
    this.#options = options;
    this.#held = [...(options.kept ?? [])];
  }

  /** Never throws, whatever was thrown: it runs where a further failure would end the program. */
  record(failure: unknown, o: { where: string; fatal?: boolean }): void {
    if (this.#held.length >= MOST_REPORTS && !o.fatal) return;
    const report: CrashReport = {
      id: randomUUID(),
      at: Date.now(),
      app: this.#options.appName,
      version: this.#options.appVersion,
      platform: process.platform,
      where: o.where,
      fatal: o.fatal ?? false,
      ...described(failure),
    };
    this.#held.push(report);
    try {
      this.#options.writer(report);
    } catch (writeFailure) {
      console.error('[crash] a report could not be written:', described(writeFailure).message);
    }
  }

  pending(): CrashReport[] {
    return [...this.#held];
  }

  /** False when the written reports are still there; then they are still told of. */
  discardAll(): boolean {
    try {
      this.#options.clear();
      this.#held = [];
      return true;
    } catch {
      return false;
    }
  }
}

/** Three texts and no further property: causes and details may hold addresses or words of a message. */
function described(failure: unknown): { name: string; message: string; stack: string } {
  try {
    if (!(failure instanceof Error)) return { name: typeof failure, message: String(failure), stack: '' };
    return { name: String(failure.name), message: String(failure.message), stack: String(failure.stack ?? '') };
  } catch {
    return { name: 'unknown', message: 'Something was thrown that cannot be read.', stack: '' };
  }
}
