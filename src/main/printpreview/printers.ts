import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { PrinterOffer } from '../../bridge/operations/print-window.ts';

const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows';
const REGISTRY_PATIENCE_MS = 5000;

/** The computer's printers in its own order, the default one marked and chosen. */
export function printersToOffer(
  listed: readonly { name: string; displayName: string }[],
  standard: string | null,
): Pick<PrinterOffer, 'printers' | 'chosen'> {
  const printers = listed
    .filter(({ name }) => name)
    .map(({ name, displayName }) => {
      const label = displayName || name;
      const isStandard = name === standard;
      return { name, label: isStandard ? `${label} (default)` : label, standard: isStandard };
    });
  return { printers, chosen: (printers.find((printer) => printer.standard) ?? printers[0])?.name ?? null };
}

/** Null when it is not known: the shell's own list does not tell. */
export async function defaultPrinter(): Promise<string | null> {
  if (process.platform !== 'win32') return null;
  // By its full path: a search could find another program of that name.
  const tool = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
  try {
    const { stdout } = await promisify(execFile)(tool, ['query', REGISTRY_KEY, '/v', 'Device'], {
      windowsHide: true,
      timeout: REGISTRY_PATIENCE_MS,
    });
    return defaultPrinterFrom(stdout);
  } catch {
    return null;
  }
}

/** The value reads "name,driver,port", and no printer's name holds a comma. */
export function defaultPrinterFrom(output: string): string | null {
  const line = output.split(/\r?\n/).find((text) => /\bDevice\b/.test(text) && text.includes('REG_SZ'));
  const value = line?.split('REG_SZ').at(-1) ?? '';
  return value.split(',')[0]?.trim() || null;
}
