import { join } from 'node:path';
import type {
  PrintChoice,
  PrinterOffer,
  PrintOutcome,
  Refused,
  VersionChosen,
} from '../../bridge/operations/print-window.ts';
import type { PrintShown } from '../../bridge/operations/windows.ts';
import { app, type BrowserWindow, type WebContents, type WebContentsView } from '../../shell/index.ts';
import { pageUrl } from '../../shell/pages.ts';
import { messageOf, tagged } from '../log.ts';
import { type AcceptedChoice, optionsFor, readChoice, refuse, sentWords } from './choices.ts';
import { removeFolder, writeFolder } from './folders.ts';
import { pageCount, paperFor } from './pdf.ts';
import { defaultPrinter, printersToOffer } from './printers.ts';
import { createPrintWindow, pagesUrl } from './window.ts';
import { WORDS } from './words.ts';

// The Print window shows a PDF and prints that very file: nothing is drawn a second time for the printer.

/** The viewer needs a moment to let go of its file. */
const REMOVAL_DELAY_MS = 300;

interface PrintVersion {
  key: string;
  /** The words on its button. */
  label: string;
  /** The page to draw. */
  from: WebContents;
}

interface DrawnVersion {
  key: string;
  label: string;
  /** At least 1. */
  pages: number;
}

interface OpenPreview {
  window: BrowserWindow;
  view: WebContentsView;
  folder: string;
  versions: DrawnVersion[];
  /** The one on show, which is the one that prints. */
  current: DrawnVersion;
  /** Settles when the view has loaded it. */
  loaded: Promise<void>;
  /** A print is under way. */
  busy: boolean;
  /** Those that the bar was offered. */
  printers: PrinterOffer['printers'];
}

/** By the id of the bar's page: a request acts on the window it came from. */
export const previews = new Map<number, OpenPreview>();

interface PreviewOptions {
  /** In the order in which they are offered. The first is shown first. */
  versions: PrintVersion[];
  subject: string;
  /** Called once, when the preview is gone or cannot be made. */
  onClosed: () => void;
}

/** Draws every version once and opens the Print window on the files. */
export async function show({ versions, subject, onClosed }: PreviewOptions): Promise<PrintShown> {
  let preview: OpenPreview | null = null;
  try {
    preview = open(await draw(versions), subject, onClosed);
  } finally {
    if (!preview) onClosed();
  }
  if (!preview) return { shown: false, why: WORDS.cannotDraw };
  const { pages } = preview.current;
  await preview.loaded;
  return { shown: true, pages, versions: versions.length };
}

type Drawing = DrawnVersion & { pdf: Buffer };

/** All of them or none: half a choice would print less than was asked for. */
async function draw(versions: PrintVersion[]): Promise<Drawing[]> {
  const pageSize = paperFor(app.getLocaleCountryCode());
  const drawings: Drawing[] = [];
  for (const { key, label, from } of versions) {
    const pdf = await from.printToPDF({ printBackground: true, pageSize }).catch(() => Buffer.alloc(0));
    const pages = pageCount(pdf);
    if (pages === 0) return [];
    drawings.push({ key, label, pages, pdf });
  }
  return drawings;
}

const fileName = ({ key }: DrawnVersion): string => `print-${key}.pdf`;

function open(drawings: Drawing[], subject: string, onClosed: () => void): OpenPreview | null {
  const versions = drawings.map(({ key, label, pages }) => ({ key, label, pages }));
  const [current] = versions;
  if (!current) return null;
  const folder = writeFolder(drawings.map((drawing) => ({ name: fileName(drawing), bytes: drawing.pdf })));
  const { window, view } = createPrintWindow(subject);
  const [bar, pages] = [window.webContents.id, view.webContents];
  window.on('closed', () => {
    previews.delete(bar);
    if (!pages.isDestroyed()) pages.close();
    setTimeout(() => removeFolder(folder), REMOVAL_DELAY_MS);
    onClosed();
  });
  const preview = { window, view, folder, versions, current, loaded: Promise.resolve(), busy: false, printers: [] };
  previews.set(bar, preview);
  window.loadURL(pageUrl('printpreview.html', barQuery(versions, current))).catch(sayNotLoaded);
  turnTo(preview, current);
  return preview;
}

function barQuery(versions: DrawnVersion[], { pages, key }: DrawnVersion): Record<string, string> {
  const query = { pages: String(pages) };
  return versions.length > 1 ? { ...query, choices: JSON.stringify(versions), chosen: key } : query;
}

function turnTo(preview: OpenPreview, version: DrawnVersion): void {
  preview.current = version;
  preview.loaded = preview.view.webContents
    .loadURL(pagesUrl(join(preview.folder, fileName(version))))
    .catch(sayNotLoaded);
}

/** A window that closes meanwhile gives its load up, which needs no words. */
function sayNotLoaded(failure: unknown): void {
  const reason = messageOf(failure);
  if (!reason.includes('ERR_ABORTED')) tagged('print')(reason);
}

export async function chooseFrom(bar: WebContents, key: string): Promise<VersionChosen> {
  const preview = previews.get(bar.id);
  if (!preview) return refuse(WORDS.gone);
  if (preview.busy) return refuse(WORDS.busy);
  const version = preview.versions.find((drawn) => drawn.key === key);
  if (!version) return refuse(WORDS.gone);
  if (version !== preview.current) turnTo(preview, version);
  await preview.loaded;
  return { ok: true, key: version.key, pages: version.pages };
}

export function cancelFrom(bar: WebContents): { ok: true } {
  previews.get(bar.id)?.window.close();
  return { ok: true };
}

export async function printersFrom(bar: WebContents): Promise<PrinterOffer | Refused> {
  const preview = previews.get(bar.id);
  if (!preview) return refuse(WORDS.gone);
  const listed = await preview.view.webContents.getPrintersAsync().catch(() => []);
  const offer = printersToOffer(listed, await defaultPrinter());
  preview.printers = offer.printers;
  return { ok: true, ...offer };
}

/** Prints the pages on show, without a dialog: every choice was made in front of them. */
export async function printFrom(
  bar: WebContents,
  { behind, choice }: { behind: boolean; choice: PrintChoice },
): Promise<PrintOutcome> {
  const preview = previews.get(bar.id);
  if (!preview) return refuse(WORDS.gone);
  if (behind) return refuse(WORDS.behind);
  if (preview.busy) return refuse(WORDS.busy);
  const accepted = readChoice(choice, { printers: preview.printers, pageCount: preview.current.pages });
  if (!accepted.ok) return accepted;

  preview.busy = true;
  // Another version may have been chosen a moment ago: its pages, and not those before it, are meant.
  await preview.loaded;
  const outcome = await print(preview.view.webContents, accepted).catch(() => 'failed' as const);
  preview.busy = false;
  if (outcome === 'cancelled') return { ok: false, cancelled: true };
  if (outcome === 'failed') return refuse(WORDS.failed);
  if (!preview.window.isDestroyed()) preview.window.close();
  return { ok: true, said: sentWords(accepted) };
}

type Outcome = 'printed' | 'cancelled' | 'failed';

const print = (pages: WebContents, accepted: AcceptedChoice): Promise<Outcome> =>
  new Promise((resolve) => {
    pages.print(optionsFor(accepted), (success, reason) => resolve(success ? 'printed' : whyNotPrinted(reason)));
  });

/** The printer's own software may ask the person, who then says no. */
const whyNotPrinted = (reason: string): Outcome => (/cancel/i.test(reason) ? 'cancelled' : 'failed');
