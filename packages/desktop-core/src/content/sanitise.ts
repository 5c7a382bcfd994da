export type RichNode = string | { tag: string; attrs: Record<string, string | number>; children: RichNode[] };

export interface SanitisedHtml {
  nodes: RichNode[];
  images: { src: string; alt: string }[];
  blocked: number;
  inline: string[];
}

export function sanitiseHtml(html: string): SanitisedHtml {
  throw new Error('sanitiseHtml: not built yet');
}
