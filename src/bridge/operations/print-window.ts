import { record, type ShapesOf, text, textUpTo } from './shapes.ts';

/** What the bar's three boxes hold, as typed. */
export interface PrintChoice {
  printer: string;
  copies: string;
  pages: string;
}

export interface Refused {
  ok: false;
  /** One sentence for the bar. */
  why: string;
}

export interface PrinterOffer {
  ok: true;
  printers: { name: string; label: string; standard: boolean }[];
  /** The one to choose first. Null when there is none. */
  chosen: string | null;
}

/** A print that the printer's own software called off needs no words. */
export type PrintOutcome = { ok: true; said: string } | { ok: false; cancelled: true } | Refused;

export type VersionChosen = { ok: true; key: string; pages: number } | Refused;

/** What the Print window's page may ask, each about its own window only. The answers come without the envelope. */
export interface PrintWindowOperations {
  print(choice: PrintChoice): PrintOutcome;
  cancel(): { ok: true };
  /** Shows another version of the conversation. */
  choose(key: string): VersionChosen;
  printers(): PrinterOffer | Refused;
}

export const printWindowOperations: ShapesOf<PrintWindowOperations> = {
  print: [
    record<PrintChoice>({
      printer: (value) => (value ? String(value).slice(0, 300) : ''),
      copies: textUpTo(10),
      pages: textUpTo(200),
    }),
  ],
  cancel: [],
  choose: [text],
  printers: [],
};

export const printWindowChannel = (name: string): string => `vtr:print-preview:${name}`;

/** Ctrl+P was pressed over the pages, which is as good as the Print button. */
export const PRESS = 'vtr:print-preview:press';

/** The one object through which the Print window's page reaches anything outside itself. */
export type PrintPreview = {
  [Name in keyof PrintWindowOperations]: PrintWindowOperations[Name] extends (...given: infer Given) => infer Answer
    ? (...given: Given) => Promise<Answer>
    : never;
} & { onPress(callback: () => void): void };
