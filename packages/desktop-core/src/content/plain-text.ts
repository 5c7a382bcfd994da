import type { RichNode } from './sanitise.ts';

export function toPlainText(nodes: RichNode[]): string {
  throw new Error('toPlainText: not built yet');
}

export function prepareOutgoing(html: string | null, text: string): { html: string | null; text: string } {
  throw new Error('prepareOutgoing: not built yet');
}
