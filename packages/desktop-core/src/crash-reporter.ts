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
  sender?: unknown;
}

export class CrashReporter {
  constructor(options: CrashReporterOptions) {
    throw new Error('CrashReporter: not built yet');
  }
  record(failure: unknown, o: { where: string; fatal?: boolean }): void {}
  pending(): CrashReport[] {
    return [];
  }
  discardAll(): boolean {
    return false;
  }
}
