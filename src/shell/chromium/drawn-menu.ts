/** What the page needs to draw a menu. */
export interface DrawnLabel {
  text: string;
  /** Where the letter stands that chooses it, or -1. */
  letter: number;
}

export type DrawnItem =
  { kind: 'separator' } | { kind: 'item'; id: number; label: DrawnLabel; keys: string; enabled: boolean };

export interface DrawnList {
  label: DrawnLabel;
  items: DrawnItem[];
}
