import { execFile } from 'node:child_process';
import { join } from 'node:path';

const PATIENCE_MS = 5000;

export interface RegistryAnswer {
  ok: boolean;
  /** What the tool wrote. */
  out: string;
}

/** Runs Windows' own registry tool. A failure is an answer: that is how it says that a value is absent. */
export function reg(args: readonly string[]): Promise<RegistryAnswer> {
  // By its full path: a search could find another program of that name.
  const tool = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
  return new Promise((resolve) => {
    execFile(tool, args, { windowsHide: true, timeout: PATIENCE_MS }, (failure, out) =>
      resolve({ ok: failure === null, out }),
    );
  });
}
