import { exactlyTrue, record, type Shape, text, textOrNull, textUpTo, wordOf } from './shapes.ts';

/** What is under the pointer when the right button goes down. Never a label: the menu writes its own words. */
export interface ContextHint {
  kind: string;
  index?: number | null;
  folder?: string | null;
  folderKind?: 'trash' | 'junk' | null;
  inBin?: boolean;
  url?: string | null;
  id?: string | null;
  rich?: boolean;
}

const finiteOrNull: Shape<number | null> = (value) => {
  const index = value === null ? Number.NaN : Number(value);
  return Number.isFinite(index) ? index : null;
};

export const contextHint = record<ContextHint>({
  kind: (value) => text(value) || 'none',
  index: finiteOrNull,
  folder: textOrNull,
  folderKind: wordOf<'trash' | 'junk', null>(['trash', 'junk'], null),
  inBin: exactlyTrue,
  url: textOrNull,
  id: (value) => textOrNull(value) && textUpTo(200)(value),
  rich: Boolean,
});
