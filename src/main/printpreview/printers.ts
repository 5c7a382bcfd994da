import type { PrinterOffer } from '../../bridge/operations/print-window.ts';
import { reg } from '../desktop/registry.ts';

const REGISTRY_KEY = 'HKCU\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Windows';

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
  const { ok, out } = await reg(['query', REGISTRY_KEY, '/v', 'Device']);
  return ok ? defaultPrinterFrom(out) : null;
}

/** The value reads "name,driver,port", and no printer's name holds a comma. */
export function defaultPrinterFrom(output: string): string | null {
  const line = output.split(/\r?\n/).find((text) => /\bDevice\b/.test(text) && text.includes('REG_SZ'));
  const value = line?.split('REG_SZ').at(-1) ?? '';
  return value.split(',')[0]?.trim() || null;
}
