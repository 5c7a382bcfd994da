import type { Ms } from './records.ts';

export interface Token {
  value: string;
  quoted: boolean;
}

export interface ParsedQuery {
  words: Token[];
  filters: {
    from?: string;
    to?: string;
    subject?: string;
    body?: string;
    folder?: string;
    attachment?: true;
    after?: Ms;
    before?: Ms;
    unread?: boolean;
    starred?: true;
  };
}

export function tokenise(text: string): Token[] {
  throw new Error('tokenise: not built yet');
}

export function parseDate(text: string): Ms | null {
  throw new Error('parseDate: not built yet');
}

export function parseQuery(text: string | null | undefined): ParsedQuery {
  throw new Error('parseQuery: not built yet');
}

export const QUERY_HELP: readonly { syntax: string; means: string }[] = [];
