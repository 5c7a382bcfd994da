import type { PrintPreview } from '../bridge/operations/print-window.ts';

declare global {
  /** Put into the Print window's page by its bridge, before any script of the page runs. */
  const printPreview: PrintPreview;
}
