/*
 * Asks `lpstat` for the printers and hands files to `lp`, both started directly and not through a
 * shell. `lpArguments` is kept apart from the running, so that it can be tested without a printer.
 * A headless run records the job and starts nothing.
 */
import { execFile } from 'node:child_process';
import type { PrinterInfo, WebContentsPrintOptions } from 'electron';
import { isHeadless, record } from './testing.ts';

type PrintOptions = Pick<WebContentsPrintOptions, 'deviceName' | 'copies' | 'collate' | 'pageRanges'>;

/** The printers the computer knows; none where there is no printing system. */
export async function getPrinters(): Promise<Pick<PrinterInfo, 'name' | 'displayName'>[]> {
  // Any failure counts as no printers, also a missing `lpstat`. The empty text splits into one
  // empty name, which the filter drops.
  const list = await run('lpstat', ['-e']).catch(() => '');
  const names = list.split('\n').filter(Boolean);
  return names.map((name) => ({ name, displayName: name.replaceAll('_', ' ') }));
}

/** Prints a PDF file as it stands. */
export async function printFile(file: string, options: PrintOptions): Promise<void> {
  if (isHeadless()) return record({ kind: 'print', file, ...options });
  await run('lp', lpArguments(file, options));
}

export function lpArguments(file: string, { deviceName, copies, collate, pageRanges = [] }: PrintOptions): string[] {
  // Callers count pages from 0, the printing system from 1.
  const pages = pageRanges.map(({ from, to }) => (from === to ? `${from + 1}` : `${from + 1}-${to + 1}`));
  // Without a device name `lp` chooses its default printer, and without ranges it prints all
  // pages. `--` ends the options.
  return [
    ...(deviceName ? ['-d', deviceName] : []),
    ...['-n', String(copies ?? 1)],
    ...['-o', `collate=${collate ?? true}`],
    ...(pages.length > 0 ? ['-P', pages.join(',')] : []),
    ...['--', file],
  ];
}

function run(program: string, args: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    execFile(program, args, (error, output, complaint) => {
      // The program's own complaint says more than Node's message, which is used when nothing was
      // written, as when the program cannot be started.
      if (error) reject(new Error(complaint.trim() || error.message));
      else resolve(output);
    });
  });
}
