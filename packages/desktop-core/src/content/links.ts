export interface LinkVerdict {
  url: string;
  host: string;
  safe: boolean;
  warnings: { code: string; message: string }[];
}

export function findLinks(text: string): { href: string; text: string }[] {
  throw new Error('findLinks: not built yet');
}

export function inspectLink(href: string, o: { linkText?: string }): LinkVerdict {
  throw new Error('inspectLink: not built yet');
}
